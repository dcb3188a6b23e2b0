/*
 * Reduces the themes known to the app to the two plain objects that the first paint needs: one
 * describes the interface styles and storage keys, the other maps sub-themes to their first
 * colours. Functions and other values that cannot be written out as data have no place in them.
 */
import { APPEARANCE_STORAGE_KEYS } from '#ui/appearance/appearance-storage-keys.ts';
import { BUILTIN_SUB_THEMES } from '#ui/appearance/builtin-sub-themes.ts';
import { DEFAULT_ROOT_THEME_ID, INTERFACE_STYLE_OPTIONS } from '#ui/appearance/root-theme.ts';
import {
  FALLBACK_SUB_THEME_FIRST_PAINT,
  FALLBACK_SUB_THEME_ID,
  type ColorMode,
} from '#shared/appearance/sub-theme-first-paint.ts';
import type { InterfaceStyleManifest, SubThemeBootstrap } from './first-paint-globals.ts';

// The build evaluates this module and writes both objects into scripts that the page runs before anything is drawn.

export const interfaceStyleManifest: InterfaceStyleManifest = {
  styles: INTERFACE_STYLE_OPTIONS.map(({ id, palette, profile, defaultSubThemeIds, firstPaint }) => ({
    id,
    palette,
    profile,
    subThemes: { defaultSubThemeIds },
    ...(firstPaint ? { firstPaint } : {}),
  })),
  defaultStyle: DEFAULT_ROOT_THEME_ID,
  storage: APPEARANCE_STORAGE_KEYS,
};

/**
 * Sub-themes without first colours are left out, so a lookup by id may find nothing and needs the
 * fallbacks below.
 */
export const subThemeBootstrap: SubThemeBootstrap = {
  firstPaintById: Object.fromEntries(
    BUILTIN_SUB_THEMES.flatMap(({ id, firstPaint }) => (firstPaint ? [[id, firstPaint]] : [])),
  ),
  legacyPresetSubThemeIds: { light: subThemeIdsByPreset('light'), dark: subThemeIdsByPreset('dark') },
  fallbackSubThemeId: FALLBACK_SUB_THEME_ID,
  fallbackFirstPaint: FALLBACK_SUB_THEME_FIRST_PAINT,
};

/**
 * Turns the lists around, from sub-theme to preset into preset to sub-theme: the light preset
 * graphite leads to default.graphite. If two sub-themes claim one preset, the later wins. It has
 * to stay a hoisted function, as the constant above calls it while the module loads.
 */
function subThemeIdsByPreset(colorMode: ColorMode): Record<string, string> {
  return Object.fromEntries(
    BUILTIN_SUB_THEMES.flatMap(({ id, legacyPresets }) => {
      const preset = legacyPresets?.[colorMode];
      return preset === undefined ? [] : [[preset, id]];
    }),
  );
}
