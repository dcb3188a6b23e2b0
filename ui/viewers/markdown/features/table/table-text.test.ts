/*
 * Checks how tables are read, how a single cell is written and what the structure operations make
 * of the lines. Tables come from the editor's own language and plans instead of being built by
 * hand, so the grammar and the feature's reading are tested along with the text functions.
 * Expected texts are compared in full, which also catches changes outside the edited cell.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguageExtension } from '../../editor/language.ts';
import { getMarkdownFeatureComposition } from '../../plans/feature-composition.ts';
import { getMarkdownPlansInRange } from '../../plans/plans-in-range.ts';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import { applyMarkdownTableOperation, type MarkdownTableStructureOperation } from './table-operations.ts';
import { changeTableCell, readTableCells } from './table-text.ts';

/** As the editor sees it. */
function read(text: string): MarkdownTable | null {
  const extensions = markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm'));
  const state = EditorState.create({ doc: text, extensions });
  // Only the first table counts. A text without one gives null.
  const [first] = getMarkdownPlansInRange(state, 0, text.length).filter(
    ({ element }) => element.kind === 'table',
  );
  return first?.element.kind === 'table' ? first.element.blockData.table : null;
}

/**
 * The header comes first, so the index of a row here is the row number that the operations use.
 */
const readAll = ({ header, rows }: MarkdownTable) =>
  [header, ...rows].map(({ source }) => readTableCells(source).map(({ text }) => text));

// Rows may have fewer or more cells than the header and are read as they stand. An escaped pipe
// stays within its cell, and a second "|---|" is an ordinary row.
test.each([
  ['| a | b |\n|--|:-:|\n| 1 |\n| a\\|b | C:\\\\ | 3 |\ntext', [['a', 'b'], ['1'], ['a|b', 'C:\\\\', '3']]],
  ['a | b\n-|-\n- | -\n| - | - |\n\nno | row', [['a', 'b']]], // the third line begins a list
  ['| a |\n|---|\n|---|\n||', [['a'], ['---'], ['']]],
])('reads %j', (text, cells) => {
  expect(readAll(read(text)!)).toEqual(cells);
});

// Each case gives the text, row, column, new value and whole result. "C:\" shows why a row is
// sometimes rewritten: put straight into "|x|y|", its backslash would escape the next pipe and
// join two cells, so the row is written with spaces.
test.each([
  // Pipes that stand below each other stay there.
  ['| a    | b |\n| ---- | - |\n| 1    | 2 |', 1, 0, '123', '| a    | b |\n| ---- | - |\n| 123  | 2 |'],
  ['| a | b |\n|---|---|\n| one | 2 |', 1, 0, '1', '| a | b |\n|---|---|\n| 1 | 2 |'],
  ['|a|b|\n|-|-|\n|x|y|', 1, 0, 'C:\\', '|a|b|\n|-|-|\n| C:\\ | y |'],
  ['|a|b|\n|-|-|\n|x|y|', 1, 1, 'p|q\\|r', '|a|b|\n|-|-|\n|x|p\\|q\\|r|'],
  // What stands before the cell stays as it is.
  ['  | a  | b |\n  | -- | - |\n  | 1  | 2 |', 1, 0, '12', '  | a  | b |\n  | -- | - |\n  | 12 | 2 |'],
  ['  | a  | b |\n  | -- | - |\n  | 1  | 2 |', 0, 0, 'ab', '  | ab | b |\n  | -- | - |\n  | 1  | 2 |'],
  ['a | b\n-|-\n`x` | y', 1, 1, 'z', 'a | b\n-|-\n`x` | z'],
  ['a | b\n-|-\n2025 | y', 1, 0, '2026', 'a | b\n-|-\n2026 | y'],
  ['a | b\n-|-\nx | y', 1, 0, '', 'a | b\n-|-\n|  | y |'],
  ['a | b\n-|-\nx | y', 1, 0, '# x', 'a | b\n-|-\n| # x | y |'],
  ['| a | b |\n|---|---|\n| 1 |', 1, 1, '2', '| a | b |\n|---|---|\n| 1 | 2 |'],
  ['| a |\n|---|\n| 1 | 2 |', 0, 1, 'b', '| a | b |\n|---| --- |\n| 1 | 2 |'],
])('in %j, cell %d %d becomes %j and nothing else changes', (text, row, column, value, after) => {
  const table = read(text)!;
  const changes = changeTableCell(table, [table.header, ...table.rows][row]!, column, value);
  // The changes count from the start of the table's source, not of the whole text, so they are
  // applied to that source alone.
  const source = EditorState.create({ doc: table.source }).update({ changes: [...changes] }).newDoc;
  // A function as the replacement keeps a "$" in the table from being read as a pattern.
  const changed = text.replace(table.source, () => source.toString());
  expect(changed).toBe(after);
  // Reading the result again proves that the value survives: "p|q\|r" comes back as "p|q|r".
  expect(readAll(read(changed)!)[row]![column]).toBe(value.replace('\\|', '|'));
});

