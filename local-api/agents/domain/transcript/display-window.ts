/*
 * Trims a display that exceeds its budget of bytes, nodes or entries. The whole display is
 * measured once, then parts are removed from the lowest sequence up, and the load is lowered with
 * each until it fits. A part takes its message, activity and row with it, so that no list refers
 * to something that is gone. Parts that the control still needs are worked out beforehand and
 * skipped.
 */
import {
  DISPLAY_COLLECTIONS,
  type AgentPart,
  type AgentProjection,
} from '#shared/agents/contract/display.ts';
import { agentDisplayLimits, measureDisplayEntry } from '#shared/agents/contract/display-measure.ts';
import type { AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { filterEntries, mapEntries } from './entries.ts';

/*
 * Keeps a display small enough to be sent. The oldest parts go; what is under way, or waits for the user, stays.
 */

const MAX_ENTRIES = agentDisplayLimits.maxEntries - 32;
/**
 * The target lies 2,097,152 bytes below the contract's limit, which leaves room for what is not
 * counted here or is added later.
 */
const MAX_BYTES = agentDisplayLimits.maxBytes - 2 * 1024 * 1024;
const MAX_NODES = agentDisplayLimits.maxNodes - 8_000;

interface Load {
  bytes: number;
  nodes: number;
  readonly counts: Record<string, number>;
}

export function boundAgentDisplay(display: AgentProjection, control: AgentSessionControl): AgentProjection {
  const load = measure(display);
  // Returning the same object tells callers that nothing has changed.
  if (isWithinBudget(load)) return display;
  const protectedTurns = [control.execution.activeTurnId, control.execution.uncertainTurnId];
  const protectedParts = findProtectedParts(display, control, protectedTurns);
  // Gathers by part id what must go along with each part, so the lists are not searched again for
  // every removal.
  const companions = new Map<string, { readonly name: string; readonly entry: object }[]>();
  for (const name of ['messages', 'activities', 'rows'] as const) {
    for (const entry of display[name]) {
      const partId = 'partId' in entry ? entry.partId : entry.id;
      companions.set(partId, [...(companions.get(partId) ?? []), { name, entry }]);
    }
  }

  const removed = new Set<string>();
  for (const part of display.parts.toSorted((one, other) => one.sequence - other.sequence)) {
    if (isWithinBudget(load)) break;
    // Protected parts stay even if the display remains over budget. Of a protected turn only the
    // last prompt and open requests are covered; its other parts may go.
    if (protectedParts.has(part.id)) continue;
    removed.add(part.id);
    for (const { name, entry } of [{ name: 'parts', entry: part }, ...(companions.get(part.id) ?? [])]) {
      const { bytes, nodes } = measureDisplayEntry(entry);
      // Must use the same measure as the first count, or the running load would drift from what is
      // left.
      load.bytes -= bytes;
      load.nodes -= nodes;
      load.counts[name] = (load.counts[name] ?? 0) - 1;
    }
  }
  const parts = filterEntries(display.parts, ({ id }) => !removed.has(id));
  // A turn goes once it has no part left, unless it is active or uncertain. The null values in
  // this set match no turn.
  const liveTurns = new Set([...protectedTurns, ...parts.map(({ turnId }) => turnId)]);
  const turns = filterEntries(display.turns, ({ id }) => liveTurns.has(id));
  // Works by reference: filterEntries hands back the old list when it has dropped nothing.
  if (removed.size === 0 && turns === display.turns) return display;
  return {
    ...display,
    displayWindow: { truncated: true },
    parts,
    rows: filterEntries(display.rows, ({ partId }) => !removed.has(partId)),
    messages: filterEntries(display.messages, ({ id }) => !removed.has(id)),
    activities: filterEntries(display.activities, ({ id }) => !removed.has(id)),
    turns: mapEntries(turns, (turn) =>
      turn.partIds.some((id) => removed.has(id))
        ? { ...turn, partIds: turn.partIds.filter((id) => !removed.has(id)) }
        : turn,
    ),
  };
}

function measure(display: AgentProjection): Load {
  const load: Load = { bytes: 0, nodes: 0, counts: {} };
  for (const name of DISPLAY_COLLECTIONS) {
    load.counts[name] = display[name].length;
    for (const entry of display[name]) {
      const { bytes, nodes } = measureDisplayEntry(entry);
      load.bytes += bytes;
      load.nodes += nodes;
    }
  }
  return load;
}

function isWithinBudget({ bytes, nodes, counts }: Load): boolean {
  // The entry limit holds for each collection by itself, not for their sum.
  return (
    bytes <= MAX_BYTES && nodes <= MAX_NODES && Object.values(counts).every((count) => count <= MAX_ENTRIES)
  );
}

/** Prompts that are on their way, the question that a running turn answers, and what waits for the user. */
function findProtectedParts(
  { parts }: AgentProjection,
  { commands, interaction }: AgentSessionControl,
  turns: readonly (string | null)[],
): ReadonlySet<string> {
  // An accepted prompt is no longer covered by this test. It stays only as the last prompt of a
  // protected turn.
  const isOnItsWay = (part: AgentPart) =>
    part.kind === 'user' &&
    commands.some(
      ({ commandId, status }) =>
        commandId === part.submissionId && ['queued', 'dispatching', 'outcome-unknown'].includes(status),
    );
  const openRequests = [...interaction.approvals, ...interaction.questions].map(({ requestId }) => requestId);
  const isAsked = (part: AgentPart) => 'requestId' in part && openRequests.includes(part.requestId);
  // Searches from the end, so a turn with several prompts keeps its latest one.
  const prompts = turns
    .filter((turnId) => turnId !== null)
    .map((turnId) => parts.findLast((part) => part.kind === 'user' && part.turnId === turnId)?.id);
  const found = parts.filter((part) => isOnItsWay(part) || isAsked(part)).map(({ id }) => id);
  return new Set([...found, ...prompts.filter((id) => id !== undefined)]);
}
