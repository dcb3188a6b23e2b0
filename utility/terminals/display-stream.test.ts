/*
 * Checks over a pair of joined ports how a display stream limits the frames on their way and
 * merges the output that waits.
 */
import { expect, test } from 'vitest';
import { createJoinedPorts } from '#runtime/joined-ports.ts';
import type { TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import { createDisplayStream } from './display-stream.ts';
import type { Screen } from './screen.ts';

test('some output travels while the page still reads, and the rest together once it has', async () => {
  const screen = { write() {}, handOver: () => [{ data: 'first' }] } as unknown as Screen;
  const shell = { isRunning: () => true, pause() {}, resume() {} };
  const display = createDisplayStream(screen, shell);
  const [ofHost, port] = createJoinedPorts();
  const shown: unknown[] = [];
  port.on('message', (message) => shown.push((message as unknown as TerminalFrame).entries));
  for (const end of [port, ofHost]) end.start();
  display.attach(ofHost, 'page');
  // Attaching has sent the screen as frame 1. "second" and "third" take the two places left, so
  // the other two wait and are merged.
  for (const text of ['second', 'third', 'fourth', 'fifth']) display.write(text);
  await expect.poll(() => shown).toEqual([[{ data: 'first' }], [{ data: 'second' }], [{ data: 'third' }]]);
  // Acknowledging frame 1 frees one place, enough for the merged text.
  port.post({ type: 'terminal-ack', connection: 'page', sequence: 1 });
  await expect.poll(() => shown.slice(3)).toEqual([[{ data: 'fourthfifth' }]]);
});