/**
 * The uneven spacing shows which lines were kept and which were rewritten, and the escaped pipe
 * has to survive both.
 */
const PLAIN = '| a | b |\n|---|--:|\n| 1 | 2 |\n| x   | y\\|z |';

test.each<[Partial<MarkdownTableStructureOperation>, string, readonly [number, number] | null]>([
  [
    { type: 'insert-row-above', rowIndex: 0 },
    '| a | b |\n|---|--:|\n|     |     |\n| 1 | 2 |\n| x   | y\\|z |',
    [1, 0],
  ],
  [{ type: 'duplicate-row', rowIndex: 2 }, `${PLAIN}\n| x   | y\\|z |`, [3, 0]],
  [
    { type: 'move-row-to', rowIndex: 2, targetRowIndex: 0 },
    '| a | b |\n|---|--:|\n| x   | y\\|z |\n| 1 | 2 |',
    [1, 0],
  ],
  [{ type: 'delete-row', rowIndex: 2 }, '| a | b |\n|---|--:|\n| 1 | 2 |', [1, 0]],
  [{ type: 'delete-row', rowIndex: 0 }, PLAIN, [0, 0]],
  [{ type: 'move-column-right' }, '| b    | a   |\n| ---: | --- |\n| 2    | 1   |\n| y\\|z | x   |', [0, 1]],
  [{ type: 'delete-column', columnIndex: 1 }, '| a   |\n| --- |\n| 1   |\n| x   |', [0, 0]],
  [{ type: 'set-column-alignment', alignment: 'center' }, PLAIN.replace('---', ':-:'), [0, 0]],
  [{ type: 'delete-table' }, '', null],
])('%j', (operation, text, focus) => {
  // Cases name only what matters to them; row and column are 0 otherwise.
  const whole = { rowIndex: 0, columnIndex: 0, ...operation } as MarkdownTableStructureOperation;
  const result = applyMarkdownTableOperation(read(PLAIN)!, whole);
  expect(result.lines.join('\n')).toBe(text);
  expect(result.focus && [result.focus.rowIndex, result.focus.columnIndex]).toEqual(focus);
});

// Moving a column rewrites all lines. Padded to 5,000 letters, some 200 lines would exceed a
// million; with padding capped at 80 they come to about 23,400.
test('a note of 5,000 letters does not make each line as long', () => {
  const table = read(`| a | b |\n|---|---|\n| ${'x'.repeat(5000)} | 1 |\n${'| 2 | 3 |\n'.repeat(200)}`)!;
  const { lines } = applyMarkdownTableOperation(table, {
    type: 'move-column-left',
    rowIndex: 0,
    columnIndex: 1,
  });
  expect(lines.join('\n').length).toBeLessThan(30_000);
});
