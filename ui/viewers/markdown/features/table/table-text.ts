import type { TextChange } from '#shared/files/text-change.ts';
import { findTextChange } from '#shared/files/text-changes.ts';
import { isEscapedInlineToken } from '../../syntax/inline-delimiters.ts';
import type { MarkdownTable, MarkdownTableAlignment, MarkdownTableRow } from '../../contract/feature-data.ts';

/*
 * How cells are written in a line. An unescaped pipe separates two of them, also within code; those at the ends of the
 * line may be left out.
 */

export interface MarkdownTableCell {
  /** As people mean it: trimmed, and with plain pipes. */
  readonly text: string;
  /** In the line. */
  readonly from: number;
  readonly to: number;
  /** Between its pipes. */
  readonly start: number;
  readonly end: number;
}

const PIPE = 124;
const BACKSLASH = 92;
/** More are never aligned: one long note would make each line as long. */
const MAX_PADDING = 80;

/** How many cells a line has; 0 for one without any pipe, which is no row. */
export function countTableCells(line: string): number {
  const text = line.trim();
  let pipes = 0;
  let last = -1;
  for (let index = text.indexOf('|'); index >= 0; index = text.indexOf('|', index + 1)) {
    if (text.charCodeAt(index - 1) === BACKSLASH && isEscapedInlineToken(text, index)) continue;
    pipes += 1;
    last = index;
  }
  return pipes === 0 ? 0 : pipes + 1 - Number(text.startsWith('|')) - Number(last === text.length - 1);
}

export function readTableCells(line: string): readonly MarkdownTableCell[] {
  const cells: MarkdownTableCell[] = [];
  const lineEnd = line.trimEnd().length;
  let start = line.length - line.trimStart().length;
  if (line.charCodeAt(start) === PIPE) start += 1;
  let isEscaped = false;
  for (let index = start; index <= lineEnd && start < lineEnd; index += 1) {
    const code = line.charCodeAt(index);
    if (index === lineEnd || (code === PIPE && !isEscaped)) {
      cells.push(readCell(line, start, index));
      start = index + 1;
    }
    isEscaped = code === BACKSLASH && !isEscaped;
  }
  return cells;
}

function readCell(line: string, start: number, end: number): MarkdownTableCell {
  const source = line.slice(start, end);
  const text = source.trim();
  const from = text === '' ? start + Math.min(1, source.length) : start + source.indexOf(text);
  return { text: unescapePipes(text), from, to: from + text.length, start, end };
}

/** Whatever a person puts into a cell, as it stands in the line. */
export function sanitizeMarkdownTableCell(text: string): string {
  const line = text.replace(/[\r\n]+/g, ' ').trim();
  return line.replace(/(\\*)\|/g, (pipe, backslashes: string) =>
    backslashes.length % 2 === 0 ? `${backslashes}\\|` : pipe,
  );
}

/** What is left of a text that somebody types, once it has been written into a cell. */
export function readWrittenCell(text: string): string {
  return unescapePipes(sanitizeMarkdownTableCell(text));
}

export function unescapePipes(source: string): string {
  return source.replaceAll('\\|', '|');
}

const DELIMITERS = { left: ':---', center: ':---:', right: '---:' };

export function writeDelimiterCell(alignment: MarkdownTableAlignment): string {
  return alignment === null ? '---' : DELIMITERS[alignment];
}

export function readAlignment(cell: string): MarkdownTableAlignment {
  if (cell.startsWith(':')) return cell.endsWith(':') ? 'center' : 'left';
  return cell.endsWith(':') ? 'right' : null;
}

/** One line of cells that are escaped already. */
export function writeTableRow(cells: readonly string[], widths: readonly number[] = []): string {
  return `| ${cells.map((cell, column) => cell.padEnd(widths[column] ?? 0)).join(' | ')} |`;
}

/** The lines of a table, with their pipes below each other. The first row is the header. */
export function serializeMarkdownTable(
  rows: readonly (readonly string[])[],
  alignments: readonly MarkdownTableAlignment[],
): readonly string[] {
  const columns = Math.max(1, alignments.length, ...rows.map(({ length }) => length));
  const all = Array.from({ length: columns }, (_, column) => column);
  const [header = [], ...body] = rows.map((row) =>
    all.map((column) => sanitizeMarkdownTableCell(row[column] ?? '')),
  );
  const delimiters = all.map((column) => writeDelimiterCell(alignments[column] ?? null));
  const lines = [header, delimiters, ...body];
  const widths = all.map((column) =>
    lines.reduce((width, line) => Math.max(width, Math.min(MAX_PADDING, line[column]!.length)), 0),
  );
  return lines.map((line) => writeTableRow(line, widths));
}

/**
 * What puts a text into a cell, as changes of the table's source. Only its line changes; a cell that it lacks comes into
 * being.
 */
export function changeTableCell(
  table: MarkdownTable,
  row: MarkdownTableRow,
  column: number,
  text: string,
): readonly TextChange[] {
  const cells = readTableCells(row.source);
  const source = sanitizeMarkdownTableCell(text);
  const cell = cells[column];
  const replaced = cell ? replaceCell(table, row.source, column, cell, source) : null;
  const texts = Array.from({ length: Math.max(cells.length, column + 1) }, (_, index) =>
    index === column ? source : sanitizeMarkdownTableCell(cells[index]?.text ?? ''),
  );
  const isRow = replaced !== null && (column > 0 || beginsRow(replaced)) && hasCells(replaced, texts);
  const written = isRow ? replaced : writeTableRow(texts);
  const missing = row === table.header ? texts.length - readTableCells(table.delimiter.source).length : 0;
  return [
    ...changeRow(row, written),
    ...(missing > 0 ? changeRow(table.delimiter, addDelimiters(table.delimiter.source, missing)) : []),
  ];
}

/** In a table whose pipes stand below each other they stay there, as long as the text fits. */
function replaceCell(
  { delimiter }: MarkdownTable,
  line: string,
  column: number,
  { from, to, start, end }: MarkdownTableCell,
  source: string,
): string {
  const below = readTableCells(delimiter.source)[column];
  const further = countIndentation(line) - countIndentation(delimiter.source); // the first line begins behind its own
  const isAligned =
    below?.start === start - further && below.end === end - further && line.charCodeAt(end) === PIPE;
  const space = /\s/.test(line.charAt(end - 1)) ? ' ' : '';
  const after = isAligned
    ? space.padEnd(end - from - source.length)
    : from === to
      ? space
      : line.slice(to, end);
  return line.slice(0, from) + source + after + line.slice(end);
}

const countIndentation = (line: string): number => line.length - line.trimStart().length;

/** Without a pipe in front, what somebody writes into the first cell could begin a list or a heading. */
function beginsRow(line: string): boolean {
  return /^\s*(?:\||\p{L}|\d+[\s|])/u.test(line);
}

function hasCells(line: string, sources: readonly string[]): boolean {
  const cells = readTableCells(line);
  return (
    cells.length === sources.length &&
    cells.every(({ from, to }, index) => line.slice(from, to) === sources[index])
  );
}

function addDelimiters(line: string, count: number): string {
  return `${line.trimEnd().replace(/\|?$/, '|')}${' --- |'.repeat(count)}`;
}

function changeRow({ from, source }: MarkdownTableRow, next: string): readonly TextChange[] {
  const change = findTextChange(source, next);
  return change ? [{ ...change, from: from + change.from, to: from + change.to }] : [];
}
