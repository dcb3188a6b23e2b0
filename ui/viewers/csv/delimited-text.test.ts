/*
 * Checks how delimited texts are read, changed and written back, and how the delimiter and a row
 * of headings are inferred. The first test holds the parser against a second, simpler reader over
 * thousands of random texts; the others use fixed texts for long files, quotes and limits.
 */
import { expect, test } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import {
  hasRowLongerThan,
  isWiderThan,
  parseDelimitedText,
  stringifyDelimitedText,
  type DelimitedTextDelimiter,
} from './delimited-text.ts';
import { getDelimitedTableDelimiter } from './delimiter.ts';
import { inferHeaderRow } from './header-row.ts';

/** Reads letter by letter, the slow and simple way. */
function readSimply(content: string, delimiter: DelimitedTextDelimiter): readonly (readonly string[])[] {
  const text = content.replace(/^\uFEFF/, '');
  const rows: string[][] = [[]];
  let field = '';
  let isQuoted = false;
  const endField = (): void => {
    rows.at(-1)!.push(field);
    field = '';
  };
  for (let at = 0; at < text.length; at += 1) {
    const letter = text[at]!;
    // Has to come before the check for a closing quote: within quotes, two of them stand for one
    // letter, so "a""b" reads as a"b.
    if (isQuoted && letter === '"' && text[at + 1] === '"') {
      field += '"';
      at += 1;
    } else if (isQuoted && letter === '"') isQuoted = false;
    else if (isQuoted) field += letter;
    else if (letter === '"' && field === '') isQuoted = true;
    else if (letter === delimiter) endField();
    else if (letter === '\n' || letter === '\r') {
      // A pair of \r\n ends one row; without this step the \n would add an empty one.
      if (letter === '\r' && text[at + 1] === '\n') at += 1;
      endField();
      rows.push([]);
    } else field += letter;
  }
  endField();
  // A line break at the end begins no further row: a\n first gives two rows here and loses the
  // second. A break within an open quote is part of its cell, so that row stays.
  const isEnded = /[\r\n]$/.test(text) && rows.length > 1 && rows.at(-1)!.join() === '';
  return isEnded && rows.at(-1)!.length === 1 ? rows.slice(0, -1) : rows;
}

test('every text comes back letter for letter, and a changed cell changes itself alone', () => {
  const { below, pick, chance } = createDice(7);
  // Mostly delimiters, quotes and line breaks, so that even short texts bring awkward neighbours
  // together.
  const letters = ['a', 'b', ' ', ',', ',', '\t', ';', '"', '"', '\n', '\r\n', '\r', 'é', '😀'];
  for (let run = 0; run < 5000; run += 1) {
    const delimiter = pick([',', ';', '\t'] as const);
    const text =
      (chance(0.1) ? '\uFEFF' : '') + Array.from({ length: below(14) }, () => pick(letters)).join('');
    const table = parseDelimitedText(text, delimiter);
    const cells = table.rows.map((row) => [...row.cells]);
    expect(stringifyDelimitedText(table)).toBe(text);
    expect(cells, text).toEqual(readSimply(text, delimiter));
    expect(table.columnCount).toBe(Math.max(...cells.map(({ length }) => length)));

    const row = below(cells.length);
    // May lie past the end: in a row of 2 cells, column 3 makes withCell write two delimiters
    // before the new cell.
    const column = below(cells[row]!.length + 2);
    const cell = pick(['x', '', ' x', 'a,b', 'say "hi"', 'two\nlines', '\t', 'a\r\nb']);
    const rows = table.rows.with(row, table.rows[row]!.withCell(column, cell));
    // Writing what a cell already reads as, or nothing into a missing one, must not lengthen the
    // row.
    if ((cells[row]![column] ?? '') !== cell) {
      while (cells[row]!.length <= column) cells[row]!.push('');
      cells[row]![column] = cell;
    }
    const written = stringifyDelimitedText({ ...table, rows });
    // Read back by the simple reader, so that a mistake shared by parser and writer still shows.
    expect(readSimply(written, delimiter), JSON.stringify([text, row, column, cell, written])).toEqual(cells);
  }
});

