/*
 * Records what real programs write to a pseudo-terminal, cuts each recording at forty places, and
 * checks that a page which takes over at the cut matches an emulator that read everything from the
 * start. The recording needs a live shell and screen, while the replays work on the recorded text
 * alone. Both sides are compared at the cut and again after the rest, because lost parser or
 * cursor state may show only later.
 */
import { existsSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import headless from '@xterm/headless';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { restoreTerminalCheckpoint } from '#shared/terminals/terminal-checkpoint.ts';
import { TERMINAL_EMULATION } from '#shared/terminals/terminal-emulation.ts';
import { openPseudoTerminal } from './pseudo-terminal.ts';
import { createScreen, type Screen } from './screen.ts';

const SIZE = { cols: 90, rows: 30 };

/** What a program writes while these keys are pressed. */
async function record(file: string, args: readonly string[], keys: readonly string[]): Promise<string> {
  const environment = { PATH: process.env['PATH']!, LC_ALL: 'C.UTF-8', HOME: makeTestFolder() };
  const shell = openPseudoTerminal({ file, args, cwd: process.cwd(), environment, size: SIZE });
  // Its answers go back in as input, so that a program which asks the terminal something gets its
  // reply.
  const screen = createScreen(SIZE, shell.write);
  // Listens before the first key goes out. The last key of each session makes its program quit;
  // without that the recording would not end.
  const ended = new Promise((resolve) => shell.onExit(resolve));
  let output = '';
  shell.onData((text) => {
    output += text;
    screen.write(text);
  });
  await vi.waitUntil(() => output !== ''); // a program may drop what was typed before it began
  for (const key of keys) {
    await delay(150);
    shell.write(key);
  }
  await ended;
  return output;
}

function openEmulator() {
  const terminal = new headless.Terminal({ ...TERMINAL_EMULATION, ...SIZE });
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = '11';
  return terminal;
}
const write = (terminal: headless.Terminal, text: string) =>
  new Promise<void>((resolve) => terminal.write(text, resolve));

/** A page that shows what it was handed over. */
async function takeOver(screen: Screen): Promise<headless.Terminal> {
  const terminal = openEmulator();
  // The checkpoint state goes in once its data has been parsed, and before the unfinished sequence
  // that may follow.
  for (const entry of screen.handOver()) {
    await write(terminal, entry.data);
    if ('checkpointState' in entry) restoreTerminalCheckpoint(terminal, entry.checkpointState);
  }
  return terminal;
}

/** The lines, each with the looks of its characters, and the cursor. */
function read({ buffer: { active } }: headless.Terminal): unknown {
  const lines = Array.from({ length: active.length }, (_, y) => {
    const line = active.getLine(y)!;
    const cells = Array.from({ length: SIZE.cols }, (__, x) => line.getCell(x)!);
    // Only cells that hold a character count below, so a differing colour in an empty cell does
    // not fail the test.
    const looks = cells.map((cell) =>
      [cell.getFgColor(), cell.getBgColor(), cell.isBold(), cell.isInverse()].join(),
    );
    return [line.translateToString(true), looks.filter((_look, x) => cells[x]!.getChars() !== '').join(' ')];
  });
  return { lines, cursor: [active.cursorX, active.cursorY], type: active.type };
}

const sessions = [
  [
    'vim',
    ['-u', 'NONE', '-c', 'syntax on', 'package.json'],
    ['\x06', '3dd', 'onew ü 日本\x1b', ':sp\r', '/react\r', 'u', ':qa!\r'],
  ],
  ['less', ['CONTRIBUTING.md'], [' ', 'b', '/page\r', 'n', 'G', 'q']],
  ['top', ['-d', '0.1'], ['1', 'c', 'z', 'q']],
  [
    'bash',
    ['--norc', '-i'],
    ['ls --color=always\r', 'printf "\\e[3;10r\\e[5;1Hin"; seq 99\r', 'abc\x1b[D\x1b[Dx\x05\x15', 'exit\r'],
  ],
] as const;

test.each(sessions.filter(([program]) => existsSync(`/usr/bin/${program}`)))(
  '%s looks the same to a page that comes at any moment',
  async (program, args, keys) => {
    const output = await record(`/usr/bin/${program}`, args, keys);
    for (let n = 0; n < 40; n += 1) {
      // Falls at random inside one of forty equal slices: with 4000 characters, n = 3 and a random
      // 0.5 it is 350. It may split an escape sequence.
      const cut = Math.floor((output.length * (n + Math.random())) / 40);
      const whole = openEmulator();
      const screen = createScreen(SIZE, () => {});
      screen.write(output.slice(0, cut));
      const page = await takeOver(screen);
      await write(whole, output.slice(0, cut));
      expect(read(page), `cut at ${cut}`).toEqual(read(whole));
      await Promise.all([page, whole].map((terminal) => write(terminal, output.slice(cut))));
      expect(read(page), `cut at ${cut}`).toEqual(read(whole));
    }
  },
);

test('a program erases the screen from its last cell', () => {
  const screen = createScreen(SIZE, () => {});
  // The cursor stops at the last cell, row 30 and column 90, so erasing from the start up to it
  // covers the whole screen.
  screen.write('text\x1b[999;999H\x1b[1J');
  expect(screen.handOver()[0]?.data).not.toContain('text');
});
