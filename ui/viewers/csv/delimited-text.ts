/*
 * A delimited text as rows that keep what they were written as. Cells are read when somebody looks at them; a changed
 * cell replaces its own letters and nothing else. Joining the rows gives the file back, letter for letter.
 */

import { createListOnDemand } from './list-on-demand.ts';

export type DelimitedTextDelimiter = ',' | ';' | '\t';

export interface DelimitedText {
  /** A byte-order mark, or nothing. */
  readonly mark: string;
  /** At least one. They may have different numbers of cells; a missing one reads as empty. */
  readonly rows: readonly CsvModelRow[];
  /** Ends new rows. */
  readonly lineEnding: string;
  /** Of a long text the rows that may hold the words, in small letters, without looking at all the others. */
  readonly findRows?: (words: string) => Iterable<number>;
}

interface Field {
  readonly from: number;
  readonly to: number;
}

let lastId = 0;

export class CsvModelRow {
  /** Stays the same when the row changes, so that whoever writes in it keeps the focus. */
  readonly id: number;
  /** As it stands in the file, without its line ending. */
  readonly source: string;
  /** Empty for a last row that nothing ends. */
  readonly ending: string;
  readonly delimiter: DelimitedTextDelimiter;
  #cells: readonly string[] | null = null;
  #quoted: ReadonlySet<number> | null;

  constructor(
    source: string,
    ending: string,
    delimiter: DelimitedTextDelimiter,
    id: number = (lastId += 1),
    quoted: ReadonlySet<number> | null = null,
  ) {
    this.id = id;
    this.source = source;
    this.ending = ending;
    this.delimiter = delimiter;
    this.#quoted = quoted;
  }

