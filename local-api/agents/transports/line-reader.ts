/*
 * Cuts a stream of bytes into lines. A long line costs no more than its bytes: chunks are kept as they come, and joined
 * once.
 */

interface LineReader {
  readonly maxBytes: number;
  onLine(line: string): void;
  /** A line is longer than it may be. Nothing more is read. */
  onOverflow(): void;
}

const LINE_FEED = 10;

export function createLineReader({ maxBytes, onLine, onOverflow }: LineReader): (chunk: Buffer) => void {
  let started: Buffer[] = [];
  let size = 0;
  let isOver = false;

  function add(part: Buffer): void {
    started.push(part);
    size += part.length;
    if (size <= maxBytes) return;
    isOver = true;
    started = [];
    onOverflow();
  }

  return (chunk) => {
    let from = 0;
    while (!isOver) {
      const end = chunk.indexOf(LINE_FEED, from);
      add(chunk.subarray(from, end < 0 ? undefined : end));
      if (end < 0 || isOver) return;
      const line = Buffer.concat(started).toString('utf8').trim();
      [started, size] = [[], 0];
      from = end + 1;
      if (line !== '') onLine(line);
    }
  };
}
