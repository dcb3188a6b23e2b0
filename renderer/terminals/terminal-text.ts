import type { Terminal } from '@xterm/xterm';

/** The end of a burst of output. */
const REST_MS = 200;

/**
 * The emulator draws letters that screen readers cannot see. This gives them the lines that are in sight, and has the
 * new ones read aloud.
 */
export function joinReadableText(terminal: Terminal, container: HTMLElement): void {
  const log = document.createElement('div');
  log.className = 'mv-visually-hidden';
  log.role = 'log';
  container.append(log);
  let shown: readonly string[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function update(): void {
    const { viewportY } = terminal.buffer.active;
    const lines = Array.from(
      { length: terminal.rows },
      (_, row) =>
        terminal.buffer.active.getLine(viewportY + row)?.translateToString(true, 0, terminal.cols) ?? '',
    );
    while (lines.at(-1) === '') lines.pop();
    // Those that only move up are not new. The last one may have grown: commands are typed there.
    const gone = shown.findIndex((_, start) =>
      shown.slice(start, -1).every((line, index) => line === lines[index]),
    );
    for (let count = 0; count < gone; count += 1) log.firstChild?.remove();
    while (log.childElementCount > lines.length) log.lastChild?.remove();
    for (const [index, line] of lines.entries()) {
      const element = log.children[index] ?? log.appendChild(document.createElement('div'));
      if (element.textContent !== line) element.textContent = line;
    }
    shown = lines;
  }

  terminal.onRender(() => {
    clearTimeout(timer);
    timer = setTimeout(update, REST_MS);
  });
}
