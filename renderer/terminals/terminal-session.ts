import type { PageMessageId } from '#localization/message-ids.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { codeOf } from '#shared/coded-error.ts';
import type { ItemCloseResult } from '#shared/item-hosts/item-execution.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';
import {
  normalizeTerminalSize,
  type TerminalSession as StartedTerminal,
} from '#shared/terminals/terminal-records.ts';
import { tabElementId } from '#ui/auxiliary-workbench/tabs/tab-strip.tsx';
import { settleDocuments } from './settle-documents.ts';
import { createTerminalActivityTracker } from './terminal-activity.ts';
import { readTerminalAppearance } from './terminal-appearance.ts';
import { createTerminalClient, type TerminalDesktop } from './terminal-client.ts';
import { createTerminalScreen } from './terminal-screen.ts';

export type TerminalStatus = 'starting' | 'running' | 'exited' | 'error';

export interface TerminalState {
  readonly status: TerminalStatus;
  /** Null until the shell has been started. */
  readonly started: StartedTerminal | null;
  /** An agent is at work in it. */
  readonly isBusy: boolean;
}

export const TERMINAL_STARTS: TerminalState = { status: 'starting', started: null, isBusy: false };

/** The terminal of a tab: its screen in the page, and the way to its shell. */
export interface TerminalSession {
  /** Tells it from the others of its project. */
  readonly number: number;
  readonly write: (data: string) => void;
  readonly focus: () => void;
  /** Of a pane in which the shell has the fewest columns and rows that it can have; null before they are measured. */
  readonly leastSize: () => { readonly width: number; readonly height: number } | null;
  readonly setVisible: (isVisible: boolean) => void;
  /** The tokens of the page have changed. */
  readonly updateAppearance: () => void;
  /** Nothing that was started in it still runs. */
  readonly isAtRest: () => Promise<boolean>;
  readonly end: () => Promise<ItemCloseResult>;
  readonly dispose: () => void;
}

interface TerminalSessionOptions {
  readonly desktop: TerminalDesktop & { readonly openExternalUrl: (address: string) => Promise<unknown> };
  readonly container: HTMLElement;
  readonly project: ProjectSessionContext;
  readonly itemId: string;
  readonly number: number;
  readonly launcherId: string | null;
  readonly t: MessageFormatter;
  readonly onState: (state: TerminalState) => void;
}

const REASONS: Readonly<Record<string, PageMessageId>> = {
  HOST_MEMORY_BUDGET: 'terminal.lost.memory',
  HOST_AGGREGATE_MEMORY_BUDGET: 'terminal.lost.memory',
  HOST_CPU_BUDGET: 'terminal.lost.processor',
  HOST_UNRESPONSIVE: 'terminal.lost.silent',
  HOST_CRASHED: 'terminal.lost.crashed',
  HOST_EXITED: 'terminal.lost.crashed',
};

/** Of the pane, around the text, with its scroll bar. */
const EDGES = { width: 32, height: 8 };

/** The shell hears of a new size when the pane rests. */
const RESIZE_REST_MS = 60;

