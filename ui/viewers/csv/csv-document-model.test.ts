/*
 * Tests the CSV document model through its text: what editing, undo, redo, merging and outside
 * changes leave in the file. Most tests make a model of a short text, let a person type or a
 * program replace the content, and compare the text read back. A program's change goes through
 * replaceContent, and the tests expect it to live on beside the steps that a person can undo.
 * Others look at row ids and the epoch, which tell whether rows are still the same ones and in
 * their old places.
 */
import { expect, test } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import { CsvDocumentModel } from './csv-document-model.ts';
import type { CsvTableStructureOperation } from './table-operations.ts';

const read = (model: CsvDocumentModel): string => model.readSnapshot().content;

// Each case has the text, whether its first row is a header, the operation, the text expected and
// the focus as row:column. A header is not duplicated, and no row moves above it. Short rows are
// filled up when a column moves: 1,2 under a,b,c counts as 1,2 and an empty cell, so moving the
// first column to the end gives 2,,1. A row left with one empty cell is written as "" where a
// column is deleted.
test.each<[string, boolean, Partial<CsvTableStructureOperation> & { type: string }, string, string]>([
  ['a,b\n1,2', true, { type: 'insert-row-above', rowIndex: 0 }, 'a,b\n,\n1,2', '1:0'],
  ['a,b\r\n1,2', false, { type: 'insert-row-below', rowIndex: 1 }, 'a,b\r\n1,2\r\n,', '2:0'],
  ['a\n"b', false, { type: 'insert-row-below', rowIndex: 1 }, 'a\n"b"\n""', '2:0'],
  ['a\n1\n2\n', true, { type: 'duplicate-row', rowIndex: 1 }, 'a\n1\n1\n2\n', '2:0'],
  ['a\n1', true, { type: 'duplicate-row', rowIndex: 0 }, 'a\n1', '1:0'],
  ['A\nB\nC\nD\nE', false, { type: 'move-row-to', rowIndex: 1, targetRowIndex: 3 }, 'A\nC\nD\nB\nE', '3:0'],
  ['a\n1\n2', false, { type: 'move-row-down', rowIndex: 1 }, 'a\n2\n1', '2:0'],
  ['a\n1\n2', true, { type: 'move-row-up', rowIndex: 1 }, 'a\n1\n2', '1:0'],
  ['a\n1\n2', false, { type: 'delete-row', rowIndex: 2 }, 'a\n1', '1:0'],
  ['a,b\n', false, { type: 'delete-row', rowIndex: 0 }, ',\n', '0:0'],
  ['a,"b"\n1\n\n', false, { type: 'insert-column-left', columnIndex: 1 }, 'a,,"b"\n1\n\n', '0:1'],
  ['a,"b"\n1,2', true, { type: 'insert-column-right', columnIndex: 1 }, 'a,"b",\n1,2,', '1:2'],
  [
    'a,b,c\n1,2\n3',
    false,
    { type: 'move-column-to', columnIndex: 0, targetColumnIndex: 2 },
    'b,c,a\n2,,1\n,,3',
    '0:2',
  ],
  ['a,b,c\n1,"2,"\n3', false, { type: 'delete-column', columnIndex: 0 }, 'b,c\n"2,"\n""', '0:0'],
  ['a\n1', false, { type: 'delete-column' }, 'a\n1', '0:0'],
  [
    'a,b\n1,2\n',
    true,
    { type: 'expand-to-shape', targetDataRowCount: 2, targetColumnCount: 3 },
    'a,b,\n1,2,\n,,\n',
    '2:2',
  ],
])('%j, with a header: %s, %j', (content, header, operation, expected, focus) => {
  const model = new CsvDocumentModel('a.csv', content, ',');
  // Gives the place 0:0 to operations that name none; the operation's own fields win.
  const whole = { rowIndex: 0, columnIndex: 0, ...operation } as CsvTableStructureOperation;
  const result = model.applyStructureOperation(header, whole);
  expect(read(model)).toBe(expected);
  expect(`${result.focus!.rowIndex}:${result.focus!.columnIndex}`).toBe(focus);
  // An operation that changes nothing must leave no step behind, so undo then returns false.
  expect(model.undo()).toBe(content !== expected);
  expect(read(model)).toBe(content);
});

