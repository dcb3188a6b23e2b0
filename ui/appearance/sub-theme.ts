import type { ColorMode, FirstPaint } from '#shared/appearance/sub-theme-first-paint.ts';
import type { ThemeRecord } from '#shared/appearance/theme-records.ts';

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
  /** Rules that apply only to appearance roots with the id of this sub-theme. */
  readonly compiledCss: ThemeRecord['compiledCss'];
}

/** All colour modes share one style sheet, which tells them apart by the class `dark`. */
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
