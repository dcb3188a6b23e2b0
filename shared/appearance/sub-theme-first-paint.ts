export type ColorMode = 'light' | 'dark';

/** What a window shows before its page has drawn anything. */
export interface FirstPaint {
  /** Opaque, as "#rrggbb". */
  readonly background: string;
  readonly colorScheme: ColorMode;
}

export const FALLBACK_SUB_THEME_ID = 'default.neutral';

/** The colours of a new window whose page has not asked for others yet: those of the fallback sub-theme. */
export const FALLBACK_SUB_THEME_FIRST_PAINT: Readonly<Record<ColorMode, FirstPaint>> = Object.freeze({
  light: Object.freeze({ background: '#fafafa', colorScheme: 'light' }),
  dark: Object.freeze({ background: '#161616', colorScheme: 'dark' }),
});
