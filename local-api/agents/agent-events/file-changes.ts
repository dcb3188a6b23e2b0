import { structuredPatch } from 'diff';
import type { AgentFileChange } from '#shared/agents/contract/display.ts';
import { redactConversationText } from './redaction.ts';

/*
 * What an agent did to files, as people are shown it. It comes of what the agent has said, never of the files, and costs
 * little: whatever would take longer is cut, and says so.
 */

export interface ToldFileChange {
  readonly path: unknown;
  /** A diff that the agent has made. */
  readonly diff?: unknown;
  /** The text on both sides of one edit; `after` alone is a file that was written, over whatever was there. */
  readonly before?: unknown;
  readonly after?: unknown;
  /** Several edits of one file. */
  readonly edits?: readonly ToldEdit[] | undefined;
  /** The edit may apply more than once, so that its lines cannot be counted. */
  readonly isRepeated?: boolean;
}

interface ToldEdit {
  readonly before: unknown;
  readonly after: unknown;
}

const MAX_ENTRIES = 100;
const MAX_PATH = 4_096;
/** Of one file, and of what is shown of all, in UTF-16 units. */
const MAX_SOURCE = 128 * 1024;
const MAX_SHOWN = 24 * 1024;
/** Of all files together. */
const MAX_BLOCKS = 100;
/** Of all comparisons together. */
const MAX_MS = 30;
const MAX_EDIT_LENGTH = 4_000;

export function describeFileChanges(files: readonly ToldFileChange[]): readonly AgentFileChange[] {
  const deadline = performance.now() + MAX_MS;
  let room = MAX_SHOWN;
  let blocksLeft = MAX_BLOCKS;
  return files.slice(0, MAX_ENTRIES).flatMap((file) => {
    const { path, isRepeated } = file;
    if (typeof path !== 'string' || path.trim() === '') return [];
    const { places, text = '', isCut } = compare(file, deadline);
    let isShort = isCut || places.length > blocksLeft;
    const show = (source: string) => {
      const told = redactConversationText(source);
      const shown = told.slice(0, room);
      room -= shown.length;
      isShort ||= shown !== told;
      return shown;
    };
    const showLines = (side: keyof Place, lines: readonly string[]) => {
      const source = lines.join('\n');
      const shown = lines.length > 0 && show(source);
      return shown !== false && (shown !== '' || source === '') && { [side]: shown };
    };
    const blocks = places
      .slice(0, blocksLeft)
      .map(({ removed, added }) => ({ ...showLines('removed', removed), ...showLines('added', added) }))
      .filter((block) => Object.keys(block).length > 0);
    blocksLeft -= blocks.length;
    const count = (side: keyof Place) => places.reduce((sum, place) => sum + place[side].length, 0);
    const counts = { additions: count('added'), deletions: count('removed') };
    return [
      {
        path: path.slice(0, MAX_PATH),
        ...(text === '' && !isCut && !isRepeated && counts),
        blocks,
        text: show(text),
        ...(isShort && { truncated: true as const }),
      },
    ];
  });
}

/** Lines that went and lines that came, with nothing between them that stayed. */
interface Place {
  readonly removed: readonly string[];
  readonly added: readonly string[];
}

interface Comparison {
  readonly places: readonly Place[];
  /** What cannot be compared. */
  readonly text?: string;
  readonly isCut: boolean;
}

function compare({ diff, before, after, edits }: ToldFileChange, deadline: number): Comparison {
  const source = typeof diff === 'string' ? diff : after;
  if (typeof diff !== 'string' && (edits || typeof before === 'string')) {
    return compareEdits(edits ?? [{ before, after }], deadline);
  }
  const text = typeof source === 'string' ? source.slice(0, MAX_SOURCE) : '';
  const places = typeof diff === 'string' ? readDiff(text) : null;
  return { ...(places ? { places } : { places: [], text }), isCut: text !== (source ?? '') };
}

const HEADER = /^(?:Index: |index |--- |\+\+\+ )/;

/** Null for a text that is no such diff; it can still be shown as it is. */
function readDiff(diff: string): readonly Place[] | null {
  const places: Place[] = [];
  let removed: string[] = [];
  let added: string[] = [];
  let isInHunk = false;
  const endPlace = () => {
    if (removed.length + added.length > 0) places.push({ removed, added });
    [removed, added] = [[], []];
  };
  for (const line of diff.split(/\r?\n/)) {
    if (line.startsWith('@@') || line.startsWith('diff --git ')) {
      endPlace();
      isInHunk = line.startsWith('@@');
    } else if ((!isInHunk && HEADER.test(line)) || line === '\\ No newline at end of file') continue;
    else if (line.startsWith('-')) removed.push(line.slice(1));
    else if (line.startsWith('+')) added.push(line.slice(1));
    else if (line === '' || line.startsWith(' ')) endPlace();
    else return null;
  }
  endPlace();
  return places;
}

function compareEdits(edits: readonly ToldEdit[], deadline: number): Comparison {
  const places: Place[] = [];
  let room = MAX_SOURCE;
  for (const { before, after } of edits.slice(0, MAX_ENTRIES)) {
    room -= String(before).length + String(after).length;
    const timeout = deadline - performance.now();
    if (typeof before !== 'string' || typeof after !== 'string' || room < 0 || timeout <= 0) {
      return { places, isCut: true };
    }
    // Without lines around them, each place is a hunk.
    const options = { context: 0, maxEditLength: MAX_EDIT_LENGTH, timeout };
    const patch = structuredPatch('', '', before, after, undefined, undefined, options);
    if (!patch) return { places, isCut: true };
    for (const { lines } of patch.hunks) {
      const linesWith = (mark: string) =>
        lines.filter((line) => line.startsWith(mark)).map((line) => line.slice(1));
      places.push({ removed: linesWith('-'), added: linesWith('+') });
    }
  }
  return { places, isCut: edits.length > MAX_ENTRIES };
}
