import { structuredPatch } from 'diff';
import type { AgentFileChangeEvidence } from '#shared/agents/contract/agent-event.ts';
import {
  boundFileChangeBlocks,
  countDiffLines,
  fileChangeBlocks,
  type DiffLineCounts,
} from './file-change-blocks.ts';
import { redactConversationText } from './redaction.ts';

/*
 * What an agent did to files, as people are shown it. It comes of what the agent has said, never of the files, and costs
 * little: whatever would take longer is cut, and says so.
 */

export interface FileChangeInput {
  readonly path?: unknown;
  readonly kind?: string | undefined;
  /** A diff that the agent has made. */
  readonly diff?: unknown;
  /** The text on both sides of one edit; `after` alone is a file that was written, over whatever was there. */
  readonly before?: unknown;
  readonly after?: unknown;
  /** Several edits of one file. */
  readonly fragments?: readonly FileEdit[] | undefined;
  /** Nobody knows on which lines the texts stand. */
  readonly scope?: 'fragment' | undefined;
  readonly basis?: 'native' | 'request' | undefined;
  /** The edit may apply more than once, so that its lines cannot be counted. */
  readonly unknownMultiplicity?: boolean | undefined;
}

interface FileEdit {
  readonly before?: unknown;
  readonly after?: unknown;
}

const MAX_ENTRIES = 100;
const MAX_FRAGMENTS = 100;
const MAX_BLOCKS = 100;
const MAX_PATH = 4_096;
/** Of one file, and of what is shown of all, in UTF-16 units. */
const MAX_SOURCE = 128 * 1024;
const MAX_PREVIEW = 24 * 1024;
/** Of all comparisons together. */
const MAX_MS = 30;
const MAX_EDIT_LENGTH = 4_000;

interface Preview {
  readonly text: string;
  readonly counts: DiffLineCounts | null;
  readonly truncated: boolean;
  readonly isPatch: boolean;
}

export function createAgentFileChangeEvidence(
  entries: readonly FileChangeInput[],
): AgentFileChangeEvidence[] {
  const deadline = performance.now() + MAX_MS;
  let textLeft = MAX_PREVIEW;
  let blocksLeft = MAX_BLOCKS;

  return entries.slice(0, MAX_ENTRIES).flatMap((entry) => {
    const { path, kind = 'update', basis } = entry;
    if (typeof path !== 'string' || path.trim() === '') return [];
    const preview = previewOf(entry, deadline);
    const text = redactConversationText(preview.text);
    const found = preview.isPatch ? fileChangeBlocks(text) : null;
    const bounded = boundFileChangeBlocks(found ?? [], Math.floor(textLeft / 2), blocksLeft);
    blocksLeft -= bounded.blocks.length;
    textLeft -= bounded.used;
    const diff = text.slice(0, textLeft);
    textLeft -= diff.length;
    const isCut = preview.truncated || bounded.truncated || diff.length < text.length;
    return [
      {
        path: path.slice(0, MAX_PATH),
        kind,
        ...(isCut && { truncated: true }),
        ...(basis && { basis }),
        ...(found && !entry.unknownMultiplicity && preview.counts),
        blocks: bounded.blocks,
        diff,
      },
    ];
  });
}

function previewOf(entry: FileChangeInput, deadline: number): Preview {
  const { diff, before, after, fragments } = entry;
  if (typeof diff === 'string') {
    const truncated = diff.length > MAX_SOURCE;
    const counts = truncated ? null : countDiffLines(diff);
    return { text: diff.slice(0, MAX_SOURCE), counts, truncated, isPatch: true };
  }
  if (fragments) return compareEdits(fragments, entry.scope, deadline);
  if (typeof after !== 'string') return { text: '', counts: null, truncated: false, isPatch: false };
  if (typeof before === 'string') return compareEdits([{ before, after }], entry.scope, deadline);
  return {
    text: after.slice(0, MAX_SOURCE),
    counts: null,
    truncated: after.length > MAX_SOURCE,
    isPatch: false,
  };
}

function compareEdits(
  edits: readonly FileEdit[],
  scope: FileChangeInput['scope'],
  deadline: number,
): Preview {
  const counts = { additions: 0, deletions: 0 };
  const hunks: string[] = [];
  let truncated = edits.length > MAX_FRAGMENTS;
  let sourceLeft = MAX_SOURCE;

  for (const { before, after } of edits.slice(0, MAX_FRAGMENTS)) {
    if (typeof before !== 'string' || typeof after !== 'string') {
      truncated = true;
      continue;
    }
    sourceLeft -= before.length + after.length;
    const timeLeft = deadline - performance.now();
    if (sourceLeft < 0 || timeLeft <= 0) {
      truncated = true;
      break;
    }
    const patch = structuredPatch('', '', before, after, undefined, undefined, {
      context: 3,
      maxEditLength: MAX_EDIT_LENGTH,
      timeout: Math.max(1, timeLeft),
    });
    if (!patch) truncated = true;
    for (const { lines, oldStart, oldLines, newStart, newLines } of patch?.hunks ?? []) {
      counts.additions += lines.filter((line) => line.startsWith('+')).length;
      counts.deletions += lines.filter((line) => line.startsWith('-')).length;
      hunks.push(
        scope === 'fragment'
          ? ['@@', ...lines.filter((line) => !line.startsWith('\\'))].join('\n')
          : [`@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`, ...lines].join('\n'),
      );
    }
  }
  return { text: hunks.join('\n'), counts: truncated ? null : counts, truncated, isPatch: true };
}
