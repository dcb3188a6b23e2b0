/*
 * Collects appearance choices from separate storage keys and brings them into the shapes used
 * today. Reading goes through the parsers of the individual settings, so missing or unknown values
 * end in defaults. The presets are kept as found and become sub-theme ids only in a second step,
 * which prefers a stored sub-theme over them.
 */
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { APPEARANCE_STORAGE_KEYS as KEYS } from './appearance-storage-keys.ts';
import { BUILTIN_SUB_THEMES } from './builtin-sub-themes.ts';
import {
  parseMarkdownPresentationPreference,
  type MarkdownPresentationPreference,
} from './markdown-presentation.ts';
import {
  DEFAULT_ROOT_THEME_ID,
  getRootThemeDefinition,
  parseThemeMode,
  type ThemeMode,
} from './root-theme.ts';
import {
  DEFAULT_SHARED_APPEARANCE_PREFERENCES,
  normalizeSharedAppearancePreferences,
  type SharedAppearancePreferences,
} from './shared-appearance-preferences.ts';
import { readPersistedSubThemeSelection } from './sub-theme-catalog.ts';

/** Early releases stored each choice under a key of its own. These are the fallbacks for the common record. */
export interface LegacyAppearancePreferences {
  readonly activeStyle: string;
  readonly themeMode: ThemeMode;
  readonly lightThemePreset: unknown;
  readonly darkThemePreset: unknown;
  readonly legacySubThemeId: string | null;
  readonly markdownPresentation: MarkdownPresentationPreference;
  readonly shared: SharedAppearancePreferences;
}

export function readLegacyAppearancePreferences(
  storage: Pick<Storage, 'getItem'>,
): LegacyAppearancePreferences {
  const read = (key: keyof typeof KEYS) => storage.getItem(KEYS[key]);
  const typography = read('typography');
  const pointerCursors = read('pointerCursors');
  // The first two keys are left out when nothing is stored, because
  // `normalizeSharedAppearancePreferences` takes the mere presence of `typography` as a stored
  // value. The other three may be null, which it replaces by the fallback.
  const shared = {
    ...(typography !== null && { typography: parseJson(typography) }),
    ...(pointerCursors !== null && { pointerCursors: pointerCursors === 'true' }),
    loadingAnimationPreset: read('loadingAnimationPreset'),
    fileIconTheme: read('fileIconTheme'),
    sidebarNavigationLayout: read('sidebarNavigationLayout'),
  };
  // Newer keys win over older ones. The old text size counts only without a typography record, as
  // it would otherwise replace the scale in that record. The single old preset stands in for the
  // light one only.
  return Object.freeze({
    activeStyle: getRootThemeDefinition(read('interfaceStyle') ?? DEFAULT_ROOT_THEME_ID).id,
    themeMode: parseThemeMode(read('themeMode')),
    lightThemePreset: read('lightThemePreset') ?? read('legacyThemePreset'),
    darkThemePreset: read('darkThemePreset'),
    legacySubThemeId: readPersistedSubThemeSelection(read('subThemeSelection')),
    markdownPresentation: parseMarkdownPresentationPreference(
      read('markdownPresentation') ?? read('markdownEmphasis'),
    ),
    shared: normalizeSharedAppearancePreferences(
      shared,
      DEFAULT_SHARED_APPEARANCE_PREFERENCES,
      typography === null ? read('textSize') : null,
    ),
  });
}

/** The sub-themes that have replaced the presets of early releases. */
export function deriveLegacySubThemeIds({
  legacySubThemeId,
  lightThemePreset,
  darkThemePreset,
}: Pick<LegacyAppearancePreferences, 'legacySubThemeId' | 'lightThemePreset' | 'darkThemePreset'>): Readonly<
  Record<ColorMode, string>
> {
  // A stored sub-theme had no colour mode of its own, so it serves both and the presets are
  // ignored.
  if (legacySubThemeId !== null) return { light: legacySubThemeId, dark: legacySubThemeId };
  const { defaultSubThemeIds } = getRootThemeDefinition(DEFAULT_ROOT_THEME_ID);
  return {
    light: findPresetSubThemeId('light', lightThemePreset) ?? defaultSubThemeIds.light,
    dark: findPresetSubThemeId('dark', darkThemePreset) ?? defaultSubThemeIds.dark,
  };
}

export function findPresetSubThemeId(colorMode: ColorMode, preset: unknown): string | null {
  // Needed for more than the type: an undefined preset would equal the missing `legacyPresets` of
  // a sub-theme and select it by mistake.
  if (typeof preset !== 'string') return null;
  return BUILTIN_SUB_THEMES.find(({ legacyPresets }) => legacyPresets?.[colorMode] === preset)?.id ?? null;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Damaged text becomes null but remains a present `typography` field, so the typography parser
    // decides what it means.
    return null;
  }
}
