import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { WebglAddon } from '@xterm/addon-webgl';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { restoreTerminalCheckpoint } from '#shared/terminals/terminal-checkpoint.ts';
import {
  limitWork,
  suppressTerminalQueryReplies,
  TERMINAL_EMULATION,
  writeAtOnce,
} from '#shared/terminals/terminal-emulation.ts';
import type { TerminalEntry } from '#shared/terminals/terminal-frames.ts';
import type { TerminalExit, TerminalSize } from '#shared/terminals/terminal-records.ts';
import { sendComposedText } from './composed-text.ts';
import type { TerminalAppearance } from './terminal-appearance.ts';
import { joinCursor } from './terminal-cursor.ts';
import { joinScrollbar } from './terminal-scrollbar.ts';
import { joinReadableText } from './terminal-text.ts';

/** What a terminal shows. The same emulator runs in the terminal's process, which answers what programs ask. */
export interface TerminalScreen {
  /** Takes what has come, in order. */
  readonly show: (entries: readonly TerminalEntry[]) => void;
  /** A line of our own. */
  readonly notice: (text: string) => void;
  /** As many columns and rows as there is room for; null while it is out of sight. */
  readonly measure: () => TerminalSize | null;
  /** In pixels, with the font in use; null before it is measured. */
  readonly sizeOf: (size: TerminalSize) => { readonly width: number; readonly height: number } | null;
  readonly resize: (size: TerminalSize) => void;
  readonly setAppearance: (appearance: TerminalAppearance) => void;
  /** Only what is in sight is drawn with the graphics card, which serves few at a time. */
  readonly setVisible: (isVisible: boolean) => void;
  readonly focus: () => void;
  readonly dispose: () => void;
}

interface TerminalScreenOptions {
  readonly container: HTMLElement;
  /** Of the field that takes the keys. */
  readonly label: string;
  readonly appearance: TerminalAppearance;
  readonly onInput: (data: string) => void;
  readonly onExit: (exit: TerminalExit) => void;
  readonly onTitle: (title: string) => void;
  /** Programs take all other keys, also those that move the focus. */
  readonly onLeave: () => void;
  readonly openLink: (address: string) => void;
}

