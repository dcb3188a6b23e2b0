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
  const style = getComputedStyle(element);
  const read = (name: string) => style.getPropertyValue(`--mv-${name}`).trim();
  const foreground = read('terminal-fg');
  const background = read('terminal-bg');
  const isForced = matchMedia('(forced-colors: active)').matches;
  const slider = read('scrollbar-thumb') || undefined;
  const colors = COLORS.flatMap((name) => {
    const bright = `bright${name[0]!.toUpperCase()}${name.slice(1)}`;
    return [
      [name, read(`terminal-${name}`)],
      [bright, read(`terminal-bright-${name}`)],
    ];
  });
  return {
    fontFamily: read('font-terminal'),
    fontSize: Number.parseFloat(read('type-terminal')) || 13,
    theme: {
      ...(Object.fromEntries(colors) as ITheme),
      foreground,
      background,
      cursor: read('terminal-cursor'),
      cursorAccent: background,
      selectionBackground: isForced ? 'Highlight' : read('text-selection-bg'),
      selectionInactiveBackground: isForced ? 'Highlight' : read('text-selection-inactive-bg'),
      ...(isForced && { selectionForeground: 'HighlightText' }),
      ...(slider !== undefined && { scrollbarSliderBackground: slider }),
      overviewRulerBorder: 'transparent',
    },
    defaultColors: { foreground: channelsOf(foreground), background: channelsOf(background) },
  };
}

/** The browser knows every way to write a colour. */
function channelsOf(color: string): TerminalDefaultColors['foreground'] {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d')!;
  canvas.fillStyle = color;
  canvas.fillRect(0, 0, 1, 1);
  const [red, green, blue] = canvas.getImageData(0, 0, 1, 1).data;
  return [red!, green!, blue!];
}
