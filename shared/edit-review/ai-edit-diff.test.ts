/*
 * Checks how two texts become hunks, statuses and hashes, and how a file is found by path. The
 * hunks are compared in a short written form, and random texts are rebuilt from their hunks to
 * cover what the table does not.
 */
import { expect, test } from 'vitest';
import { createAiEditFile, isEdited, stableContentHash } from './ai-edit-diff.ts';
import { getAiEditFileForPath, type AiEditHunk } from './ai-edit-records.ts';

const compare = (before: string, after: string) =>
  createAiEditFile({ requestId: 'r', path: 'a.md', before, after });
const lines = (count: number, text = '') =>
  Array.from({ length: count }, (_, index) => `${text}${index}`).join('\n');

function describe({ kind, oldRange, newRange }: AiEditHunk): string {
  return `${kind} ${oldRange.startLine},${oldRange.lineCount} ${newRange.startLine},${newRange.lineCount}`;
}

// Hunks read as kind, old start and count, new start and count. In the last two rows 1100 + 1100
// lines just reach the limit of 2200 and are compared exactly, while 1100 + 1101 become one hunk.
test.each<[string, string, string, string[]]>([
  ['a new file', '', 'a\nb\nc', ['added 1,0 1,3']],
  ['a new file of whole lines', '', 'a\nb\n', ['added 1,0 1,2']],
  ['a deleted file', 'a\nb', '', ['removed 1,2 1,0']],
  ['lines that change places', 'a\nb', 'b\na', ['removed 1,1 1,0', 'added 3,0 2,1']],
  ['a line in the middle', lines(10), lines(10).replace('3', '2\n2'), ['modified 4,1 4,2']],
  ['a line like its neighbour', 'a\n}\nb', 'a\n}\nc\n}\nb', ['added 3,0 3,2']],
  ['other line breaks', 'a\r\nb\rc', 'a\nb\nc', []],
  ['as many lines as are compared', lines(1100), lines(1100).replace('500', 'x'), ['modified 501,1 501,1']],
  ['more lines', lines(1100), lines(1101), ['modified 1,1100 1,1101']],
])('%s', (_, before, after, hunks) => {
  expect(compare(before, after).hunks.map(describe)).toEqual(hunks);
});

test('the hunks make the new text out of the old one', () => {
  // One to twelve lines of only three letters, so that equal lines abound and matches are
  // ambiguous.
  const randomText = () =>
    Array.from({ length: 1 + Math.random() * 12 }, () => 'abc'[Math.floor(Math.random() * 3)]).join('\n');
  for (let round = 0; round < 2000; round += 1) {
    const [before, after] = [randomText(), randomText()];
    const text = before.split('\n');
    // From the last hunk to the first: a splice moves the lines behind it, and the old line
    // numbers of earlier hunks must still hold.
    for (const { oldRange, newRange, newText } of compare(before, after).hunks.toReversed()) {
      // Splitting an empty text gives one empty line, which would be inserted where the hunk only
      // removes.
      const added = newRange.lineCount === 0 ? [] : newText.split('\n');
      text.splice(oldRange.startLine - 1, oldRange.lineCount, ...added);
    }
    expect(text.join('\n'), JSON.stringify(before)).toBe(after);
  }
});

test('there is something to look at where lines have changed, and where a file has come or gone', () => {
  // The status is given because two empty texts would be inferred as 'modified' and not count as
  // edited.
  const empty = createAiEditFile({ requestId: 'r', path: 'a', before: '', after: '', status: 'created' });
  expect([compare('a', 'b'), empty, compare('a\r\n', 'a\n')].map(isEdited)).toEqual([true, true, false]);
});

test('a renamed file is found at both of its paths', () => {
  const renamed = createAiEditFile({ requestId: 'r', path: 'b', oldPath: 'a', before: '', after: 'x' });
  const request = { id: 'r', sessionId: 's', files: [renamed] };
  expect(['a', 'b', 'c'].map((path) => getAiEditFileForPath(request, path))).toEqual([
    renamed,
    renamed,
    null,
  ]);
});

test('texts have the hashes that other programs give them', () => {
  // The empty text never enters the loop, so its hash is the starting value in hexadecimal.
  expect(['', 'abc'].map(stableContentHash)).toEqual(['811c9dc5', '1a47e90b']);
});
