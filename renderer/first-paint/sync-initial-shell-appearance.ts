/*
 * Writes the appearance in force to the root element, as data attributes and two custom
 * properties, then tells the desktop window about its background and titlebar. Without a bridge
 * only the page is updated.
 */
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import type { AppearanceState } from '#ui/appearance/appearance-state.ts';
import { getFirstPaint, getRootTheme } from '#ui/appearance/root-theme.ts';

/** Keeps what the first paint wrote, and the window behind the page, in step with the appearance in force. */
export function syncInitialShellAppearance(
  appearance: AppearanceState,
  bridge: Pick<DesktopBridge, 'setWindowBackground' | 'setWindowChromeProfile'> | undefined,
): void {
  const { rootThemeId, profile, composition, subTheme, effectiveColorMode } = appearance;
  const { background, colorScheme } = getFirstPaint(rootThemeId, subTheme, effectiveColorMode);

  const root = document.documentElement;
  Object.assign(root.dataset, {
    interfaceStyle: rootThemeId,
    interfaceStyleFamily: profile.family,
    interfaceStyleVariant: profile.variant,
    interfaceStylePalette: profile.palette,
    appearanceTokenSet: appearance.tokenSet,
    shellComposition: composition.shell,
    titlebarComposition: composition.titlebar,
    navigationComposition: composition.navigation,
    locationBarComposition: composition.locationBar,
    scrollbarComposition: composition.scrollbar,
    iconPack: composition.iconPack,
    initialTheme: effectiveColorMode,
  });
  if (getRootTheme(rootThemeId).hasLegacyPresets) {
    root.dataset['initialThemePreset'] = appearance.legacyThemePreset;
  } else {
    // Removes the preset left by an earlier theme, which would otherwise stay on the element after
    // a switch to one without presets.
    delete root.dataset['initialThemePreset'];
  }
  root.style.setProperty('--initial-shell-background', background);
  root.style.setProperty('--initial-shell-color-scheme', colorScheme);

  // Looked up after the attributes are set, because the computed colour read below can depend on
  // them. Without a titlebar its colour is left out.
  const titlebar = document.querySelector('.desktop-titlebar');
  // In the "system" mode that word is passed on instead of the current colour scheme, so the
  // window is not tied to light or dark.
  bridge?.setWindowBackground({
    background,
    ...(titlebar ? { titlebarBackground: getComputedStyle(titlebar).backgroundColor } : {}),
    themeSource: appearance.themeMode === 'system' ? 'system' : colorScheme,
  });
  // The window keeps its frame when it cannot have this one.
  bridge?.setWindowChromeProfile({ titlebar: composition.titlebar }).catch(() => {});
}
