/*
 * Keeps the native menu and the chosen sub-theme in step, in both directions. One effect sends the
 * menu the sub-themes that fit the current root theme and colour mode, the other listens for picks
 * and hands their ids to the callback. Without a bridge both effects do nothing.
 */
import { useEffect } from 'react';
import type { ThemeBridge } from '#shared/appearance/theme-bridge.ts';
import type { AppearanceState } from './appearance-state.ts';
import { getRootThemeDefinition } from './root-theme.ts';
import { listSelectableSubThemes, type SubThemeCatalog } from './sub-theme-catalog.ts';

/** Puts the themes into the native menu, and applies what the user picks there. */
export function useNativeThemeMenuSync(
  themes: ThemeBridge['themes'] | undefined,
  catalog: SubThemeCatalog,
  { rootThemeId, effectiveColorMode, subThemeId }: AppearanceState,
  onSubThemeChange: (subThemeId: string) => void,
): void {
  // It depends on the single fields and not on the state object, so a new object with equal values
  // sends nothing.
  useEffect(() => {
    const requiredTargets = getRootThemeDefinition(rootThemeId).allowedTargets;
    const offered = listSelectableSubThemes(catalog, rootThemeId, effectiveColorMode, requiredTargets);
    themes
      ?.syncNativeMenu({
        pack: subThemeId,
        requiredTargets,
        themes: offered.map(({ id, name, targets }) => ({ id, name, targets })),
      })
      .catch(() => {}); // the menu keeps what it shows
  }, [themes, catalog, rootThemeId, effectiveColorMode, subThemeId]);

  // The effect returns what the subscription returns, so React ends the old subscription before it
  // makes one for a new callback.
  useEffect(
    () =>
      themes?.onSelectionRequested(({ themeId }) => {
        if (themeId !== '') onSubThemeChange(themeId);
      }),
    [themes, onSubThemeChange],
  );
}