test('a row of a very long text is read where somebody looks at it', () => {
  // 400,000 rows of 9 characters make 3.6 million, past MAX_EDITED_LENGTH, so rows are made on
  // demand. With the first and last there are 400,002.
  const content = `a,b\r\n${'1,"x\n,"\r\n'.repeat(400_000)}3,\r`;
  const { rows, columnCount, findRows } = parseDelimitedText(content, ',');
  expect([...findRows!('b')]).toEqual([0]);
  expect([...findRows!('x\n,')]).toHaveLength(400_000);
  expect([rows.length, columnCount]).toEqual([400_002, 2]);
  expect(rows.slice(-2).map(({ cells, ending }) => [...cells, ending])).toEqual([
    ['1', 'x\n,', '\r\n'],
    ['3', '', '\r'],
  ]);
});

test('quotes that somebody has set stay, and others come only while a cell needs them', () => {
  const [row] = parseDelimitedText('"007",beans', ',').rows;
  // Column 0 was quoted in the file and stays so, though 008 needs no quotes. The space at the end
  // of the second cell calls for quotes, which go again with the next change.
  const typed = row!.withCell(0, '008').withCell(1, 'beans ');
  expect(typed.source).toBe('"008","beans "');
  expect(typed.withCell(1, 'beans and').source).toBe('"008",beans and');
});

// A comma between digits or before a space leaves the question open, so a later semicolon in the
// first row wins. Any other comma outside quotes decides at once, as in one;two,three.
test.each([
  ['a.tsv', '', 'a,b', '\t'],
  ['a', 'text/tab-separated-values; charset=utf-8', '', '\t'],
  ['a.csv', 'text/csv', 'price;count\n1,5;2', ';'],
  ['a.csv', null, '2026-01-02;12,5;0,7', ';'],
  ['a.csv', null, 'day;price (net, €)', ';'],
  ['a.csv', null, 'one;two,three', ','],
  ['a.csv', null, '1, 2,3', ','],
  ['a.csv', null, 'one\n2;3', ','],
  ['a.csv', null, '"price, net\n";"5"" wide";count', ';'],
  ['a.csv', null, '"a;b"\n1', ','],
])('%s (%s) with %j has its cells between %j', (name, mimeType, content, delimiter) => {
  expect(getDelimitedTableDelimiter({ name, mimeType }, content)).toBe(delimiter);
});

// In the table with sites, the empty cell does not count, which leaves one address among two
// values; 60 percent of two rounds up to 2, so that is too few.
test.each([
  ['name,age\nalice,30\nbob,41', true],
  ['a,b\nc,d', false],
  ['name,name\n1,2', false],
  ['id,2024-01-01\n1,2', false],
  ['id,\n1,2', false],
  ['name,site\nann,www.a.b\nbob,\ncid,-', false],
  ['one,two\n,\n,', true],
  ['one,two\n,', false],
])('%j begins with headings: %s', (content, expected) => {
  expect(inferHeaderRow(parseDelimitedText(content, ',').rows)).toBe(expected);
});

// Three cells are still allowed, and one row of four is enough to be too wide. Commas within
// quotes part no cells.
test.each([
  ['a,b,c\nd,e,f', false],
  ['a\nb,c,d,e\nf', true],
  ['"a,b,c,d",e', false],
])('a table that would be too wide to be shown is known before it is made: %j', (text, isWider) => {
  expect(isWiderThan(3, text, ',')).toBe(isWider);
});

test('a quotation mark too many makes a long row, and lines alone make none', () => {
  // Both texts have 13 characters. Here the quote joins them into one row, while below the longest
  // row has 6 with its line break.
  expect(hasRowLongerThan(9, 'a,"b\nc\nd\ne",f', ',')).toBe(true);
  expect(hasRowLongerThan(9, '"a",b\nc\nd\ne,f', ',')).toBe(false);
});