export function createTerminalScreen({
  container,
  label,
  appearance,
  onInput,
  onExit,
  onTitle,
  onLeave,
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
    logLevel: 'off', // it warns of `writeSync`, and reports each odd character of a binary file
    linkHandler: {
      activate: (_, address) => openLink(address),
      // The words of such a link can be those of another address.
      hover: (_, address) => (container.title = URL.parse(address)?.href ?? address),
      leave: () => (container.title = ''),
    },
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
  limitWork(terminal);
  terminal.attachCustomWheelEventHandler((event) => !scrollsPager(event));
  terminal.onData(onInput);
  terminal.onTitleChange(onTitle);
  terminal.attachCustomKeyEventHandler(
    (event) => !copiesSelection(event) && !undoes(event) && !leaves(event),
  );
  terminal.open(container);
  terminal.element!.addEventListener('paste', pasteText, true);
  terminal.textarea!.ariaLabel = label;
  sendComposedText(terminal);
  joinCursor(terminal, container);
  joinReadableText(terminal, container);
  joinScrollbar(terminal, container.parentElement!);
  let graphics: WebglAddon | null = null;
  let unscrolled = 0;

  /**
   * A shell waits with what is pasted until its user presses Enter, but only up to a sign that says that the paste has
   * ended. A website can hide that sign in what people copy, and let the rest run at once.
   */
  function pasteText(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    terminal.paste((event.clipboardData?.getData('text/plain') ?? '').replaceAll(HIDDEN_CONTROL, ''));
  }

  function copiesSelection(event: KeyboardEvent): boolean {
    const isCopy = event.ctrlKey && event.shiftKey && event.code === 'KeyC' && terminal.hasSelection();
    if (isCopy && event.type === 'keydown') {
      event.preventDefault();
      void navigator.clipboard.writeText(terminal.getSelection());
    }
    return isCopy;
  }

  /** Every other terminal sends this too; to editors it is "undo" or "go to a line". */
  function undoes({ type, key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    const isUndo = ctrlKey && !altKey && !metaKey && key === '/';
    if (isUndo && type === 'keydown') onInput('\u001F');
    return isUndo;
  }

  /** A pager or an editor without a mouse of its own takes arrow keys, of which the emulator sends one for each turn. */
  function scrollsPager(event: WheelEvent): boolean {
    const { buffer, modes } = terminal;
    if (buffer.active.type !== 'alternate' || modes.mouseTrackingMode !== 'none') return false;
    event.preventDefault();
    unscrolled += event.deltaY / WHEEL_PX_PER_LINE;
    const lines = Math.trunc(unscrolled);
    unscrolled -= lines;
    const key = `\u001B${modes.applicationCursorKeysMode ? 'O' : '['}${lines < 0 ? 'A' : 'B'}`;
    if (lines !== 0) onInput(key.repeat(Math.abs(lines)));
    return true;
  }

  function leaves({ type, key, ctrlKey }: KeyboardEvent): boolean {
    const isLeave = ctrlKey && key === 'Tab';
    if (isLeave && type === 'keydown') onLeave();
    return isLeave;
  }

  function show(entries: readonly TerminalEntry[]): void {
    for (const entry of entries) {
      if ('exit' in entry) {
        onExit(entry.exit);
        continue;
      }
      if ('reset' in entry) terminal.reset();
      if ('cols' in entry) terminal.resize(entry.cols, entry.rows);
      if ('data' in entry) writeAtOnce(terminal, entry.data);
      if ('checkpointState' in entry) {
        restoreTerminalCheckpoint(terminal, entry.checkpointState);
        terminal.refresh(0, terminal.rows - 1);
      }
    }
  }

  return Object.freeze({
    show,
    notice: (text: string) =>
      writeAtOnce(terminal, `\r\n\u001B[0;2m${text.replaceAll(/[\r\n]+/gu, ' ')}\u001B[0m\r\n`),
    measure() {
      if (container.clientWidth === 0 || container.clientHeight === 0) return null;
      const size = fit.proposeDimensions();
      return size && Number.isFinite(size.cols) && Number.isFinite(size.rows) ? size : null;
    },
    sizeOf({ cols, rows }) {
      const { width, height } = terminal.element!.querySelector<HTMLElement>('.xterm-screen')!.style;
      const [shownWidth, shownHeight] = [Number.parseFloat(width), Number.parseFloat(height)];
      if (!shownWidth || !shownHeight) return null;
      return {
        width: Math.ceil((shownWidth / terminal.cols) * cols),
        height: Math.ceil((shownHeight / terminal.rows) * rows),
      };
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
    dispose() {
      terminal.blur(); // its cursor stops
      terminal.dispose();
    },
  } satisfies TerminalScreen);
}

/** Three lines for a notch of the wheel. */
const WHEEL_PX_PER_LINE = 40;

const HIDDEN_CONTROL = /(?![\t\r\n])\p{Cc}/gu;

/** What plays a graphics card on a machine without one. The page itself draws much faster there. */
const PLAYED_CARD = /swiftshader|llvmpipe|softpipe|basic render/iu;

let hasGraphicsCard: boolean | undefined;

/** Null where there is no graphics card: the terminal is drawn by the page then. */
function loadGraphics(terminal: Terminal): WebglAddon | null {
  hasGraphicsCard ??= findGraphicsCard();
  if (!hasGraphicsCard) return null;
  try {
    const addon = new WebglAddon();
    addon.onContextLoss(() => addon.dispose());
    terminal.loadAddon(addon);
    return addon;
  } catch {
    return null;
  }
}

function findGraphicsCard(): boolean {
  const context = new OffscreenCanvas(1, 1).getContext('webgl2');
  const names = context?.getExtension('WEBGL_debug_renderer_info');
  if (!context || !names) return context !== null;
  const name = String(context.getParameter(names.UNMASKED_RENDERER_WEBGL));
  context.getExtension('WEBGL_lose_context')?.loseContext(); // a page has few of them
  return !PLAYED_CARD.test(name);
}
