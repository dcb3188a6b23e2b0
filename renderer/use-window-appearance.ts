/*
 * Works out how the window looks from the stored preferences, the system's colour mode, the locale
 * and the installed theme packs. The hook resolves these into one appearance, which then goes two
 * ways: into the root value that the elements read, and over the desktop bridge to the shell and
 * the native theme menu. A choice in that menu comes back through the settings, which are built on
 * the same store that the hook subscribes to.
 */
import { useCallback, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import { createAppearancePreferencesStore } from '#ui/appearance/appearance-preferences-store.ts';
import type { AppearancePreferences } from '#ui/appearance/appearance-preferences.ts';
import { createAppearanceRootValue, type AppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import {
  createAppearanceSettings,
  getActiveRootThemePreferences,
  type AppearanceSettings,
} from '#ui/appearance/appearance-settings.ts';
import { resolveAppearanceState } from '#ui/appearance/appearance-state.ts';
import { buildTypographyRootProps } from '#ui/appearance/typography/resolve-typography.ts';
import { useResolvedTypography } from '#ui/appearance/typography/use-resolved-typography.ts';
import { useNativeThemeMenuSync } from '#ui/appearance/use-native-theme-menu-sync.ts';
import { useSystemColorMode } from '#ui/appearance/use-system-color-mode.ts';
import { useThemePackCatalog, type ThemePackCatalog } from '#ui/appearance/use-theme-pack-catalog.ts';
import { syncInitialShellAppearance } from './first-paint/sync-initial-shell-appearance.ts';

export interface WindowAppearance {
  /** What is shown, for the elements that show it. */
  readonly root: AppearanceRootValue;
  /** What was chosen. */
  readonly preferences: AppearancePreferences;
  readonly settings: AppearanceSettings;
  readonly catalog: ThemePackCatalog;
}

/** The look of the window as the user wants it, told to the main process as well. */
export function useWindowAppearance(desktop: DesktopBridge): WindowAppearance {
  // The function form makes one store per mount. A store made on each render would lose its
  // subscribers and make React subscribe again every time.
  const [store] = useState(() => createAppearancePreferencesStore(localStorage, window));
  const [settings] = useState(() => createAppearanceSettings(store));
  // Both functions are passed without their object, so they must not depend on `this`. `get` has
  // to return the same object until something changes, or React would keep rendering.
  const preferences = useSyncExternalStore(store.subscribe, store.get);
  const systemColorMode = useSystemColorMode();
  const { locale } = useLocalization();
  const catalog = useThemePackCatalog(desktop.themes);
  const typography = useResolvedTypography(preferences.shared.typography, locale);

  // The result is a dependency of the root value and of the layout effect below, so it keeps its
  // identity until an input changes. It depends on the snapshot alone, not on the catalog object
  // around it.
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
  const root = useMemo(
    () =>
      createAppearanceRootValue({
        appearance,
        markdownPresentation: preferences.bySurface.markdown,
        loadingAnimationPreset: preferences.shared.loadingAnimationPreset,
        pointerCursors: preferences.shared.pointerCursors,
        diffMarkers: 'color',
        typography: buildTypographyRootProps(typography),
      }),
    [appearance, preferences, typography],
  );

  // A layout effect runs before the browser paints, so the shell is not a frame behind. What the
  // call returns goes to React as the effect's cleanup.
  useLayoutEffect(() => syncInitialShellAppearance(appearance, desktop), [appearance, desktop]);
  const { effectiveColorMode } = appearance;
  // Files the choice under the colour mode in effect, which can differ from the one requested. The
  // callback is renewed with that mode, so a later choice does not land under the old one.
  const selectSubTheme = useCallback(
    (subThemeId: string) => settings.setSubThemeId(subThemeId, effectiveColorMode),
    [settings, effectiveColorMode],
  );
  useNativeThemeMenuSync(desktop.themes, catalog.snapshot, appearance, selectSubTheme);
  return { root, preferences, settings, catalog };
}
