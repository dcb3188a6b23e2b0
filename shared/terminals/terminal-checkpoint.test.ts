/*
 * Cuts each sample at every inner place, carries the first terminal's serialized screen and
 * checkpoint over to a second, and feeds both the rest. Equal screens and checkpoints at the end
 * show that nothing the sample relies on was lost.
 */
import { SerializeAddon } from '@xterm/addon-serialize';
import headless from '@xterm/headless';
import { expect, test } from 'vitest';
import {
  canCheckpointTerminal,
  captureTerminalCheckpoint,
  restoreTerminalCheckpoint,
} from './terminal-checkpoint.ts';

/**
 * Small enough that samples reach the limits: 30 line feeds on 8 rows scroll 23 lines away, and 24
 * letters fill a row.
 */
const SIZE = { cols: 24, rows: 8 };

function openTerminal() {
  const terminal = new headless.Terminal({ ...SIZE, allowProposedApi: true, scrollback: 100 });
  const serializer = new SerializeAddon();
  terminal.loadAddon(serializer);
  return {
    terminal,
    // The emulator parses later, so reading before its callback would see an old screen.
    write: (text: string) => new Promise<void>((resolve) => terminal.write(text, resolve)),
    read: () => serializer.serialize({ scrollback: 100 }),
  };
}

test.each([
  ['what is repeated, and colours that go on', 'low\r\nlower\x1b[H\x1b[31;4:3mred=\x1b[9b|\x1b[0m plain\r\n'],
  ['a scroll region with its own cursor', '\x1b[2;5r\x1b[5;1Ha\nb\nc\x1b7\x1b[r\x1b[1;1Htop\x1b8under c\n'],
  ['tab stops', '\x1b[3g\x1b[1;5H\x1bH\x1b[1;1H\tfive\r\n\tfive again'],
  ['lines drawn with letters', '\x1b(0lqqk\x1b(B text \x0e\x1b)0x\x0fy'],
  ['a cursor saved below much that has scrolled away', `${'line\r\n'.repeat(30)}\x1b7\x1b[Hup\x1b8down`],
  ['two screens', 'below\x1b[?1049h\x1b[3;3Habove\x1b[?25l\x1b[?1049l and on'],
  ['a line that is full to its last column', `${'x'.repeat(24)}y`],
  ['wide characters', '日本語🙂 and e\u0301 after'],
])('%s: a terminal that takes over at any place goes on like the first', async (_, text) => {
  let restored = 0;
  for (let cut = 1; cut < text.length; cut += 1) {
    const first = openTerminal();
    await first.write(text.slice(0, cut));
    // A cut after `\x1b[` or between the halves of an emoji has no state to hand over.
    if (!canCheckpointTerminal(first.terminal)) continue;
    restored += 1;
    const second = openTerminal();
    await second.write(first.read());
    // Comes after the text, because writing that moves the cursor and changes colours.
    restoreTerminalCheckpoint(second.terminal, captureTerminalCheckpoint(first.terminal));

    await Promise.all([first, second].map(({ write }) => write(text.slice(cut))));
    expect(second.read(), `cut at ${cut}`).toBe(first.read());
    expect(captureTerminalCheckpoint(second.terminal)).toEqual(captureTerminalCheckpoint(first.terminal));
  }
  // Skipped cuts compare nothing, so without this a sample could pass untested.
  expect(restored).toBeGreaterThan(5);
});