export function createTerminalSession({
  desktop,
  container,
  project,
  itemId,
  number,
  launcherId,
  t,
  onState,
}: TerminalSessionOptions): TerminalSession {
  let state = TERMINAL_STARTS;
  let lastSize = '';
  let resizeTimer: ReturnType<typeof setTimeout> | undefined;
  let appearance = readTerminalAppearance(container);
  /** Keys keep their order, and dropped paths theirs among them. */
  let lastInput = Promise.resolve();

  const isShell = (launcherId ?? 'shell') === 'shell';
  // Of a shell nobody knows whether it works or waits.
  const activity = isShell ? null : createTerminalActivityTracker((isBusy) => change({ isBusy }));
  const screen = createTerminalScreen({
    container,
    label: t('terminal.input'),
    appearance,
    onInput: write,
    onExit({ code, signal }) {
      activity?.reset();
      screen.notice(signal ? t('terminal.endedBySignal', { signal }) : t('terminal.ended', { code }));
      change({ status: 'exited' });
    },
    onTitle: (title) => activity?.noteTitle(title),
    onLeave: () => document.getElementById(tabElementId(itemId))?.focus(),
    openLink: (address) => void desktop.openExternalUrl(address).catch(() => {}),
  });
  const client = createTerminalClient({
    desktop,
    project,
    itemId,
    launcherId,
    storage: sessionStorage,
    onEntries(entries) {
      if (entries.some((entry) => 'reset' in entry)) activity?.beginPresentationRefresh();
      if (entries.some((entry) => 'data' in entry)) activity?.noteOutput();
      return screen.show(entries);
    },
    onFailure(error) {
      console.warn('The terminal has lost its shell:', error.message);
      fail(explainLoss(error) ?? t('terminal.connectionLost'));
    },
    onInputFailure: (error) => console.warn('The terminal did not take what was typed:', error),
  });

  function write(data: string): void {
    activity?.beginPresentationRefresh();
    const isCommand = isShell && data.includes('\r');
    lastInput = lastInput
      .then(() => (isCommand ? settleDocuments() : undefined))
      .then(() => client.write(data));
  }

  function change(next: Partial<TerminalState>): void {
    state = { ...state, ...next };
    onState(state);
  }

  /** Why the process of the terminal has gone; null for any other failure. */
  function explainLoss(error: unknown): string | null {
    const reason = REASONS[codeOf(error) ?? ''];
    return reason ? t(reason) : null;
  }

  function fail(message: string): void {
    if (state.status === 'exited') return;
    activity?.reset();
    screen.notice(message);
    change({ status: 'error' });
  }

  /** The screen itself follows when the shell has the new size: until then, text comes for the old one. */
  function fitShell(): void {
    const size = screen.measure();
    if (!size || state.status === 'starting') return;
    const asked = normalizeTerminalSize(size);
    if (lastSize === JSON.stringify(asked)) return;
    lastSize = JSON.stringify(asked);
    activity?.beginPresentationRefresh();
    if (state.status === 'running') client.resize(asked);
    else screen.resize(asked); // no text comes any more
  }

  async function start(): Promise<void> {
    // The emulator measures each character only once.
    await document.fonts.load(`1em ${appearance.fontFamily}`, 'W─').catch(() => {});
    await document.fonts.ready;
    const size = normalizeTerminalSize(screen.measure() ?? {});
    screen.resize(size);
    try {
      const started = await client.start(size, appearance.defaultColors);
      if (state.status === 'starting') change({ status: 'running', started });
      fitShell();
    } catch (error) {
      fail(explainLoss(error) ?? t('terminal.startFailed', { detail: explainFailure(error, t) }));
    }
  }

  const observer = new ResizeObserver(() => {
    clearTimeout(resizeTimer);
    resizeTimer = setTimeout(fitShell, RESIZE_REST_MS);
  });
  observer.observe(container);
  void start();

  return Object.freeze({
    number,
    write,
    focus: screen.focus,
    leastSize() {
      const text = screen.sizeOf(normalizeTerminalSize({ cols: 0, rows: 0 }));
      return text && { width: text.width + EDGES.width, height: text.height + EDGES.height };
    },
    setVisible(isVisible) {
      activity?.beginPresentationRefresh();
      screen.setVisible(isVisible);
    },
    updateAppearance() {
      appearance = readTerminalAppearance(container);
      screen.setAppearance(appearance);
      client.setColors(appearance.defaultColors);
      fitShell();
    },
    isAtRest: client.isAtRest,
    end: client.end,
    dispose() {
      observer.disconnect();
      clearTimeout(resizeTimer);
      activity?.reset();
      client.dispose();
      screen.dispose();
    },
  } satisfies TerminalSession);
}
