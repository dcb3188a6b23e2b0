/*
 * Connects the menu service to the running app: its clicks reach windows, themes, updates and item
 * hosts, and a change of language rebuilds the menus. Callers get back only the means to set the
 * theme state.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import { themeBridge } from '#shared/appearance/theme-bridge.ts';
import type { ThemeService } from '../../appearance/themes/theme-service.ts';
import type { ItemHosts } from '../../item-hosts/item-hosts.ts';
import type { DesktopLocaleService } from '../../localization/desktop-locale-service.ts';
import { tellPage } from '../../page-bridge.ts';
import type { Updates } from '../../updates/updates.ts';
import type { Windows } from '../windows.ts';
import { createDesktopNativeMenuService, type DesktopNativeMenuService } from './native-menu-service.ts';

interface NativeMenuSetup {
  readonly runtime: DesktopRuntime;
  readonly appName: string;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
  readonly themes: Pick<ThemeService, 'openDirectory'>;
  readonly hosts: Pick<ItemHosts, 'manage'>;
  readonly updates: Pick<Updates, 'checkFromMenu'>;
}

export function startNativeMenu(setup: NativeMenuSetup): Pick<DesktopNativeMenuService, 'setThemeState'> {
  const { runtime, appName, locale, windows, themes, hosts, updates } = setup;
  const menu = createDesktopNativeMenuService({
    appName,
    menus: runtime.extras.menus,
    t: locale.t,
    onNewWindow: () => windows.createWindow(),
    // The choice is sent as a request to the page of the last focused window, and nothing is
    // applied here. Without such a window the click has no effect.
    onSelectTheme(request) {
      const window = windows.getLastFocusedWindow();
      if (window) tellPage(window.page, themeBridge.themes.onSelectionRequested, request);
    },
    onOpenThemesDirectory: themes.openDirectory,
    onCheckForUpdates: updates.checkFromMenu,
    onManageExecutions() {
      const window = windows.getLastFocusedWindow();
      // Handing back the result lets the menu item wait for it and log a rejection.
      return window && hosts.manage(window.page.id);
    },
  });
  // The first build is done by hand, since the listener below acts only on later changes. The
  // method can be passed on its own because it uses no this.
  menu.refresh();
  locale.onDidChange(menu.refresh);
  return menu;
}
