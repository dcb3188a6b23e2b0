import path from 'node:path';
import type { DesktopRuntime } from '#runtime/port.ts';
import { listCloudArguments } from '#shared/cloud/cloud-address.ts';
import { listBridgeArguments } from '#shared/service-families.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Platform } from '../platform/platform.ts';
import type { createTrustedIpcMain } from '../trusted-ipc.ts';
import { createApplicationWindows, type ApplicationWindows } from './application-windows.ts';
import {
  createDocumentSessionCloseCoordinator,
  type DocumentSessionCloseCoordinator,
} from './document-session-close.ts';
import { answerMarkdownFormatKeys } from './menus/markdown-format-keys.ts';
import { createWindowKeys } from './menus/window-keys.ts';
import { registerNativeSurfaceIpcHandlers } from './native-surfaces/native-surface-ipc.ts';
import { createNativeSurfaces, type NativeSurfaces } from './native-surfaces/native-surfaces.ts';
import { createQuitting, type Quitting } from './quitting.ts';
import { installEmbeddedContentSessionSecurity } from './session-security.ts';
import { registerWindowLayoutIpcHandlers } from './window-layout-ipc.ts';
import { installWindowNavigationSecurity } from './window-navigation-security.ts';

interface WindowsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: ReturnType<typeof createTrustedIpcMain>;
  readonly applicationUrl: string;
  readonly appName: string;
  readonly iconPath: string | null;
  readonly developerTools: boolean;
  readonly platform: Platform;
  readonly locale: DesktopLocaleService;
}

export interface Windows extends ApplicationWindows {
  readonly quitting: Quitting;
  readonly nativeSurfaces: NativeSurfaces;
  /** Has a page save its open documents; never fails. */
  readonly saveDocuments: DocumentSessionCloseCoordinator['requestFlush'];
  readonly isAnyClosing: DocumentSessionCloseCoordinator['isAnyClosing'];
}

/** The application's windows: how they open, what their pages may do, and how they close. */
export function startWindows(setup: WindowsSetup): Windows {
  const { runtime, ipc, applicationUrl, platform, locale } = setup;
  const { windowChrome, externalNavigation } = platform;
  const windows = createApplicationWindows({
    runtime,
    appName: setup.appName,
    applicationUrl,
    bridge: path.join(runtime.facts.folders.application, 'out/bridge/bridge.js'),
    bridgeArguments: () => [...listBridgeArguments(ipc.isAnswered), ...listCloudArguments()],
    icon: setup.iconPath,
    developerTools: setup.developerTools,
    chrome: windowChrome,
    refreshSystemLanguages: locale.refreshSystemLanguages,
  });
  const quitting = createQuitting({ runtime, t: locale.t, showWindow: windows.createOrRevealWindow });
  const documentSessions = createDocumentSessionCloseCoordinator({
    dialogs: runtime.dialogs,
    t: locale.t,
    onCloseCancelled: quitting.cancel,
    closeResources: windows.endTasks,
  });
  const nativeSurfaces = createNativeSurfaces();

  windows.join({
    opened(window) {
      documentSessions.attachWindow(window);
      installWindowNavigationSecurity(window.page, applicationUrl, externalNavigation);
    },
  });
  windows.join(nativeSurfaces);
  windows.join(
    createWindowKeys({
      platform: platform.target.platform,
      menus: runtime.extras.menus,
      onNewWindow: () => windows.createWindow(),
    }),
  );
  installEmbeddedContentSessionSecurity(runtime.session('default'), applicationUrl);
  documentSessions.registerIpc(ipc);
  registerWindowLayoutIpcHandlers(ipc, runtime, windowChrome);
  answerMarkdownFormatKeys(ipc, windows, platform.target.platform);
  registerNativeSurfaceIpcHandlers(ipc, nativeSurfaces, runtime);
  runtime.on('quitting', nativeSurfaces.dispose);
  return Object.freeze({
    ...windows,
    quitting,
    nativeSurfaces,
    saveDocuments: documentSessions.requestFlush,
    isAnyClosing: documentSessions.isAnyClosing,
  });
}
