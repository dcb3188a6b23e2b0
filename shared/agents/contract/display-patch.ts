import type { Fields } from '../../fields.ts';
import type { AgentDisplay, AgentPart } from './display.ts';

/*
 * The difference between a display and the next one. A page that has the first makes the second of it; text that only
 * grows travels as what was added.
 */

export interface AgentDisplayPatch {
  /** What has changed beside the parts, whole. */
  readonly values: Partial<Omit<AgentDisplay, 'parts'>>;
  readonly removed: readonly string[];
  /** Each takes the place of the one with its id. */
  readonly replaced: readonly AgentPart[];
  readonly grown: readonly GrownPart[];
  /** They stand behind all others. */
  readonly added: readonly AgentPart[];
}

interface GrownPart {
  readonly id: string;
  readonly field: 'text' | 'output';
  /** Follows what the part says there. */
  readonly more: string;
}

export function createAgentDisplayPatch(previous: AgentDisplay, next: AgentDisplay): AgentDisplayPatch {
  const { parts, ...values } = next;
  const changed = Object.entries(values).filter(
    ([key, value]) => value !== previous[key as keyof AgentDisplay],
  );
  return { values: Object.fromEntries(changed), ...compareParts(previous.parts, parts) };
}

type PartsPatch = Omit<AgentDisplayPatch, 'values'>;

function compareParts(previous: readonly AgentPart[], next: readonly AgentPart[]): PartsPatch {
  const replaced: AgentPart[] = [];
  const grown: GrownPart[] = [];
  const added: AgentPart[] = [];
  // Mostly something has happened at the end of a long list.
  const changed = next.findIndex((part, index) => part !== previous[index]);
  const first = changed < 0 ? next.length : changed;
  const places = new Map(previous.slice(first).map(({ id }, index) => [id, first + index]));
  let last = first - 1;
  for (const part of next.slice(first)) {
    const place = places.get(part.id) ?? -1;
    // One that has moved stands behind all others, and so does whatever follows it.
    if (place <= last || added.length > 0) {
      added.push(part);
      continue;
    }
    places.delete(part.id);
    last = place;
    const old = previous[place]!;
    const growth = old === part ? null : growthOf(old as unknown as Fields, part as unknown as Fields);
    if (growth) grown.push(growth);
    else if (old !== part) replaced.push(part);
  }
  return { removed: [...places.keys()], replaced, grown, added };
}

/** Null when something else has changed too. */
function growthOf(old: Fields, part: Fields): GrownPart | null {
  const field = 'output' in part ? 'output' : 'text';
  const [before, text] = [old[field], part[field]];
  if (typeof before !== 'string' || typeof text !== 'string' || !text.startsWith(before)) return null;
  const names = Object.keys({ ...old, ...part }).filter((name) => name !== field);
  if (names.some((name) => old[name] !== part[name])) return null;
  return { id: String(part['id']), field, more: text.slice(before.length) };
}

/** The next display. Parts that the patch does not touch are the ones of the previous display. */
export function applyAgentDisplayPatch(previous: AgentDisplay, patch: AgentDisplayPatch): AgentDisplay {
  const { values, removed, replaced, grown, added } = patch;
  if (removed.length + replaced.length + grown.length + added.length === 0) return { ...previous, ...values };
  const gone = new Set(removed);
  const parts = previous.parts.filter(({ id }) => gone.size === 0 || !gone.has(id));
  for (const change of [...replaced, ...grown]) {
    const place = parts.findLastIndex(({ id }) => id === change.id);
    parts[place] = 'more' in change ? grow(parts[place]!, change) : change;
  }
  return { ...previous, ...values, parts: [...parts, ...added] };
}

function grow(part: AgentPart, { field, more }: GrownPart): AgentPart {
  return { ...part, [field]: String((part as unknown as Fields)[field]) + more };
}
