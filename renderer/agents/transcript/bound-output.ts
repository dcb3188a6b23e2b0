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
/** What tells a terminal how to draw: colours, places, titles. Then whatever else has no picture of its own. */
const CONTROL_CODES =
  // oxlint-disable-next-line no-control-regex -- these are what it looks for
  /\u001B(?:\[[\d:;<=>?]*[ -/]*[@-~]|\][^\u0007\u001B]*(?:\u0007|\u001B\\)?|[ -/]*[0-~])|[\0-\u0008\v\f\u000E-\u001F\u007F]/gu;

export function boundOutput(output: string): BoundOutput {
  const lines = output.replaceAll(CONTROL_CODES, '').split('\n').map(lastDrawn);
  const text = lines.join('\n');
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

/** A bar that grows writes over itself: each carriage return goes back to the start of the line. */
function lastDrawn(line: string): string {
  return line.replace(/\r+$/u, '').replace(/^.*\r/su, '');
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
