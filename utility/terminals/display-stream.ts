import type { Port, Wire } from '#runtime/port.ts';
import type { TerminalAck, TerminalEntry, TerminalFrame } from '#shared/terminals/terminal-frames.ts';
import type { TerminalExit, TerminalSize } from '#shared/terminals/terminal-records.ts';
import type { ShellOutput } from './pseudo-terminal.ts';
import type { Screen } from './screen.ts';

/**
 * Shows a terminal to at most one page:
 *
 *     shell ──> screen ──> waiting ── a few frames at a time ─> page
 *       ^                     │              <── ack ──
 *       └──── pause ──────────┘ too much
 *
 * A page that falls behind slows the shell down a little, as any terminal does. One that does not answer, because its
 * window is minimised or it hangs, holds up nothing: the shell goes on, and the page gets a fresh screen when it is
 * back.
 */
export interface DisplayStream {
  write(text: string): void;
  resize(size: TerminalSize): void;
  exit(event: TerminalExit): void;
  /** Shows the terminal to this page, and no longer to the one before it. */
  attach(port: Port, connection: string): void;
}

interface View {
  readonly port: Port;
  readonly connection: string;
  sequence: number;
  /** When the frames went out that the page has not acknowledged, oldest first. */
  readonly sentAt: number[];
  /** It took long over the last one, so the shell no longer waits for it. */
  isSlow: boolean;
  /** Null for a page that has lost touch and needs the whole screen. */
  waiting: TerminalEntry[] | null;
  waitingLength: number;
}

/** So many frames are on their way at a time: the page reads one while the next one travels. */
const MAX_ON_THE_WAY = 3;
/** Characters that wait for the page before the shell has to. */
const MAX_WAITING_LENGTH = 512 * 1024;
/** After that, the page is thought to be asleep. */
const PATIENCE_MS = 500;
/** What the last reads of a shell bring is lost soon after its end, so a paused one is looked after. */
const PAUSE_CHECK_MS = 50;

export function createDisplayStream(screen: Screen, shell: ShellOutput): DisplayStream {
  let view: View | null = null;
  let exited: TerminalExit | null = null;
  let pauseTimer: NodeJS.Timeout | undefined;

  function push(entry: TerminalEntry): void {
    if (!view?.waiting) return;
    const last = view.waiting.at(-1);
    if (last && isOutput(last) && isOutput(entry)) {
      view.waiting[view.waiting.length - 1] = { data: last.data + entry.data };
    } else view.waiting.push(entry);
    if ('data' in entry) view.waitingLength += entry.data.length;
    if (view.waitingLength > MAX_WAITING_LENGTH) slowDown(view);
    send();
  }

  function send(): void {
    if (!view || view.sentAt.length === MAX_ON_THE_WAY) return;
    const entries = view.waiting ?? wholeScreen();
    view.waiting = [];
    view.waitingLength = 0;
    if (entries.length === 0) return;
    view.sequence += 1;
    view.sentAt.push(performance.now());
    const { port, connection, sequence } = view;
    port.post({
      type: 'terminal-frame',
      connection,
      sequence,
      entries,
    } satisfies TerminalFrame as unknown as Wire);
    goOn();
  }

  function wholeScreen(): TerminalEntry[] {
    return [...screen.handOver(), ...(exited ? [{ exit: exited }] : [])];
  }

  function slowDown({ sentAt, isSlow }: View): void {
    if (pauseTimer || !shell.isRunning()) return;
    const isLate = () => performance.now() - (sentAt[0] ?? Infinity) > PATIENCE_MS;
    if (isSlow || isLate()) {
      loseTouch();
      return;
    }
    shell.pause();
    pauseTimer = setInterval(() => {
      if (!shell.isRunning()) goOn();
      else if (isLate()) loseTouch();
    }, PAUSE_CHECK_MS);
  }

  function loseTouch(): void {
    if (view) view.waiting = null;
    goOn();
  }

  function goOn(): void {
    if (!pauseTimer) return;
    clearInterval(pauseTimer);
    pauseTimer = undefined;
    shell.resume();
  }

  function attach(port: Port, connection: string): void {
    view?.port.close();
    const attached: View = {
      port,
      connection,
      sequence: 0,
      sentAt: [],
      isSlow: false,
      waiting: null,
      waitingLength: 0,
    };
    view = attached;
    port.on('message', (message) => {
      const ack = message as unknown as TerminalAck | null;
      const isCurrent = ack?.type === 'terminal-ack' && ack.connection === connection;
      if (view !== attached || !isCurrent) return;
      const { sentAt, sequence } = attached;
      const [oldest] = sentAt.splice(0, ack.sequence - (sequence - sentAt.length)); // and all before it
      if (oldest === undefined) return;
      attached.isSlow = performance.now() - oldest > PATIENCE_MS;
      send();
    });
    port.on('closed', () => {
      if (view !== attached) return;
      view = null;
      goOn();
    });
    send();
  }

  return Object.freeze({
    write(text: string) {
      push({ data: text }); // the page need not wait until it has been read here
      screen.write(text);
    },
    resize(size: TerminalSize) {
      screen.resize(size);
      push(size);
    },
    exit(event: TerminalExit) {
      exited = event;
      push({ exit: event });
    },
    attach,
  });
}

function isOutput(entry: TerminalEntry): entry is { readonly data: string } {
  return 'data' in entry && !('reset' in entry);
}
