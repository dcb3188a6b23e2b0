/*
 * Describes the data that passes from the build to the script of the first paint. The manifest
 * says which styles exist and where choices are stored; the bootstrap turns a sub-theme id or an
 * old preset name into colours.
 */
import type { ColorMode, FirstPaint } from '#shared/appearance/sub-theme-first-paint.ts';
import type { RootTheme } from '#ui/appearance/root-theme.ts';
import type { SubTheme } from '#ui/appearance/sub-theme.ts';

export interface InterfaceStyleManifest {
  readonly styles: readonly InterfaceStyle[];
  readonly defaultStyle: string;
  /** Where the page keeps the user's choices in its local storage. */
  readonly storage: {
    readonly appearancePreferences: string;
    /** One choice each, as earlier releases stored them. */
    readonly interfaceStyle: string;
    readonly themeMode: string;
    readonly lightThemePreset: string;
    readonly darkThemePreset: string;
    /**
     * Predates the split into light and dark, and is read for light only.
     */
    readonly legacyThemePreset: string;
  };
}

export interface InterfaceStyle extends Pick<RootTheme, 'id' | 'palette' | 'firstPaint'> {
  /**
   * Optional: without it the reader falls back to the style's id and fixed defaults.
   */
  readonly profile?: RootTheme['profile'];
  readonly subThemes: { readonly defaultSubThemeIds: RootTheme['defaultSubThemeIds'] };
}

export interface SubThemeBootstrap {
  /**
   * An id may be absent, as with themes that a user has added.
   */
  readonly firstPaintById: Readonly<Record<string, SubTheme['firstPaint']>>;
  readonly legacyPresetSubThemeIds: Readonly<Record<ColorMode, Readonly<Record<string, string>>>>;
  readonly fallbackSubThemeId: string;
  readonly fallbackFirstPaint: Readonly<Record<ColorMode, FirstPaint>>;
}
