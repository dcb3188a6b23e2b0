/*
 * A delimited text as rows that keep what they were written as. Cells are read when somebody looks at them; a changed
 * cell replaces its own letters and nothing else. Joining the rows gives the file back, letter for letter.
 */

export type DelimitedTextDelimiter = ',' | ';' | '\t';

export interface DelimitedText {
  /** A byte-order mark, or nothing. */
  readonly mark: string;
  /** At least one. They may have different numbers of cells; a missing one reads as empty. */
  readonly rows: readonly CsvModelRow[];
  /** Ends new rows. */
  readonly lineEnding: string;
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

  /** The cells as they stand in the file. */
  get written(): readonly string[] {
    return findFields(this.source, this.delimiter).map(({ from, to }) => this.source.slice(from, to));
  }

  /** The number of its cells. */
  get width(): number {
    if (this.#cells || this.source.includes('"')) return this.cells.length;
    let width = 1;
    for (let at = this.source.indexOf(this.delimiter); at >= 0; width += 1)
      at = this.source.indexOf(this.delimiter, at + 1);
    return width;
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
}

export function parseDelimitedText(content: string, delimiter: DelimitedTextDelimiter): DelimitedText {
  const mark = content.startsWith('\uFEFF') ? '\uFEFF' : '';
  const rows: CsvModelRow[] = [];
  let lineEnding = '';
  let nextQuote = findOrEnd(content, '"', mark.length);
  let nextReturn = findOrEnd(content, '\r', mark.length);
  for (let from = mark.length; from < content.length;) {
    if (nextQuote < from) nextQuote = findOrEnd(content, '"', from);
    if (nextReturn < from) nextReturn = findOrEnd(content, '\r', from);
    let end = Math.min(findOrEnd(content, '\n', from), nextReturn);
    if (nextQuote < end) {
      end = findFieldEnd(content, from, delimiter);
      while (content[end] === delimiter) end = findFieldEnd(content, end + 1, delimiter);
    }
    const ending = content[end] === '\r' && content[end + 1] === '\n' ? '\r\n' : content.slice(end, end + 1);
    lineEnding ||= ending;
    rows.push(new CsvModelRow(content.slice(from, end), ending, delimiter));
    from = end + ending.length;
  }
  if (rows.length === 0) rows.push(new CsvModelRow('', '', delimiter));
  return { mark, rows, lineEnding: lineEnding || '\n' };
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
  if (!written.startsWith('"')) return false;
  for (let at = 1; ; at += 2) {
    at = written.indexOf('"', at);
    if (at < 0) return true;
    if (written[at + 1] !== '"') return false;
  }
}

/** At its delimiter, its line break or the end of the text. */
function findFieldEnd(text: string, from: number, delimiter: DelimitedTextDelimiter): number {
  let at = from;
  if (text[at] === '"') {
    for (at += 1; ; at += 2) {
      at = text.indexOf('"', at);
      if (at < 0) return text.length; // never closed
      if (text[at + 1] !== '"') break;
    }
    at += 1;
  }
  while (at < text.length) {
    const letter = text[at];
    if (letter === delimiter || letter === '\n' || letter === '\r') break;
    at += 1;
  }
  return at;
}

function findFields(source: string, delimiter: DelimitedTextDelimiter): readonly Field[] {
  const fields: Field[] = [];
  const hasQuotes = source.includes('"');
  for (let from = 0; ;) {
    const to = hasQuotes ? findFieldEnd(source, from, delimiter) : findOrEnd(source, delimiter, from);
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
