import { isCompoundFile } from '#ui/viewers/office/packages/compound-file.ts';
import { openOfficePackage } from '#ui/viewers/office/packages/office-package.ts';
import { compareWords, type RedlineSegment } from './compare-words.ts';
import { alignWordBlocks } from './align-blocks.ts';
import { extractWordBlocks, type WordBlock, type WordBlockKind } from './word-blocks.ts';

/** Null for a side on which there is no file. */
export interface WordRevisions {
  readonly before: Uint8Array<ArrayBuffer> | null;
  readonly after: Uint8Array<ArrayBuffer> | null;
}

export interface WordRedline {
  readonly changes: readonly WordChange[];
  /** There are more changes than these. What is counted counts them too. */
  readonly truncated: boolean;
  readonly blocksChanged: number;
  readonly wordsAdded: number;
  readonly wordsDeleted: number;
}

export interface WordChange {
  readonly id: string;
  readonly blockKind: WordBlockKind;
  /** Which of its document it was and is, from 1; both where it has moved. */
  readonly place: string;
  readonly segments: readonly RedlineSegment[];
}

const MIB = 1024 * 1024;
const LIMITS = { maxEntryBytes: 16 * MIB, maxTotalBytes: 64 * MIB, maxWordStartTags: 250_000 };
const MAX_SHOWN_CHANGES = 1200;

/** Compares the text of two versions of a Word document. */
export async function buildWordRedline({ before, after }: WordRevisions): Promise<WordRedline> {
  const old = await readBlocks(before);
  const current = await readBlocks(after);
  const changes = alignWordBlocks(old, current).map(({ beforeIndex, afterIndex }): WordChange => {
    const removed = beforeIndex === null ? null : old[beforeIndex]!;
    const added = afterIndex === null ? null : current[afterIndex]!;
    return {
      id: `${beforeIndex}:${afterIndex}`,
      blockKind: (added ?? removed)!.kind,
      place: describePlace(beforeIndex, afterIndex),
      segments: compareWords(removed?.text ?? null, added?.text ?? null),
    };
  });
  return {
    changes: changes.slice(0, MAX_SHOWN_CHANGES),
    truncated: changes.length > MAX_SHOWN_CHANGES,
    blocksChanged: changes.length,
    wordsAdded: countWords(changes, 'add'),
    wordsDeleted: countWords(changes, 'remove'),
  };
}

function describePlace(beforeIndex: number | null, afterIndex: number | null): string {
  const places = [beforeIndex, afterIndex].filter((index) => index !== null).map((index) => index + 1);
  return [...new Set(places)].join(' → ');
}

async function readBlocks(bytes: Uint8Array<ArrayBuffer> | null): Promise<readonly WordBlock[]> {
  if (!bytes || bytes.length === 0) return []; // a new file that nobody has written in
  // What protected documents are wrapped in, and documents from before 2007 are.
  if (isCompoundFile(bytes)) {
    throw new Error('Encrypted or password-protected Word documents cannot be compared.');
  }
  const { readText } = await openOfficePackage(bytes, LIMITS);
  const xml = await readText('word/document.xml');
  if (xml === null) throw new Error('The Word package does not contain word/document.xml.');
  return extractWordBlocks(xml);
}

function countWords(changes: readonly WordChange[], kind: RedlineSegment['kind']): number {
  return changes
    .flatMap(({ segments }) => segments)
    .filter((segment) => segment.kind === kind)
    .reduce((count, { text }) => count + (text.match(/[\p{L}\p{N}_]+/gu)?.length ?? 0), 0);
}
