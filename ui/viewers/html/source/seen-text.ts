import { parseFragment } from 'parse5';
import { escapeHtmlText } from './escape-html.ts';

/**
 * The text of an element as its reader sees it, and where each piece of it stands in the source. Between tags, line
 * breaks and indentation are one space at most; only `<br>` breaks a line.
 */
interface Piece {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}
export interface SourceEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

const PIECE = /<br\s*\/?>|&[^;\s<&]+;|[ \t\n\r\f]+|[^<]/giu;
const PIECE_WITH_SPACES = /<br\s*\/?>|&[^;\s<&]+;|[^<]/giu;

/** Whether the source holds text and line breaks alone, so that it can be written anew without a loss. */
export function isPlainText(source: string): boolean {
  return !/<(?!br\s*\/?>)/i.test(source);
}

/** Null when the source holds more than text and line breaks. */
export function readPieces(source: string, keepsSpace: boolean): readonly Piece[] | null {
  const pieces: Piece[] = [];
  let end = 0;
  for (const { 0: found, index } of source.matchAll(keepsSpace ? PIECE_WITH_SPACES : PIECE)) {
    if (index !== end) return null;
    end = index + found.length;
    const text = found[0] === '<' ? '\n' : found.startsWith('&') ? decode(found) : found;
    const isSpace = !keepsSpace && /^[ \t\n\r\f]/.test(found);
    pieces.push({ from: index, to: end, text: isSpace ? ' ' : text });
  }
  if (end !== source.length) return null;
  if (keepsSpace) return pieces;
  // Spaces at the beginning and the end of a line are not shown.
  return pieces.map((piece, index) => {
    const isAtEdge = [pieces[index - 1], pieces[index + 1]].some((beside) => !beside || beside.text === '\n');
    return piece.text === ' ' && source[piece.from] !== '&' && isAtEdge ? { ...piece, text: '' } : piece;
  });
}

export function textOf(pieces: readonly Piece[]): string {
  return pieces.map(({ text }) => text).join('');
}

/** The smallest change of the source after which the reader sees the new text; null when they see it already. */
export function editSeenText(source: string, value: string, keepsSpace: boolean): SourceEdit | null {
  const pieces = readPieces(source, keepsSpace);
  if (!pieces) throw new Error('unsupported');
  const next = keepsSpace
    ? value
    : value
        .replace(/[ \t\f]+/g, ' ')
        .replace(/ ?\n ?/g, '\n')
        .replace(/^ | $/g, '');
  const old = textOf(pieces);
  if (next === old) return null;

  const shown = pieces.filter(({ text }) => text !== '');
  let first = 0;
  let start = 0;
  for (let piece; (piece = shown[first]) && next.startsWith(piece.text, start); first += 1)
    start += piece.text.length;
  let last = shown.length;
  let stop = next.length;
  for (let piece; last > first && (piece = shown[last - 1]) && stop - piece.text.length >= start; last -= 1) {
    if (!next.endsWith(piece.text, stop)) break;
    stop -= piece.text.length;
  }
  // What is typed behind a bare "&" must not make a reference of it.
  const [word = ''] = /&?[#\w]*$/.exec(source.slice(0, shown[first - 1]?.to ?? 0)) ?? [];
  if (word.startsWith('&')) {
    first -= word.length;
    start -= word.length;
  }
  const insert = write(next.slice(start, stop), keepsSpace);
  const before = shown[first - 1];
  const behind = shown[first];
  if (first === last) {
    // At the beginning of a line behind its indentation, else right behind the last letter.
    const at = (before && before.text !== '\n' ? before.to : behind?.from) ?? before?.to ?? source.length;
    return { from: at, to: at, insert };
  }
  // Spaces around a line break that goes would be seen from then on.
  const from = behind!.text === '\n' && before ? before.to : behind!.from;
  const to = shown[last - 1]!.text === '\n' && shown[last] ? shown[last]!.from : shown[last - 1]!.to;
  return { from, to, insert };
}

function write(text: string, keepsSpace: boolean): string {
  const escaped = escapeHtmlText(text);
  return keepsSpace ? escaped : escaped.replaceAll('\n', '<br>');
}

function decode(reference: string): string {
  const [node] = parseFragment(reference).childNodes;
  return node && 'value' in node ? node.value : reference;
}
