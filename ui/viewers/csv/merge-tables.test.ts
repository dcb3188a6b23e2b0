/*
 * Checks mergeTables first with tables of text, then at work between somebody who types and a
 * program that writes the same file. The first tests are plain calls: an old text and two changed
 * ones go in, and the merged text or null comes out. The last ones open a session on a saved file,
 * let two loops run against each other on a faked clock, and look only at the text that the file
 * holds in the end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import { createSavedFile } from '../../fixtures/saved-file.ts';
import { CsvDocumentModel } from './csv-document-model.ts';
import { mergeTables } from './merge-tables.ts';

// Each case has a name, the old text, mine, theirs and what must come out; null stands for a
// conflict that is left to a person. In the first case mine turns a into b and theirs turns x into
// y, so "a,1,x" becomes "b,1,y".
test.each([
  ['cells of one row', 'a,1,x\n', 'b,1,x\n', 'a,1,y\n', 'b,1,y\n'],
  ['a comma here and a quotation mark there', 'a,b\n', '"a, b",b\n', 'a,"b ""c"""\n', '"a, b","b ""c"""\n'],
  ['rows that both add at the end', 'a\n', 'a\nmine\n', 'a\ntheirs\n', 'a\ntheirs\nmine\n'],
  ['a row above, and letters in a row', 'a,1\nb,2\n', 'a,1\nbb,2\n', 'z,0\na,1\nb,2\n', 'z,0\na,1\nbb,2\n'],
  [
    'a column counted anew in every row',
    'n,v\na,1\nb,2\n',
    'n,v\naa,1\nb,2\n',
    'n,v\na,3\nb,4\n',
    'n,v\naa,3\nb,4\n',
  ],
  [
    'a row above, and letters in a row whose quotes are gone',
    'id,n,note\n"1","0",""\n"2","5",""\n',
    'id,n,note\n"1","0","mine"\n"2","5",""\n',
    'id,n,note\n9,0,\n1,0,\n2,5,\n',
    'id,n,note\n9,0,\n"1","0","mine"\n2,5,\n',
  ],
  ['other line breaks', 'a,1\nb,2\n', 'a,1\nbb,2\n', 'a,1\r\nb,2\r\n', 'a,1\r\nbb,2\r\n'],
  ['a row that both move', 'a\nb\nc\nd\n', 'c\na\nb\nd\n', 'a\nb\nd\nc\n', 'c\na\nb\nd\n'],
  ['the same row once more', 'a\nb\nc\nd\n', 'c\na\nb\nd\n', 'a\nb\nd\nc\nc\n', 'c\na\nb\nd\nc\n'],
  [
    'letters in a row that others sort, who add and delete some and count in all',
    'name,n,note\na,5,\nb,6,\nc,7,\nd,8,\n',
    'name,n,note\na,5,mine\nb,6,\nc,7,\nd,8,\ne,,mine\n',
    'name,n,note\nz,1,\nd,6,\nc,7,\na,8,\n',
    'name,n,note\nz,1,\nd,6,\nc,7,\na,8,mine\ne,,mine\n',
  ],
  [
    'letters in one of several equal rows that others sort',
    'b,\na,\nb,\na,\n',
    'b,\na,\nb,mine\na,\n',
    'a,\na,\nb,\nb,\n',
    'a,\na,\nb,\nb,mine\n',
  ],
  [
    'names that others sort and number anew',
    '1,b,\n2,a,\n',
    '1,b,mine\n2,a,\n',
    '1,a,\n2,b,\n',
    '1,a,\n2,b,mine\n',
  ],
  [
    'a row above, after which all are numbered anew, and a name that occurs twice',
    '1,c,\n2,b,\n3,c,\n',
    '1,c,\n2,b,mine\n3,c,\n',
    '1,z,x\n2,c,\n3,b,\n4,c,\n',
    '1,z,x\n2,c,\n3,b,mine\n4,c,\n',
  ],
  ['one moved row, and all sorted', 'c\na\nd\nb\n', 'a\nd\nb\nc\n', 'd\nc\nb\na\n', 'd\nb\nc\na\n'],
  ['letters of mine that others have read half', 'a,\nb,\n', 'a,mine\nb,\n', 'b,\na,mi\n', 'b,\na,mine\n'],
  ['the same change', 'a\n', 'b\n', 'b\n', 'b\n'],
  ['a cell that both write anew', 'a,1\n', 'b,1\n', 'c,1\n', null],
  ['a row that one deletes while the other writes in it', 'a,1\nb,2\n', 'a,1\nb,3\n', 'a,1\n', null],
  [
    'a deleted column and a new row',
    'a,b,c\n1,2,3\n',
    'a,c\n1,3\n',
    'a,b,c\n1,2,3\n4,5,6\n',
    'a,c\n1,3\n4,6\n',
  ],
  ['a cell in a column that goes away', 'a,b,c\n1,2,3\n', 'a,b,c\n1,22,3\n', 'a,c\n1,3\n', null],
  ['a new row with a column that goes away', 'a,b,c\n1,2,3\n', 'a,b,c\n1,2,3\n,5,\n', 'a,c\n1,3\n', null],
  ['a moved column and a new row', 'a,b\n1,2\n', 'b,a\n2,1\n', 'a,b\n1,2\n4,5\n', 'b,a\n2,1\n5,4\n'],
  ['a moved column and a quote without an end', 'a,b\n1,"2', 'b,a\n"2",1', 'a,b\n1,"23', 'b,a\n"23",1'],
  ['a row and a new column', 'a,b\n1,\n', 'a,b\n1,\n2,x\n', 'n,a,b\n,1,\n', 'n,a,b\n,1,\n,2,x\n'],
  ['two moved columns', 'a,b,c\n1,2,3\n', 'b,a,c\n2,1,3\n', 'a,c,b\n1,3,2\n', null],
  ['a file that is another one now', 'a,b\n1,2\n', 'a,b\n1,3\n', 'x;y;z\n7;8;9\n', null],
])('merges %s', (_, base, mine, theirs, merged) => {
  expect(mergeTables(base, mine, theirs, ',')).toBe(merged);
});

// Row 1 was changed by theirs alone and becomes "x,1". In row 2 both wrote the first cell, so
// "mine" stays. The third row is gone in theirs but was written in by mine, so it is kept, and
// "new,4" still comes in as an added row.
test('where a person wants their own text back, all else that others have written stays', () => {
  const mine = 'a,1\nmine,2\nc,mine\n';
  expect(mergeTables('a,1\nb,2\nc,3\n', mine, 'x,1\ntheirs,2\nnew,4\n', ',', true)).toBe(
    'x,1\nmine,2\nc,mine\nnew,4\n',
  );
});

// Promises are not faked, so they go on between the timers.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

/**
 * It takes the faked setTimeout, so it ends only while the test moves the clock on.
 */
