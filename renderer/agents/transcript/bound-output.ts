/* Output of any length, cut to what a page can draw: its beginning and its end, which mostly says how it went. */

export interface BoundOutput {
  readonly head: string;
  readonly tail: string;
  readonly omittedLines: number;
  readonly omittedCharacters: number;
}

const MAX_LENGTH = 16_000;
const MAX_LINE_LENGTH = 2_000;
const HEAD_LINES = 120;
const TAIL_LINES = 80;
// oxlint-disable-next-line no-control-regex -- these are the ones that colour a terminal
const COLOUR_CODES = /\u001B\[[\d;]*m/gu;

export function boundOutput(output: string): BoundOutput {
  const text = output.replaceAll(COLOUR_CODES, '');
  const lines = text.split('\n');
  const isShort = text.length <= MAX_LENGTH && lines.length <= HEAD_LINES + TAIL_LINES;
  if (isShort && lines.every((line) => line.length <= MAX_LINE_LENGTH)) {
    return { head: text, tail: '', omittedLines: 0, omittedCharacters: 0 };
  }
  const head = takeLines(lines, HEAD_LINES, MAX_LENGTH * 0.75);
  const tail = takeLines(lines.slice(head.length).toReversed(), TAIL_LINES, MAX_LENGTH * 0.25).toReversed();
  const shown = [...head, ...tail];
  return {
    head: head.join('\n'),
    tail: tail.join('\n'),
    omittedLines: lines.length - shown.length,
    omittedCharacters: text.length - shown.join('\n').length,
  };
}

function takeLines(lines: readonly string[], count: number, length: number): readonly string[] {
  const taken: string[] = [];
  let room = length;
  for (const line of lines.slice(0, count)) {
    const shown = line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH)}…` : line;
    if (shown.length > room && taken.length > 0) break;
    taken.push(shown.slice(0, room));
    room -= shown.length + 1;
  }
  return taken;
}
