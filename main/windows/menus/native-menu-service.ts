/*
 * Builds the menu bar and dock menu as plain data and hands both to the platform's menu setter.
 * The theme state is the only thing that changes here: setting it rebuilds everything, while a
 * language change needs a refresh from outside, because texts are looked up during the build.
 * Clicks go to the actions given at creation, each deferred and with its failures logged.
 */
import type { MenuItem, PlatformExtras } from '#runtime/port.ts';
import type { ThemeMenuState } from '#shared/appearance/theme-bridge.ts';
import { FALLBACK_SUB_THEME_ID } from '#shared/appearance/sub-theme-first-paint.ts';
import { LEGACY_CUSTOM_THEME_ID } from '#shared/appearance/theme-records.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';

/** The menu bar and the dock menu, where the system has them: always in the user's language, with the page's themes. */
export interface DesktopNativeMenuService {
  createApplicationMenuTemplate(): readonly MenuItem[];
  createDockMenuTemplate(): readonly MenuItem[];
  /** Builds the menus anew. */
  refresh(): { readonly supported: boolean };
  setThemeState(state: ThemeMenuState): void;
}

interface MenuActions {
  onNewWindow(): unknown;
  onSelectTheme(request: { readonly kind: 'pack'; readonly themeId: string }): unknown;
  onOpenThemesDirectory(): unknown;
  /** Items without an action are left out. */
  onCheckForUpdates?(): unknown;
  onManageExecutions?(): unknown;
}

interface MenuDependencies extends MenuActions {
  readonly appName: string;
  readonly menus: PlatformExtras['menus'];
  readonly t: NativeTranslator;
}

export function createDesktopNativeMenuService(dependencies: MenuDependencies): DesktopNativeMenuService {
  const { menus, t, onCheckForUpdates, onManageExecutions } = dependencies;
  const requiredTargets = ['application', 'markdown', 'csv'] as const;
  // Stands in until setThemeState is first called, so that the menu has one marked theme from the
  // start. The theme covers all three required targets and therefore passes the filter in
  // createThemeMenu.
  let themeState: ThemeMenuState = {
    pack: FALLBACK_SUB_THEME_ID,
    requiredTargets,
    themes: [{ id: FALLBACK_SUB_THEME_ID, name: 'Neutral', targets: requiredTargets }],
  };

  function refresh(): { readonly supported: boolean } {
    // Without menus on this platform nothing is built, and setThemeState merely stores its state.
    if (!menus) return { supported: false };
    menus.set(createApplicationMenuTemplate(), createDockMenuTemplate());
    return { supported: true };
  }

  function createDockMenuTemplate(): readonly MenuItem[] {
    return [item('dock.newWindow', t('native.dock.newWindow'), dependencies.onNewWindow)];
  }

  function createApplicationMenuTemplate(): readonly MenuItem[] {
    // Shares its id, text and action with the dock's item; only the copy in the File menu gets a
    // shortcut.
    const newWindow = item('file.newWindow', t('native.dock.newWindow'), dependencies.onNewWindow);
    return [
      {
        text: dependencies.appName,
        items: [
          { standard: 'about' },
          'separator',
          ...(onCheckForUpdates
            ? [item('app.checkForUpdates', t('native.menu.checkForUpdates'), onCheckForUpdates), SEPARATOR]
            : []),
          { standard: 'services' },
          'separator',
          { standard: 'hide' },
          { standard: 'hideOthers' },
          { standard: 'showAll' },
          'separator',
          { standard: 'quit' },
        ],
      },
      {
        text: t('native.menu.file'),
        items: [
          { ...newWindow, shortcut: 'primary+N' },
          'separator',
          ...(onManageExecutions
            ? [item('file.manageExecutions', t('native.execution.title'), onManageExecutions)]
            : []),
          { standard: 'closeWindow' },
        ],
      },
      { standard: 'editMenu' },
      { standard: 'viewMenu' },
      { id: 'themes', text: t('native.menu.theme'), items: createThemeMenu() },
      { standard: 'windowMenu' },
      { standard: 'helpMenu' },
    ];
  }

  function createThemeMenu(): readonly MenuItem[] {
    // A theme must cover every required target. With application and markdown required, one that
    // has only markdown is left out; with no required targets, all but the legacy id are offered.
    const offered = themeState.themes.filter(
      ({ id, targets }) =>
        id !== LEGACY_CUSTOM_THEME_ID &&
        themeState.requiredTargets.every((target) => targets.includes(target)),
    );
    // The mark follows the stored state and not the click: choosing a theme only calls
    // onSelectTheme, and the mark moves when setThemeState brings the new pack. If the current
    // pack is not among those offered, no item is marked.
    const choices = offered.map(({ id, name }) => ({
      ...item(`theme.pack.${id}`, name, () => dependencies.onSelectTheme({ kind: 'pack', themeId: id })),
      marked: id === themeState.pack,
    }));
    return [
      { text: t('native.menu.theme.pack'), items: choices },
      'separator',
      item('theme.openFolder', t('native.menu.theme.openFolder'), dependencies.onOpenThemesDirectory),
    ];
  }

  return Object.freeze({
    createApplicationMenuTemplate,
    createDockMenuTemplate,
    refresh,
    setThemeState(state: ThemeMenuState) {
      // Replaces the whole state without merging, and must come before refresh, which reads it.
      themeState = state;
      refresh();
    },
  });
}

/**
 * The literal type keeps the value from widening to string in the conditionally spread array,
 * where it would no longer fit MenuItem.
 */
const SEPARATOR = 'separator' as const;

/** An action that opens a dialog or a window must not run inside the menu's own handling of the click. */
function item(id: string, text: string, action: () => unknown) {
  const run = async () => {
    // Waits for a later turn of the event loop, so the click handler has returned before the
    // action starts.
    await new Promise(setImmediate);
    await action();
  };
  return {
    id,
    text,
    // The click gets no promise back, so a rejection has to be caught here. An action that throws
    // directly ends here too, because it is called inside the async function.
    run: () =>
      void run().catch((error: unknown) => console.error(`Unable to run native menu action ${id}:`, error)),
  };
}
