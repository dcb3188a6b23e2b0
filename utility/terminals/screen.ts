import { createRequire } from 'node:module';
import type { SerializeAddon } from '@xterm/addon-serialize';
import type headless from '@xterm/headless';
import { canCheckpointTerminal, captureTerminalCheckpoint } from '#shared/terminals/terminal-checkpoint.ts';
import { limitWork, TERMINAL_EMULATION, writeAtOnce } from '#shared/terminals/terminal-emulation.ts';
import type { TerminalCheckpoint, TerminalOutput } from '#shared/terminals/terminal-frames.ts';
import type { TerminalDefaultColors, TerminalSize } from '#shared/terminals/terminal-records.ts';

/**
 * The terminal without a page: it reads all that the shell writes, answers what programs ask, and can hand its screen
 * to a page at any moment.
 */
export interface Screen {
  /** Returns when the text has been read. */
  write(text: string): void;
  resize(size: TerminalSize): void;
  setDefaultColors(colors: TerminalDefaultColors): void;
  /** What a page has to show to go on exactly from here: nothing before the first output. */
  handOver(): readonly [] | readonly [TerminalCheckpoint, ...TerminalOutput[]];
}

interface Emulator {
  readonly terminal: headless.Terminal;
  readonly serializer: SerializeAddon;
}

/** A picture made of true colours takes twenty characters for each cell. */
const MAX_CHECKPOINT_LENGTH = 8 * 1024 * 1024;
/** Of a sequence that has not ended yet. A longer one is a picture or the like, which no page shows. */
const MAX_UNFINISHED_LENGTH = 1024 * 1024;
/** Any of these characters begins a sequence, whatever came before it. */
const SEQUENCE_STARTS = ['\x1b', '\x90', '\x98', '\x9b', '\x9d', '\x9e', '\x9f'];

const require = createRequire(import.meta.url);

const SECOND_SCREEN = '\x1b[?1049h';

export function createScreen({ cols, rows }: TerminalSize, answer: (text: string) => void): Screen {
  const size = { cols, rows };
  let defaultColors: TerminalDefaultColors | null = null;
  /** Null at first: loading it takes as long as all else before a prompt, which the page can show meanwhile. */
  let emulator: Emulator | null = null;
  /** What has come before it. */
  let early = '';
  /** What the parser has read of a sequence that has not ended; it has changed nothing yet. */
  let unfinished = '';

  function answerColors(
    { parser }: headless.Terminal,
    code: number,
    slot: keyof TerminalDefaultColors,
  ): void {
    parser.registerOscHandler(code, (question) => {
      if (question !== '?' || !defaultColors) return false;
      answer(`\x1b]${code};rgb:${defaultColors[slot].map(toSixteenBits).join('/')}\x1b\\`);
      return true;
    });
  }

  function startEmulator(): Emulator {
    if (emulator) return emulator;
    emulator = loadEmulator(size);
    emulator.terminal.onData(answer);
    answerColors(emulator.terminal, 10, 'foreground');
    answerColors(emulator.terminal, 11, 'background');
    write(early);
    return emulator;
  }

  function write(text: string): void {
    if (!emulator) {
      if (early === '') setImmediate(startEmulator);
      early += text;
      return;
    }
    const { terminal } = emulator;
    writeAtOnce(terminal, text);
    if (canCheckpointTerminal(terminal)) {
      unfinished = '';
      return;
    }
    const start = Math.max(...SEQUENCE_STARTS.map((character) => text.lastIndexOf(character)));
    if (start >= 0) unfinished = text.slice(start);
    else if (unfinished !== '') unfinished += text.slice(0, MAX_UNFINISHED_LENGTH - unfinished.length);
  }

  function handOver(): ReturnType<Screen['handOver']> {
    if (early === '') return [];
    const { terminal, serializer } = startEmulator();
    let scrollback: number = TERMINAL_EMULATION.scrollback;
    let data = serializer.serialize({ scrollback });
    while (data.length > MAX_CHECKPOINT_LENGTH && scrollback > 0) {
      scrollback = Math.floor(scrollback / 2);
      data = serializer.serialize({ scrollback });
    }
    const checkpointState = captureTerminalCheckpoint(terminal);
    // The text of the second screen begins as if no colour were set, whatever the first one ends with.
    data = data.replace(SECOND_SCREEN, `${SECOND_SCREEN}\x1b[0m`);
    const checkpoint = { ...size, data, checkpointState, reset: true } as const;
    return unfinished === '' ? [checkpoint] : [checkpoint, { data: unfinished }];
  }

  return Object.freeze({
    write,
    resize(next: TerminalSize) {
      if (early !== '') startEmulator().terminal.resize(next.cols, next.rows);
      Object.assign(size, next);
    },
    setDefaultColors: (colors: TerminalDefaultColors) => void (defaultColors = colors),
    handOver,
  });
}

function loadEmulator(size: TerminalSize): Emulator {
  const { Terminal } = require('@xterm/headless') as typeof import('@xterm/headless');
  const { SerializeAddon } = require('@xterm/addon-serialize') as typeof import('@xterm/addon-serialize');
  const { Unicode11Addon } = require('@xterm/addon-unicode11') as typeof import('@xterm/addon-unicode11');
  const terminal = new Terminal({ ...TERMINAL_EMULATION, ...size, logLevel: 'off' });
  const serializer = new SerializeAddon();
  terminal.loadAddon(serializer);
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = '11';
  limitWork(terminal);
  return { terminal, serializer };
}

/** Programs get each channel in 16 bits. */
function toSixteenBits(channel: number): string {
  return channel.toString(16).padStart(2, '0').repeat(2);
}
