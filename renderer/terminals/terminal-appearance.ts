/*
 * Reads the font and the colours of a terminal from the CSS tokens of an element. Each colour is
 * painted on a canvas of one pixel and read back as #rrggbbaa, so a token may use any notation
 * that the browser knows. The result is a snapshot and does not follow later changes.
 */
import type { ITheme } from '@xterm/xterm';
import type { TerminalDefaultColors } from '#shared/terminals/terminal-records.ts';

/** How a terminal looks. It draws itself, so it is told whenever the tokens of the page change. */
export interface TerminalAppearance {
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly theme: ITheme;
  /** For programs that ask. */
  readonly defaultColors: TerminalDefaultColors;
}

const COLORS = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const;

/** From the tokens that hold for this element. */
export function readTerminalAppearance(element: Element): TerminalAppearance {
  const isForced = matchMedia('(forced-colors: active)').matches;
  const style = getComputedStyle(element);
  const read = (name: string) => style.getPropertyValue(`--mv-${name}`).trim();
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
  /** The browser knows every way to write a colour, the terminal only this one. */
  const colorOf = (text: string) => {
    // Without this, a translucent colour would mix with the one painted before.
    canvas.clearRect(0, 0, 1, 1);
    // The canvas ignores a text that is not a colour and keeps its last fill, so every token read
    // here has to hold a valid one.
    canvas.fillStyle = text;
    canvas.fillRect(0, 0, 1, 1);
    const { data } = canvas.getImageData(0, 0, 1, 1);
    return `#${Array.from(data, (channel) => channel.toString(16).padStart(2, '0')).join('')}`;
  };
  const color = (name: string) => colorOf(read(name));
  // Forced colours win over the tokens. Otherwise the terminal's own token comes first, then that
  // for text: "-inactive" tries terminal-selection-inactive, then text-selection-inactive-bg.
  const selection = (name: string) =>
    isForced
      ? colorOf('Highlight')
      : colorOf(read(`terminal-selection${name}`) || read(`text-selection${name}-bg`));
  const foreground = color('terminal-fg');
  const background = color('terminal-bg');
  // Each name gives two pairs: "red" is read from terminal-red, and "brightRed" from
  // terminal-bright-red.
  const colors = COLORS.flatMap((name) => {
    const bright = `bright${name[0]!.toUpperCase()}${name.slice(1)}`;
    return [
      [name, color(`terminal-${name}`)],
      [bright, color(`terminal-bright-${name}`)],
    ];
  });
  // The size falls back to 13 when its token is missing or is no number.
  return {
    fontFamily: `'Terminal Boxes', ${read('font-terminal')}`,
    fontSize: Number.parseFloat(read('type-terminal')) || 13,
    theme: {
      ...(Object.fromEntries(colors) as ITheme),
      foreground,
      background,
      cursor: color('terminal-cursor'),
      cursorAccent: background,
      selectionBackground: selection(''),
      selectionInactiveBackground: selection('-inactive'),
      ...(isForced && { selectionForeground: colorOf('HighlightText') }),
      overviewRulerBorder: 'transparent',
    },
    defaultColors: { foreground: channelsOf(foreground), background: channelsOf(background) },
  };
}

/**
 * Expects the form that colorOf returns: "#00ff0033" gives [0, 255, 0], and the opacity is
 * dropped.
 */
function channelsOf(color: string): TerminalDefaultColors['foreground'] {
  const [red, green, blue] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16));
  return [red!, green!, blue!];
}
