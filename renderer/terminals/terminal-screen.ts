import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { WebglAddon } from '@xterm/addon-webgl';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { restoreTerminalCheckpoint } from '#shared/terminals/terminal-checkpoint.ts';
import { suppressTerminalQueryReplies, TERMINAL_EMULATION } from '#shared/terminals/terminal-emulation.ts';
import type { TerminalEntry } from '#shared/terminals/terminal-frames.ts';
import type { TerminalExit, TerminalSize } from '#shared/terminals/terminal-records.ts';
import type { TerminalAppearance } from './terminal-appearance.ts';

/** What a terminal shows. The same emulator runs in the terminal's process, which answers what programs ask. */
export interface TerminalScreen {
  /** Shows what has come, in order. Answers when all of it has been read. */
  readonly show: (entries: readonly TerminalEntry[]) => Promise<void>;
  /** A line of our own. */
  readonly notice: (text: string) => void;
  /** As many columns and rows as there is room for; null while it is out of sight. */
  readonly measure: () => TerminalSize | null;
  readonly resize: (size: TerminalSize) => void;
  readonly setAppearance: (appearance: TerminalAppearance) => void;
  /** Only what is in sight is drawn with the graphics card, which serves few at a time. */
  readonly setVisible: (isVisible: boolean) => void;
  readonly focus: () => void;
  readonly dispose: () => void;
}

interface TerminalScreenOptions {
  readonly container: HTMLElement;
  readonly appearance: TerminalAppearance;
  readonly onInput: (data: string) => void;
  readonly onExit: (exit: TerminalExit) => void;
  readonly onTitle: (title: string) => void;
  readonly openLink: (address: string) => void;
}

export function createTerminalScreen({
  container,
  appearance,
  onInput,
  onExit,
  onTitle,
  openLink,
}: TerminalScreenOptions): TerminalScreen {
  const { fontFamily, fontSize, theme } = appearance;
  const terminal = new Terminal({
    ...TERMINAL_EMULATION,
    cursorBlink: true,
    fontFamily,
    fontSize,
    fontWeight: 450,
    fontWeightBold: 700,
    lineHeight: 1.24,
    linkHandler: { activate: (_, address) => openLink(address) },
    minimumContrastRatio: 4.5,
    rescaleOverlappingGlyphs: true,
    theme,
  });
  const fit = new FitAddon();
  for (const addon of [fit, new Unicode11Addon(), new WebLinksAddon((_, address) => openLink(address))]) {
    terminal.loadAddon(addon);
  }
  terminal.unicode.activeVersion = '11';
  suppressTerminalQueryReplies(terminal);
  terminal.onData(onInput);
  terminal.onTitleChange(onTitle);
  terminal.attachCustomKeyEventHandler((event) => !copiesSelection(event));
  terminal.open(container);
  let graphics: WebglAddon | null = null;

  function copiesSelection(event: KeyboardEvent): boolean {
    const isCopy = event.ctrlKey && event.shiftKey && event.code === 'KeyC' && terminal.hasSelection();
    if (isCopy && event.type === 'keydown') {
      event.preventDefault();
      void navigator.clipboard.writeText(terminal.getSelection());
    }
    return isCopy;
  }

  async function show(entries: readonly TerminalEntry[]): Promise<void> {
    let isRead = Promise.resolve();
    for (const entry of entries) {
      if ('exit' in entry || 'cols' in entry) await isRead; // it holds for what follows, not for what came before
      if ('exit' in entry) {
        onExit(entry.exit);
        continue;
      }
      if ('reset' in entry) terminal.reset();
      if ('cols' in entry) terminal.resize(entry.cols, entry.rows);
      if ('data' in entry) isRead = new Promise((resolve) => terminal.write(entry.data, resolve));
      if ('checkpointState' in entry && entry.checkpointState) {
        await isRead;
        restoreTerminalCheckpoint(terminal, entry.checkpointState);
        terminal.refresh(0, terminal.rows - 1);
      }
    }
    await isRead;
  }

  return Object.freeze({
    show,
    notice: (text: string) =>
      terminal.write(`\r\n\u001B[2m${text.replaceAll(/[\r\n]+/gu, ' ')}\u001B[0m\r\n`),
    measure() {
      if (container.clientWidth === 0 || container.clientHeight === 0) return null;
      const size = fit.proposeDimensions();
      return size && Number.isFinite(size.cols) && Number.isFinite(size.rows) ? size : null;
    },
    resize: ({ cols, rows }: TerminalSize) => terminal.resize(cols, rows),
    setAppearance: (next: TerminalAppearance) =>
      void Object.assign(terminal.options, {
        fontFamily: next.fontFamily,
        fontSize: next.fontSize,
        theme: next.theme,
      }),
    setVisible(isVisible: boolean) {
      if (isVisible === (graphics !== null)) return;
      graphics?.dispose();
      graphics = isVisible ? loadGraphics(terminal) : null;
    },
    focus: () => terminal.focus(),
    dispose: () => terminal.dispose(),
  } satisfies TerminalScreen);
}

/** Null where there is no graphics card: the terminal is drawn by the page then. */
function loadGraphics(terminal: Terminal): WebglAddon | null {
  try {
    const addon = new WebglAddon();
    addon.onContextLoss(() => addon.dispose());
    terminal.loadAddon(addon);
    return addon;
  } catch {
    return null;
  }
}
