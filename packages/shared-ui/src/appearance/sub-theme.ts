import type { ColorMode, FirstPaint } from '#shared/sub-theme-first-paint.ts';
import type { ThemeRecord } from '#shared/theme-records.ts';

/** Recolours a root theme, in one colour mode or in both. */
export interface SubTheme extends Omit<ThemeRecord, 'source' | 'modes' | 'compiledCss'> {
  /** The first word of the id. */
  readonly family: string;
  readonly source: ThemeRecord['source'] | 'builtin';
  readonly variants: Readonly<Partial<Record<ColorMode, SubThemeVariant>>>;
  readonly firstPaint?: Readonly<Partial<Record<ColorMode, FirstPaint>>>;
  /** The colour presets of earlier releases that this sub-theme has replaced. */
  readonly legacyPresets?: Readonly<Partial<Record<ColorMode, string>>>;
}

export interface SubThemeVariant {
  /** Rules that reach only elements with an appearance of their own that name the sub-theme. */
  readonly compiledCss: ThemeRecord['compiledCss'];
}

/** One style sheet serves all colour modes of a theme; the page's own class tells it which one is on. */
export function createSubTheme({
  modes,
  compiledCss,
  ...theme
}: Omit<ThemeRecord, 'source'> & Pick<SubTheme, 'source' | 'legacyPresets'>): SubTheme {
  const variant = Object.freeze({ compiledCss: Object.freeze(compiledCss) });
  return Object.freeze({
    ...theme,
    family: theme.id.split('.', 1)[0]!,
    variants: Object.freeze(Object.fromEntries(modes.map((mode) => [mode, variant]))),
  });
}

export function getSubThemeVariant(subTheme: SubTheme, colorMode: ColorMode): SubThemeVariant | null {
  return subTheme.variants[colorMode] ?? null;
}
