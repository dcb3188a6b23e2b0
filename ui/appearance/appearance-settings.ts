/*
 * Turns each choice into a function from the old preferences to the new ones and hands it to the
 * store's `update`. Mode and sub-themes are kept per root theme, under the id of the active one,
 * while shared choices hold whichever root theme is active. The objects along the changed path are
 * copied, so the previous preferences stay as they were.
 */
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import type { AppearancePreferencesStore } from './appearance-preferences-store.ts';
import type { AppearancePreferences } from './appearance-preferences.ts';
import { getRootThemeDefinition, type ThemeMode } from './root-theme.ts';
import type { SharedAppearancePreferences } from './shared-appearance-preferences.ts';

/** Each operation changes one choice, in this window and in all others. */
export interface AppearanceSettings {
  setInterfaceStyle(rootThemeId: string): void;
  setThemeMode(themeMode: ThemeMode): void;
  /** For one colour mode: the other one keeps its own theme. */
  setSubThemeId(subThemeId: string, colorMode: ColorMode): void;
  /** Fonts and text size, cursors, loading animation, file icons, sidebar navigation. */
  setShared(change: Partial<SharedAppearancePreferences>): void;
}

type ActiveRootTheme = AppearancePreferences['byRootTheme'][string];

export function createAppearanceSettings({ update }: AppearancePreferencesStore): AppearanceSettings {
  const updateActiveRootTheme = (change: (active: ActiveRootTheme) => Partial<ActiveRootTheme>) =>
    update((preferences) => {
      const active = getActiveRootThemePreferences(preferences);
      const changed = { ...active, ...change(active) };
      // The first change creates the entry: for a root theme without one, choosing `dark` stores
      // `dark` together with the default sub-theme ids.
      const byRootTheme = { ...preferences.byRootTheme, [preferences.activeRootThemeId]: changed };
      return { ...preferences, byRootTheme };
    });
  return Object.freeze({
    // `byRootTheme` stays untouched, so going back to a root theme brings back its own mode and
    // sub-themes.
    setInterfaceStyle: (rootThemeId) =>
      update((preferences) => ({
        ...preferences,
        activeRootThemeId: getRootThemeDefinition(rootThemeId).id,
      })),
    setThemeMode: (requestedColorMode) => updateActiveRootTheme(() => ({ requestedColorMode })),
    // With `{ light: 'a', dark: 'b' }` stored, choosing `c` for dark gives `{ light: 'a', dark:
    // 'c' }`.
    setSubThemeId: (subThemeId, colorMode) =>
      updateActiveRootTheme(({ requestedSubThemeIds }) => ({
        requestedSubThemeIds: { ...requestedSubThemeIds, [colorMode]: subThemeId },
      })),
    // The merge is shallow: a field left out of `change` keeps its value, a given one is replaced
    // whole.
    setShared: (change) =>
      update((preferences) => ({ ...preferences, shared: { ...preferences.shared, ...change } })),
  } satisfies AppearanceSettings);
}

/** The defaults, for a root theme that was never used. */
export function getActiveRootThemePreferences({
  activeRootThemeId,
  byRootTheme,
}: AppearancePreferences): ActiveRootTheme {
  const { defaultSubThemeIds } = getRootThemeDefinition(activeRootThemeId);
  return (
    byRootTheme[activeRootThemeId] ?? {
      requestedColorMode: 'system',
      requestedSubThemeIds: defaultSubThemeIds,
    }
  );
}