test('undo leads back over everything, letter for letter, and redo forward again', () => {
  // A fixed seed gives the same 200 runs each time, so a failure can be repeated.
  const { below, pick, chance } = createDice(3);
  for (let run = 0; run < 200; run += 1) {
    const first = pick(['', 'a,b\r\n1,"2"\n3', '"x,\ny"\n\n1,2,3\n']);
    const model = new CsvDocumentModel('a.csv', first, ',');
    // Gives every run a typed step at its start, before the dice choose between typing and outside
    // changes.
    model.setCell(0, 0, 'begun');
    const texts = [first];
    for (let step = 0; step < 12; step += 1) {
      const { rows, columns } = model.getSnapshot();
      const place = { rowIndex: below(rows.length), columnIndex: below(columns.length) };
      const before = read(model);
      // Of all steps 30% are outside changes and 0.7 * 0.2 = 14% undo or redo. The remaining 56%
      // are shared evenly by typing and operations on rows or columns.
      if (chance(0.3)) model.replaceContent(pick([`0,0\n${before}`, before.replace(/\w/, 'é'), '']));
      else if (chance(0.2)) model[pick(['undo', 'undo', 'redo'] as const)]();
      else if (chance(0.5))
        model.setCell(place.rowIndex, place.columnIndex, pick(['a', ' b', 'c"', '1,5', '']));
      else {
        const type = pick([
          'insert-row-above',
          'delete-row',
          'move-row-up',
          'insert-column-left',
          'delete-column',
          'move-column-right',
        ] as const);
        model.applyStructureOperation(chance(0.5), { type, ...place });
      }
      texts.push(read(model));
    }
    // Counts the steps back to the first text and redoes exactly as many. Steps that the dice had
    // taken back before stay so, hence the end must be the last text and not a later one.
    let steps = 0;
    while (model.undo()) steps += 1;
    expect(read(model)).toBe(first);
    for (; steps > 0; steps -= 1) model.redo();
    expect(read(model)).toBe(texts.at(-1));
  }
});

test('undo and merging hold also in a table of very many rows', () => {
  const text = '1,2\n'.repeat(250_000);
  const model = new CsvDocumentModel('a.csv', text, ',');
  model.applyStructureOperation(false, { type: 'delete-column', rowIndex: 0, columnIndex: 1 });
  model.undo();
  // Compares first and expects true, so that a failure does not print a million characters.
  expect(read(model) === text).toBe(true);
  // The arguments are the common base, the own text and the other one. The changed header and the
  // 250,000 added rows must both survive.
  expect(model.mergeContent('a,b\n', 'aa,b\n', `a,b\n${text}`) === `aa,b\n${text}`).toBe(true);
});

test.each([
  ['at once', false, ['1\n', '1\n2\n']],
  ['cell by cell', true, ['1\n', '1\n\n', '1\n2\n']],
])(
  'rows that somebody has deleted %s, and that a program brings back, never stand there twice',
  (_, isEmptied, after) => {
    const model = new CsvDocumentModel('a.csv', '1\n2\n', ',');
    if (isEmptied) model.setCell(1, 0, '');
    model.applyStructureOperation(false, { type: 'delete-row', rowIndex: 1, columnIndex: 0 });
    model.replaceContent('1\n2\n');
    // The program has put row 2 back before undo starts. The first undo takes that away again, and
    // only then comes the deletion's turn; otherwise the text would become 1, 2, 2.
    const shown = [];
    while (model.undo()) shown.push(read(model));
    expect(shown).toEqual(after);
  },
);

test.each([
  ['ends', '\n'],
  ['does not end', ''],
])('undo and redo leave the rows that a program adds meanwhile to a text that %s with a line', (_, end) => {
  // Undo turns 10 back into 1 but keeps the program's row 2, and redo brings 10 back beside rows 2
  // and 3. Without a line break at the end, adding a row also changes what follows the last one,
  // which must not get in the way.
  const model = new CsvDocumentModel('a.csv', `id\n1${end}`, ',');
  model.setCell(1, 0, '10');
  model.replaceContent(`id\n10\n2${end}`);
  expect(model.undo()).toBe(true);
  expect(read(model)).toBe(`id\n1\n2${end}`);
  model.replaceContent(`id\n1\n2\n3${end}`);
  expect(model.redo()).toBe(true);
  expect(read(model)).toBe(`id\n10\n2\n3${end}`);
});

