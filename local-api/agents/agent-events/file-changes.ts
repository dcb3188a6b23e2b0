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
/** Of all comparisons together. */
const MAX_MS = 30;
const MAX_EDIT_LENGTH = 4_000;

export function describeFileChanges(files: readonly ToldFileChange[]): readonly AgentFileChange[] {
  const deadline = performance.now() + MAX_MS;
  let room = MAX_SHOWN;
  return files.slice(0, MAX_ENTRIES).flatMap((file) => {
    const { path, isRepeated } = file;
    if (typeof path !== 'string' || path.trim() === '') return [];
    const { removed, added, text = '', isCut } = compare(file, deadline);
    const told = [removed.join('\n'), added.join('\n'), text].map(redactConversationText);
    const shown = told.map((each) => {
      const kept = each.slice(0, room);
      room -= kept.length;
      return kept;
    });
    const [before = '', after = '', whole = ''] = shown;
    return [
      {
        path: path.slice(0, MAX_PATH),
        ...(text === '' && !isCut && !isRepeated && { additions: added.length, deletions: removed.length }),
        removed: before,
        added: after,
        text: whole,
        ...((isCut || shown.some((each, index) => each !== told[index])) && { truncated: true as const }),
      },
    ];
  });
}

interface Comparison {
  readonly removed: readonly string[];
  readonly added: readonly string[];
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
  const lines = typeof diff === 'string' ? readDiff(text) : null;
  return { removed: [], added: [], ...(lines ?? { text }), isCut: text !== (source ?? '') };
}

const HEADER = /^(?:Index: |index |--- |\+\+\+ )/;

/** Null for a text that is no such diff; it can still be shown as it is. */
function readDiff(diff: string): Pick<Comparison, 'removed' | 'added'> | null {
  const lines: { readonly removed: string[]; readonly added: string[] } = { removed: [], added: [] };
  let isInHunk = false;
  for (const line of diff.split(/\r?\n/)) {
    if (line.startsWith('@@') || line.startsWith('diff --git ')) isInHunk = line.startsWith('@@');
    else if ((!isInHunk && HEADER.test(line)) || line === '\\ No newline at end of file') continue;
    else if (line.startsWith('-')) lines.removed.push(line.slice(1));
    else if (line.startsWith('+')) lines.added.push(line.slice(1));
    else if (line !== '' && !line.startsWith(' ')) return null;
  }
  return lines;
}

function compareEdits(edits: readonly ToldEdit[], deadline: number): Comparison {
  const removed: string[] = [];
  const added: string[] = [];
  let room = MAX_SOURCE;
  for (const { before, after } of edits.slice(0, MAX_ENTRIES)) {
    room -= String(before).length + String(after).length;
    const timeout = deadline - performance.now();
    if (typeof before !== 'string' || typeof after !== 'string' || room < 0 || timeout <= 0) {
      return { removed, added, isCut: true };
    }
    const options = { context: 0, maxEditLength: MAX_EDIT_LENGTH, timeout };
    const patch = structuredPatch('', '', before, after, undefined, undefined, options);
    if (!patch) return { removed, added, isCut: true };
    const lines = patch.hunks.flatMap((hunk) => hunk.lines);
    removed.push(...lines.filter((line) => line.startsWith('-')).map((line) => line.slice(1)));
    added.push(...lines.filter((line) => line.startsWith('+')).map((line) => line.slice(1)));
  }
  return { removed, added, isCut: edits.length > MAX_ENTRIES };
}
