export interface CaptionAppearance {
  readonly background: string;
  readonly themeSource: 'system' | 'light' | 'dark';
  /** Null when the title bar has the colour of the window. */
  readonly titlebarBackground: string | null;
}

const DARK_SYMBOLS = '#1f1f1f';
const LIGHT_SYMBOLS = '#f5f5f5';

/** Above this luminance dark symbols have the better contrast. */
const MIDDLE_LUMINANCE = 0.179;

/** The colour of the window buttons that the system draws over the page's title bar. */
export function resolveWindowsTitleBarSymbolColor({
  background,
  themeSource,
  titlebarBackground,
}: CaptionAppearance): string {
  const color = parseOpaqueColor(titlebarBackground ?? background) ?? parseOpaqueColor(background);
  if (color === null) return themeSource === 'dark' ? LIGHT_SYMBOLS : DARK_SYMBOLS;
  const [red, green, blue] = color.map(linearize) as [number, number, number];
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  return luminance > MIDDLE_LUMINANCE ? DARK_SYMBOLS : LIGHT_SYMBOLS;
}

function linearize(channel: number): number {
  return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
}

const HEXADECIMAL = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i;
const NUMBER = String.raw`([+-]?(?:\d+\.?\d*|\.\d+))`;
/** `color(srgb …)` is how the browser reports what a style sheet has mixed. */
const FUNCTION = new RegExp(
  String.raw`^(rgba?\(|color\(\s*srgb\s)\s*${NUMBER}[\s,]+${NUMBER}[\s,]+${NUMBER}(?:\s*[,/]\s*1(?:\.0*)?)?\s*\)$`,
  'i',
);

/** Red, green and blue from 0 to 1; null for anything else, and for a colour that lets something through. */
function parseOpaqueColor(text: string): readonly number[] | null {
  const digits = HEXADECIMAL.exec(text.trim());
  if (digits) return digits.slice(1).map((pair) => Number.parseInt(pair, 16) / 255);
  const [, name, ...values] = FUNCTION.exec(text.trim()) ?? [];
  const full = name?.startsWith('color') ? 1 : 255;
  const channels = values.map((value) => Number(value) / full);
  return channels.length === 3 && channels.every((channel) => channel >= 0 && channel <= 1) ? channels : null;
}
