/** So many rows below the first one tell whether it names the columns. */
const SAMPLE_ROWS = 8;
const LONGEST_LABEL = 64;
const STRUCTURED_SHARE = 0.6;

const NUMBER = /^(?:[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?|0x[\da-f]+|0o[0-7]+|0b[01]+)$/i;
const DATE = /^\d{4}-\d{2}-\d{2}(?:[T ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/;
const MAIL_ADDRESS = /^[^\s@]+@[^\s@.][^\s@]*\.[^\s@]+$/;
const WEB_ADDRESS = /^(?:https?:\/\/|www\.)\S+$/i;

interface Row {
  readonly cells: readonly string[];
}

/** Whether the first row names the columns: its cells are labels, and below them stands something of another kind. */
export function inferHeaderRow(rows: readonly Row[]): boolean {
  const labels = rows[0]?.cells.map((cell) => cell.trim().toLocaleLowerCase()) ?? [];
  const isLabel = (text: string): boolean =>
    text !== '' && text.length <= LONGEST_LABEL && !text.includes('\n') && !looksStructuredDataValue(text);
  if (rows.length < 2 || !labels.every(isLabel) || new Set(labels).size < labels.length) return false;

  const sample = rows.slice(1, 1 + SAMPLE_ROWS).map(({ cells }) => cells.map((cell) => cell.trim()));
  if (sample.length >= 2 && sample.flat().every((cell) => cell === '')) return true;
  return labels.some((_, column) => {
    const values = sample.flatMap((cells) => cells[column] || []);
    const structured = values.filter(looksStructuredDataValue).length;
    return structured >= Math.max(1, Math.ceil(STRUCTURED_SHARE * values.length));
  });
}

/** A number, a date, an address or a word of programs. */
function looksStructuredDataValue(text: string): boolean {
  if (/^(?:true|false|null)$/i.test(text)) return true;
  if (NUMBER.test(text)) return Number.isFinite(Number(text));
  return [DATE, MAIL_ADDRESS, WEB_ADDRESS].some((pattern) => pattern.test(text));
}