test('what somebody has taken back can be redone, also after a program has changed other cells', () => {
  const model = new CsvDocumentModel('a.csv', 'id,name\n1,ann\n2,bob\n', ',');
  model.setCell(1, 1, 'anna');
  model.setCell(2, 1, 'bobby');
  model.setCell(1, 1, 'anne');
  // The loop needs no body: undo does the work and returns false when nothing is left.
  while (model.undo());
  model.replaceContent('id,name\n0,zoe\n1,ann\n2,bob\n');
  // The program now writes bobby itself, which is what the second undone step would do.
  model.replaceContent('id,name\n0,zoe\n1,ann\n2,bobby\n');
  const shown = [];
  for (const step of ['redo', 'redo', 'redo', 'undo', 'undo', 'undo', 'redo'] as const) {
    model[step]();
    shown.push(read(model).replaceAll('\n', ' '));
  }
  // The first redo gives anna. The second skips the step to bobby, which is there already, and
  // gives anne; the third finds nothing. Two undos lead back to ann while zoe and bobby stay, as
  // they are the program's. The third takes back what the program wrote, both times at once, and
  // the last redo restores it.
  expect(shown).toEqual([
    'id,name 0,zoe 1,anna 2,bobby ',
    'id,name 0,zoe 1,anne 2,bobby ',
    'id,name 0,zoe 1,anne 2,bobby ',
    'id,name 0,zoe 1,anna 2,bobby ',
    'id,name 0,zoe 1,ann 2,bobby ',
    'id,name 1,ann 2,bob ',
    'id,name 0,zoe 1,ann 2,bobby ',
  ]);
});

test('rows that others leave there stay the same ones, also where they have changed something in them', () => {
  const model = new CsvDocumentModel('a.csv', 'id,name\n1,ann\n2,bob\n3,cid\n', ',');
  const ids = () => model.getSnapshot().rows.map(({ id }) => id);
  const [header, ann, bob, cid] = ids();
  model.replaceContent('id,name\n0,zoe\n1,ann\n2,bobby\n3,cid\n4,dan\n');
  // The new row zoe moves the others down by one, so ann is looked for at 2, bob at 3 under his
  // changed name, and cid at 4.
  expect([ids()[0], ids()[2], ids()[3], ids()[4]]).toEqual([header, ann, bob, cid]);
});

test('whoever drags a row is only disturbed by others who move rows', () => {
  const model = new CsvDocumentModel('a.csv', 'id,name\n1,ann\n', ',');
  const epochs = ['id,name\n1,anna\n2,bob\n', 'id,name\n0,zoe\n1,anna\n2,bob\n'].map((content) => {
    model.replaceContent(content);
    return model.getSnapshot().epoch;
  });
  // A changed cell and a row added at the end leave the epoch at 0. Only zoe, put in above ann,
  // moves rows that were there and raises it to 1.
  expect(epochs).toEqual([0, 1]);
});

test('what stands between the cells follows whoever writes the file, and never what is typed in them', () => {
  const model = new CsvDocumentModel('a.csv', 'id,name\n1,ann\n', ',');
  const cells = () => model.getSnapshot().rows.map((row) => row.cells.join('|'));
  model.setCell(1, 1, 'bob');
  // Texts with different separators are not merged; the answer is null.
  expect(model.mergeContent('id,name\n1,ann\n', read(model), 'id;name\n1;ann\n')).toBeNull();
  model.replaceContent('id;name\n1;1,5\n');
  // The semicolon now separates, so 1,5 is one cell.
  expect(cells()).toEqual(['id|name', '1|1,5']);

  model.setCell(0, 1, 'name,first');
  // A typed comma is put in quotes although semicolons separate the cells, while the program's own
  // 1,5 stays as it was written.
  expect(read(model)).toBe('id;"name,first"\n1;1,5\n');
  model.replaceContent(`${read(model)}2;2,5\n`);
  expect(cells()).toEqual(['id|name,first', '1|1,5', '2|2,5']);
  model.setCell(0, 1, 'name');
  // The quotes go when the comma does.
  expect(read(model)).toBe('id;name\n1;1,5\n2;2,5\n');
  while (model.undo());
  // Undo brings back the old separator along with the cells.
  expect(read(model)).toBe('id,name\n1,ann\n');
});
