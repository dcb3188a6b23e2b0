/*
 * Writes a resolved appearance onto the root element as data attributes and custom properties,
 * then passes the matching colours and titlebar composition to the native window. The order
 * matters: the document is changed first, because the titlebar's colour is read back from its
 * computed style. Without a bridge only the document changes.
 */
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { AppearanceState } from '#ui/appearance/appearance-state.ts';
import { getFirstPaint, getRootThemeDefinition } from '#ui/appearance/root-theme.ts';

/** Updates what the first-paint script has set on the root element, and the colours of the native window. */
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
  if (getRootThemeDefinition(rootThemeId).hasLegacyPresets) {
    root.dataset['initialThemePreset'] = appearance.legacyThemePreset;
  } else {
    // An earlier call may have set a preset for another root theme; left in place, it could go on
    // matching style rules under a theme that has no presets.
    delete root.dataset['initialThemePreset'];
  }
  root.style.setProperty('--initial-shell-background', background);
  root.style.setProperty('--initial-shell-color-scheme', colorScheme);

  // getComputedStyle takes in the attributes set above, so this is the colour under the new theme.
  // While no titlebar is rendered, the field is left out instead of being sent as undefined.
  const titlebar = document.querySelector('.desktop-titlebar');
  bridge?.setWindowBackground({
    background,
    ...(titlebar ? { titlebarBackground: getComputedStyle(titlebar).backgroundColor } : {}),
    themeSource: appearance.themeMode === 'system' ? 'system' : colorScheme,
  });
  // A window that cannot change its frame keeps the one it has.
  bridge?.setWindowChromeProfile({ titlebar: composition.titlebar }).catch(() => {});
}