  get cells(): readonly string[] {
    return (this.#cells ??= this.written.map(readCell));
  }

  /** The cells as they stand in the file; but the last one of all may lack the end of its quote there. */
  get written(): readonly string[] {
    const source = this.ending === '' ? closeQuote(this.source, this.delimiter) : this.source;
    return findFields(source, this.delimiter).map(({ from, to }) => source.slice(from, to));
  }

  /**
   * The cells that stood in quotes when the row was read. They keep them. Others get quotes only while they need some,
   * as after each word that somebody types.
   */
  get quoted(): ReadonlySet<number> {
    if (this.#quoted) return this.#quoted;
    const { written } = this;
    return (this.#quoted = new Set(written.keys().filter((column) => written[column]!.startsWith('"'))));
  }

  with({ source = this.source, ending = this.ending, id = this.id }: Partial<CsvModelRow>): CsvModelRow {
    if (source === this.source && ending === this.ending && id === this.id) return this;
    return new CsvModelRow(source, ending, this.delimiter, id, source === this.source ? this.#quoted : null);
  }

  /** As the same row, which has been read again. */
  readAgainAs({ id, quoted }: CsvModelRow): CsvModelRow {
    return new CsvModelRow(this.source, this.ending, this.delimiter, id, quoted);
  }

  withCell(column: number, cell: string): CsvModelRow {
    if ((this.cells[column] ?? '') === cell) return this;
    const { source, ending, delimiter } = this;
    const fields = findFields(source, delimiter);
    const field = fields[column] ?? { from: source.length, to: source.length };
    const missing = delimiter.repeat(Math.max(0, column - fields.length + 1));
    const before = missing === '' ? source.slice(0, field.from) : closeQuote(source, delimiter);
    const written = serializeCell(cell, delimiter, this.quoted.has(column));
    const next = before + missing + written + source.slice(field.to);
    return new CsvModelRow(next, ending, delimiter, this.id, this.quoted);
  }

  /** As a first row has to be written for others to see what stands between its cells, whatever stands in them. */
  withQuotes(): CsvModelRow {
    const { cells, written, ending, delimiter } = this;
    const quoted = written.map((text, column) =>
      /[,;]/.test(text) ? serializeCell(cells[column]!, delimiter, true) : text,
    );
    return new CsvModelRow(quoted.join(delimiter), ending, delimiter, this.id, this.quoted);
  }
}

export interface ParsedDelimitedText extends DelimitedText {
  /** Of the longest row. */
  readonly columnCount: number;
}

/** A longer text is only read; its rows are made when somebody looks at them, and known by their places. */
export const MAX_EDITED_LENGTH = 2 * 1024 * 1024;

export function parseDelimitedText(content: string, delimiter: DelimitedTextDelimiter): ParsedDelimitedText {
  const mark = content.startsWith('\uFEFF') ? '\uFEFF' : '';
  const { starts, isEnded, columnCount } = findRows(content, delimiter, mark.length);
  const createRow = (index: number, id?: number): CsvModelRow => {
    const from = starts[index]!;
    const to = starts[index + 1] ?? content.length;
    const isOpenEnd = index === starts.length - 1 && !isEnded;
    const isPair = to - from > 1 && content.startsWith('\r\n', to - 2);
    const ending = isOpenEnd ? '' : isPair ? '\r\n' : content[to - 1]!;
    return new CsvModelRow(content.slice(from, to - ending.length), ending, delimiter, id);
  };
  const isLong = content.length > MAX_EDITED_LENGTH;
  const rows = isLong
    ? createListOnDemand(starts.length, (index) => createRow(index, -1 - index))
    : Array.from(starts, (_, index) => createRow(index));
  return {
    mark,
    rows,
    lineEnding: rows[0]!.ending || '\n',
    columnCount,
    ...(isLong && { findRows: (words: string) => findRowsWith(words, content, starts) }),
  };
}

/** Whether a row has more cells than `most`. Hardly any text has a line that is long enough for that. */
export function isWiderThan(most: number, content: string, delimiter: DelimitedTextDelimiter): boolean {
  for (let from = 0; from < content.length;) {
    const end = findOrEnd(content, '\n', from);
    if (end - from >= most) return findRows(content, delimiter, 0).columnCount > most;
    from = end + 1;
  }
  return false;
}

/** Whether a row is longer than `most`: one quotation mark too many makes a single cell of all that follows. */
export function hasRowLongerThan(most: number, content: string, delimiter: DelimitedTextDelimiter): boolean {
  if (content.length <= most || !content.includes('"')) return false;
  const { starts } = findRows(content, delimiter, 0);
  return starts.some((from, row) => (starts[row + 1] ?? content.length) - from > most);
}

function* findRowsWith(words: string, content: string, starts: readonly number[]): Iterable<number> {
  // A quotation mark may be written twice.
  const parts = words.split('"').map((part) => RegExp.escape(part));
  const pattern = new RegExp(parts.join('"{1,2}'), 'gi');
  let row = 0;
  for (let found = pattern.exec(content); found; found = pattern.exec(content)) {
    while (row + 1 < starts.length && starts[row + 1]! <= found.index) row += 1;
    yield row;
    if (row + 1 === starts.length) return;
    pattern.lastIndex = starts[row + 1]!;
  }
}

const [QUOTE, LINE_FEED, RETURN] = [0x22, 0x0a, 0x0d];

/** Where each row begins, and whether a line break ends the last one. */
function findRows(content: string, delimiter: DelimitedTextDelimiter, from: number) {
  const border = delimiter.charCodeAt(0);
  const starts = [from];
  let columnCount = 1;
  let [cellFrom, width] = [from, 1];
  for (let at = from; at < content.length; at += 1) {
    const letter = content.charCodeAt(at);
    if (letter === border) {
      width += 1;
      cellFrom = at + 1;
    } else if (letter === QUOTE && at === cellFrom) at = findClosingQuote(content, at);
    else if (letter === LINE_FEED || letter === RETURN) {
      if (letter === RETURN && content.charCodeAt(at + 1) === LINE_FEED) at += 1;
      starts.push((cellFrom = at + 1));
      if (width > columnCount) columnCount = width;
      width = 1;
    }
  }
  const isEnded = starts.length > 1 && cellFrom === content.length && width === 1;
  if (isEnded) starts.pop();
  return { starts, isEnded, columnCount: Math.max(columnCount, width) };
}

export function stringifyDelimitedText({ mark, rows, lineEnding }: DelimitedText): string {
  const parts: string[] = [mark];
  for (const [index, { source, ending: ownEnding, delimiter }] of rows.entries()) {
    const isLast = index === rows.length - 1;
    const ending = ownEnding || (isLast ? '' : lineEnding);
    // Nothing between two line breaks could be read as one break, and nothing at the end as no row.
    const isLost =
      source === '' && ((ending === '\n' && parts.at(-1) === '\r') || (ending === '' && index > 0));
    if (isLost) parts.push('""', ending);
    else parts.push(ownEnding === '' && !isLast ? closeQuote(source, delimiter) : source, ending);
  }
  return parts.join('');
}

function serializeCell(cell: string, delimiter: DelimitedTextDelimiter, inQuotes = false): string {
  const isPlain = !inQuotes && !/["\r\n]/.test(cell) && !cell.includes(delimiter) && cell === cell.trim();
  return isPlain ? cell : `"${cell.replaceAll('"', '""')}"`;
}

/** A last row may end within a quote; whatever comes to stand behind it must not fall into that. */
export function closeQuote(source: string, delimiter: DelimitedTextDelimiter): string {
  const { from } = findFields(source, delimiter).at(-1)!;
  const last = source.slice(from);
  return isOpen(last) ? source.slice(0, from) + serializeCell(readCell(last), delimiter, true) : source;
}

function isOpen(written: string): boolean {
  return written.startsWith('"') && findClosingQuote(written, 0) === written.length;
}

/** The end of the text where there is none. */
function findClosingQuote(text: string, opening: number): number {
  for (let at = opening + 1; ; at += 2) {
    at = text.indexOf('"', at);
    if (at < 0) return text.length;
    if (text[at + 1] !== '"') return at;
  }
}

function findFields(source: string, delimiter: DelimitedTextDelimiter): readonly Field[] {
  const fields: Field[] = [];
  const hasQuotes = source.includes('"');
  for (let from = 0; ;) {
    const isQuoted = hasQuotes && source[from] === '"';
    const to = findOrEnd(source, delimiter, isQuoted ? findClosingQuote(source, from) : from);
    fields.push({ from, to });
    if (to === source.length) return fields;
    from = to + 1;
  }
}

function findOrEnd(text: string, letter: string, from: number): number {
  const at = text.indexOf(letter, from);
  return at < 0 ? text.length : at;
}

function readCell(written: string): string {
  if (!written.startsWith('"')) return written;
  let cell = '';
  for (let at = 1; ;) {
    const quote = written.indexOf('"', at);
    if (quote < 0) return cell + written.slice(at);
    cell += written.slice(at, quote);
    if (written[quote + 1] !== '"') return cell + written.slice(quote + 1);
    cell += '"';
    at = quote + 2;
  }
}