const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

// Each change gets the whole text as it is now. The header starts with a letter, so the patterns
// that look for a digit at the start of a line pass it by.
test.each<[string, (text: string, round: number) => string]>([
  ['counts in the next cell', (text, round) => text.replace(/(^2,.*),.*$/m, `$1,${round}`)],
  ['adds rows at the end', (text, round) => `${text}9,new,${round}\n`],
  ['adds rows at the top', (text, round) => text.replace('\n', `\n0,new,${round}\n`)],
  ['puts the first row last', (text) => text.replace(/^(\d.*\n)((?:\d.*\n)*)/m, '$2$1')],
  ['counts in all rows', (text, round) => text.replace(/^(\d.*),.*$/gm, `$1,${round}`)],
])('no letter of a cell goes away while a program %s', async (_, change) => {
  const { below } = createDice(5);
  const file = createSavedFile('id,name,count\n1,ann,0\n2,,0\n3,cid,0\n', () => wait(5 + below(10)));
  const session = file.open('a.csv');
  const model = new CsvDocumentModel('a.csv', file.text, ',');
  // Place 0 is the header, so this is the row that starts with 2. Its id finds it again after the
  // program has moved it.
  const { id } = model.getSnapshot().rows[2]!;
  session.attachSource(model);

  // The words are numbered so that a lost or doubled piece shows, and have no commas, at which the
  // patterns and the count of cells below split a line.
  const words = Array.from({ length: 40 }, (__, index) => `w${index}x`).join(' ');
  async function write(): Promise<void> {
    for (const letter of words) {
      // Row and text are read anew for each letter, since a merge may have changed both during the
      // pause. A letter that a merge drops is never typed again.
      const { rows } = model.getSnapshot();
      const row = rows.findIndex((each) => each.id === id);
      model.setCell(row, 1, rows[row]!.cells[1]! + letter);
      session.reportRevision({ revision: model.getSnapshot().revision, origin: 'local-edit' });
      await wait(60 + below(80));
    }
  }
  let isOver = false;
  async function run(): Promise<void> {
    for (let round = 1; !isOver; round += 1) {
      // The program writes past the session, which hears of it only after the next pause. Letters
      // can be typed in between.
      file.text = change(file.text, round);
      await wait(10 + below(20));
      session.reconcileExternalBaseline(file.text, file.text);
      await wait(200 + below(200));
    }
  }
  // The first change is in the file before the first letter is typed, because run goes on at once
  // up to its first wait.
  const program = run();
  const written = write().then(() => void (isOver = true));
  // All 189 letters and their pauses must fit into this minute; nothing moves the clock
  // afterwards, and a loop still waiting would never end.
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all([written, program, session.flushCurrent()]);
  expect(file.text).toMatch(new RegExp(`^2,${words},\\d+$`, 'm'));
  // A cell that slipped into another column or was lost would give its line another width than 3.
  // The last line break is cut off first, or an empty line would count as one cell.
  const widths = file.text
    .trimEnd()
    .split('\n')
    .map((line) => line.split(',').length);
  expect(new Set(widths)).toEqual(new Set([3]));
});
