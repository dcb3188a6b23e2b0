import { SerializeAddon } from '@xterm/addon-serialize';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import headless from '@xterm/headless';
import { canCheckpointTerminal, captureTerminalCheckpoint } from '#shared/terminals/terminal-checkpoint.ts';
import { TERMINAL_EMULATION } from '#shared/terminals/terminal-emulation.ts';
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
  /** What a page has to show to go on exactly from here. */
  handOver(): readonly [TerminalCheckpoint, ...TerminalOutput[]];
  dispose(): void;
}

/** A picture made of true colours takes twenty characters for each cell. */
const MAX_CHECKPOINT_LENGTH = 8 * 1024 * 1024;
/** Of a sequence that has not ended yet. A longer one is a picture or the like, which no page shows. */
const MAX_UNFINISHED_LENGTH = 1024 * 1024;
/** Any of these characters begins a sequence, whatever came before it. */
const SEQUENCE_STARTS = ['\x1b', '\x90', '\x98', '\x9b', '\x9d', '\x9e', '\x9f'];

const SECOND_SCREEN = '\x1b[?1049h';

export function createScreen(size: TerminalSize, answer: (text: string) => void): Screen {
  const terminal = new headless.Terminal({ ...TERMINAL_EMULATION, ...size, logLevel: 'off' });
  const serializer = new SerializeAddon();
  terminal.loadAddon(serializer);
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = '11';
  terminal.onData(answer);
  let defaultColors: TerminalDefaultColors | null = null;
  answerColors(10, 'foreground');
  answerColors(11, 'background');
  /** What the parser has read of a sequence that has not ended; it has changed nothing yet. */
  let unfinished = '';

  function answerColors(code: number, slot: keyof TerminalDefaultColors): void {
    terminal.parser.registerOscHandler(code, (question) => {
      if (question !== '?' || !defaultColors) return false;
      answer(`\x1b]${code};rgb:${defaultColors[slot].map(toSixteenBits).join('/')}\x1b\\`);
      return true;
    });
  }

  function write(text: string): void {
    writeAtOnce(terminal, text);
    if (canCheckpointTerminal(terminal)) {
      unfinished = '';
      return;
    }
    const start = Math.max(...SEQUENCE_STARTS.map((character) => text.lastIndexOf(character)));
    if (start >= 0) unfinished = text.slice(start);
    else if (unfinished !== '') unfinished += text.slice(0, MAX_UNFINISHED_LENGTH - unfinished.length);
  }

  function handOver(): readonly [TerminalCheckpoint, ...TerminalOutput[]] {
    let scrollback: number = TERMINAL_EMULATION.scrollback;
    let data = serializer.serialize({ scrollback });
    while (data.length > MAX_CHECKPOINT_LENGTH && scrollback > 0) {
      scrollback = Math.floor(scrollback / 2);
      data = serializer.serialize({ scrollback });
    }
    const { cols, rows } = terminal;
    const checkpointState = captureTerminalCheckpoint(terminal);
    // The text of the second screen begins as if no colour were set, whatever the first one ends with.
    data = data.replace(SECOND_SCREEN, `${SECOND_SCREEN}\x1b[0m`);
    const checkpoint = { cols, rows, data, checkpointState, reset: true } as const;
    return unfinished === '' ? [checkpoint] : [checkpoint, { data: unfinished }];
  }

  return Object.freeze({
    write,
    resize: ({ cols, rows }: TerminalSize) => terminal.resize(cols, rows),
    setDefaultColors: (colors: TerminalDefaultColors) => void (defaultColors = colors),
    handOver,
    dispose: () => terminal.dispose(),
  });
}

/** The emulator's own `write` reads a millisecond later, which is long for a typed letter. */
function writeAtOnce(terminal: object, text: string): void {
  // eslint-disable-next-line no-underscore-dangle -- the emulator's name
  (terminal as { readonly _core: { writeSync(text: string): void } })._core.writeSync(text);
}

/** Programs get each channel in 16 bits. */
function toSixteenBits(channel: number): string {
  return channel.toString(16).padStart(2, '0').repeat(2);
}
