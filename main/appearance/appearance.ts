/*
 * Builds the services for themes and project icons and connects them to the page. The services
 * come first, because the handlers registered afterwards take them as arguments. Requests arrive
 * through the IPC channel, while icon pictures are served by a protocol on the default session.
 * The caller gets back the theme service, narrowed to opening its directory.
 */
import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { ThemeMenuState } from '#shared/appearance/theme-bridge.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Platform } from '../platform/platform.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { registerProjectAppearanceIpcHandlers } from './project-icons/project-appearance-ipc.ts';
import { createProjectAppearanceService } from './project-icons/project-appearance-service.ts';
import { createProjectAppearanceStore } from './project-icons/project-appearance-store.ts';
import { registerProjectIconProtocol } from './project-icons/project-icon-protocol.ts';
import { registerThemeIpcHandlers } from './themes/theme-ipc.ts';
import { createThemeService, type ThemeService } from './themes/theme-service.ts';
import { registerWindowBackgroundIpcHandlers } from './window-background-ipc.ts';

interface AppearanceSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly applicationUrl: string;
  readonly userDataPath: string;
  readonly platform: Platform;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
  /** The user can choose among these now. */
  onThemesOffered(themes: ThemeMenuState): void;
}

/** The colours of windows, the user's themes, and the icons of projects. */
export function startAppearance(setup: AppearanceSetup): Pick<ThemeService, 'openDirectory'> {
  const { runtime, ipc, applicationUrl, userDataPath, platform, locale, windows } = setup;
  const themes = createThemeService({
    userDataPath,
    bundledThemesPath: path.join(runtime.facts.folders.application, 'themes'),
    system: runtime.system,
  });
  // The service and the icon protocol must share this one store. Its queue and its prepared layout
  // live in the instance, so a second store on the same folder would not wait for changes made by
  // the first.
  const icons = createProjectAppearanceStore({ userDataPath });
  const projectAppearance = createProjectAppearanceService({
    store: icons,
    runtime,
    t: locale.t,
    getDialogOwnerWindow: windows.getDialogOwnerWindow,
  });

  registerWindowBackgroundIpcHandlers(ipc, runtime, platform.windowChrome);
  // The callback is passed on as a bare function, so an implementation must not rely on `this`.
  registerThemeIpcHandlers(ipc, themes, setup.onThemesOffered);
  registerProjectAppearanceIpcHandlers(ipc, runtime, projectAppearance);
  // The protocol is registered for the default session only; a page in another session does not
  // get icons through this call.
  registerProjectIconProtocol({ session: runtime.session('default'), store: icons, applicationUrl });
  return themes;
}
