/*
 * Resolves stored preferences, the system's colour mode and the theme pack catalogue into one
 * appearance, and builds from it the root value for rendering. The same appearance goes to the
 * root element, the native window and the theme menu, so they share one source. A sub-theme picked
 * in that menu is handed to the settings, which are built on the store this hook subscribes to.
 */
import { useCallback, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { createAppearancePreferencesStore } from '#ui/appearance/appearance-preferences-store.ts';
import { createAppearanceRootValue, type AppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import {
  createAppearanceSettings,
  getActiveRootThemePreferences,
} from '#ui/appearance/appearance-settings.ts';
import { resolveAppearanceState } from '#ui/appearance/appearance-state.ts';
import { useResolvedTypography } from '#ui/appearance/typography/use-resolved-typography.ts';
import { useNativeThemeMenuSync } from '#ui/appearance/use-native-theme-menu-sync.ts';
import { useSystemColorMode } from '#ui/appearance/use-system-color-mode.ts';
import { useThemePackCatalog } from '#ui/appearance/use-theme-pack-catalog.ts';
import { syncInitialShellAppearance } from './first-paint/sync-initial-shell-appearance.ts';
import type { AppearanceChoices } from './appearance-choices.ts';

interface WindowAppearance {
  /** The look that results from the choices. */
  readonly root: AppearanceRootValue;
  readonly choices: AppearanceChoices;
}

/** Turns the stored choices into the look of the window, and tells the main process about it. */
export function useWindowAppearance(desktop: DesktopBridge): WindowAppearance {
  // The initialiser keeps one store for the life of the component. A store made anew in each
  // render would bring a new subscribe with it, and React would subscribe again each time.
  const [store] = useState(() => createAppearancePreferencesStore(localStorage, window));
  const [settings] = useState(() => createAppearanceSettings(store));
  const preferences = useSyncExternalStore(store.subscribe, store.get);
  const systemColorMode = useSystemColorMode();
  const { locale } = useLocalization();
  const catalog = useThemePackCatalog(desktop.themes);
  const typography = useResolvedTypography(preferences.shared.typography, locale);

  const appearance = useMemo(() => {
    const { requestedColorMode, requestedSubThemeIds } = getActiveRootThemePreferences(preferences);
    return resolveAppearanceState({
      interfaceStyle: preferences.activeRootThemeId,
      themeMode: requestedColorMode,
      systemColorMode,
      subThemeCatalog: catalog.snapshot,
      requestedSubThemeIds,
      sidebarNavigationLayout: preferences.shared.sidebarNavigationLayout,
      fileIconTheme: preferences.shared.fileIconTheme,
    });
  }, [preferences, systemColorMode, catalog.snapshot]);
  // Kept apart from the appearance: when only the typography changes, for instance with the
  // locale, this value is rebuilt while the appearance stays the same object, so the layout effect
  // below does not run again.
  const root = useMemo(
    () =>
      createAppearanceRootValue({
        appearance,
        markdownPresentation: preferences.bySurface.markdown,
        loadingAnimationPreset: preferences.shared.loadingAnimationPreset,
        pointerCursors: preferences.shared.pointerCursors,
        diffMarkers: 'color',
        typography,
      }),
    [appearance, preferences, typography],
  );

  // A layout effect runs once the DOM is updated but before the browser paints, so a titlebar
  // rendered in this pass can already be measured and the old colours are not painted first.
  useLayoutEffect(() => syncInitialShellAppearance(appearance, desktop), [appearance, desktop]);
  const { effectiveColorMode } = appearance;
  // The choice is stored for the mode in effect, not the requested one, so the callback has to
  // change whenever the effective mode does.
  const selectSubTheme = useCallback(
    (subThemeId: string) => settings.setSubThemeId(subThemeId, effectiveColorMode),
    [settings, effectiveColorMode],
  );
  useNativeThemeMenuSync(desktop.themes, catalog.snapshot, appearance, selectSubTheme);
  return { root, choices: { preferences, settings, catalog } };
}
