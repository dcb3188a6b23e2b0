import path from 'node:path';
import { getWorkspaceCommitCount } from '#local-api/git/commit-count.ts';
import { readWorkspaceMarrovekRemote } from '#local-api/git/marrovek-remote.ts';
import { readConfigError } from '#local-api/git/workspace-config.ts';
import { canonicalizeWorkspacePath } from '#local-api/workspace/canonical-folder.ts';
import { createWorkspaceFromPath } from '#local-api/workspace/workspace-record.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { themeBridge } from '#shared/appearance/theme-bridge.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { listBridgeArguments } from '#shared/service-families.ts';
import { setDevelopmentDockIcon } from './launch/app-image.ts';
import { createApplicationCloseCoordinator } from './windows/application-close.ts';
import { followLaunches } from './launch/application-launches.ts';
import { createApplicationQuitIntent } from './windows/application-quit-intent.ts';
import {
  createApplicationWindows,
  type NewWindowOptions,
  type WindowCompanion,
} from './windows/application-windows.ts';
import { createDocumentSessionCloseCoordinator } from './windows/document-session-close.ts';
import { createExternalNavigationService } from './platform/external-navigation.ts';
import { tellPage } from './page-bridge.ts';
import { registerIpcHandlers } from './register-ipc-handlers.ts';
import type { DesktopLaunchIntent } from './launch/launch-intent.ts';
import { createLocalFileCapabilityStore } from './files/addresses/local-file-capabilities.ts';
import { registerLocalFileProtocol } from './files/addresses/local-file-protocol.ts';
import { createDesktopLocaleService } from './localization/desktop-locale-service.ts';
import { createDesktopNativeMenuService } from './windows/menus/native-menu-service.ts';
import { createWindowKeys } from './windows/menus/window-keys.ts';
import { createNativeSurfaces } from './windows/native-surfaces/native-surfaces.ts';
import { createDesktopPlatformHost } from './platform/platform-host.ts';
import { createProjectAppearanceService } from './appearance/project-icons/project-appearance-service.ts';
import { createProjectAppearanceStore } from './appearance/project-icons/project-appearance-store.ts';
import { registerProjectIconProtocol } from './appearance/project-icons/project-icon-protocol.ts';
import { createProjectEntryService } from './projects/entry/project-entry-service.ts';
import { createProjectInitializationService } from './projects/entry/project-initialization.ts';
import { installEmbeddedContentSessionSecurity } from './windows/session-security.ts';
import { createThemeService } from './appearance/themes/theme-service.ts';
import { createTrustedIpcMain } from './trusted-ipc.ts';
import { installWindowNavigationSecurity } from './windows/window-navigation-security.ts';
import { createSenderWorkspaceAuthorization } from './files/sender-workspace-authorization.ts';
import { createWorkspaceMutationTracker } from './files/workspace-mutation-tracker.ts';
import { createWindowFolders } from './projects/navigation/window-folders.ts';
import { createWorkspaceNavigation } from './projects/navigation/workspace-navigation.ts';
import { createWorkspaceStateStore } from './projects/recent/workspace-state-store.ts';
import { createWorkspaceWatchService } from './files/watch/workspace-watch-service.ts';
import { createProjectSessionHost } from './projects/sessions/project-session-host.ts';

export interface ApplicationSetup {
  readonly runtime: DesktopRuntime;
  readonly buildInfo: DesktopBuildInfo;
  readonly appName: string;
  readonly userDataPath: string;
  readonly iconPath: string | null;
  readonly launchIntent: DesktopLaunchIntent;
  /** What the command line names in vain. */
  readonly missingFolder?: string | null;
  readonly developerTools?: boolean;
  /** The browser takes longest to start; everything else is built meanwhile. */
  readonly engineReady: Promise<void>;
}

/**
 * The composition root: builds every service once, in the order in which they need each other, hands each only
 * what it uses, and opens the first window. Completes when that window is there.
 */
export async function startApplication(setup: ApplicationSetup): Promise<void> {
  const { runtime, buildInfo, appName, launchIntent } = setup;
  const { folders } = runtime.facts;
  const platform = createDesktopPlatformHost(runtime);

  const applicationUrl = runtime.pageAddress('index.html');
  const ipc = createTrustedIpcMain(runtime.requests, applicationUrl);
  const externalNavigation = createExternalNavigationService(runtime.system);
  const nativeSurfaces = createNativeSurfaces();
  const locale = createDesktopLocaleService({
    runtime,
    localesRoot: path.join(folders.application, 'locales'),
    preferenceFilePath: path.join(setup.userDataPath, 'desktop-locale-preference.json'),
  });
  const quitIntent = createApplicationQuitIntent(runtime.quit);
  const watches = createWorkspaceWatchService();
  const localFiles = createLocalFileCapabilityStore();
  const projectSessions = createProjectSessionHost({ getSender: runtime.findPage, closeProjectServices });
  const documentSessions = createDocumentSessionCloseCoordinator({
    dialogs: runtime.dialogs,
    t: locale.t,
    onCloseCancelled: quitIntent.cancel,
    closeResources: async (window) => (await projectSessions.closeWindow(window.page.id)).closed,
  });
  documentSessions.registerIpc(ipc);

  const windowFolders = createWindowFolders(() => windows, projectSessions);
  const projectCompanion: WindowCompanion = {
    pageDestroyed: (window) => {
      projectSessions.closeWindow(window.page.id).catch((error: unknown) => {
        console.error('Project shutdown after renderer destruction failed:', error);
      });
    },
    closed: (window) => {
      projectSessions
        .closeWindow(window.page.id)
        .then(({ closed }) => closed && projectSessions.releaseWindow(window.page.id))
        .catch((error: unknown) => console.error('Project shutdown failed:', error));
    },
  };
  const windows = createApplicationWindows({
    runtime,
    appName,
    applicationUrl,
    bridge: path.join(folders.application, 'out/bridge/bridge.js'),
    bridgeArguments: () => listBridgeArguments(ipc.isAnswered),
    icon: setup.iconPath,
    developerTools: setup.developerTools ?? false,
    chrome: platform.windowChrome,
    companions: [
      { opened: documentSessions.attachWindow },
      { opened: ({ page }) => installWindowNavigationSecurity(page, applicationUrl, externalNavigation) },
      projectCompanion,
      windowFolders,
      watches,
      nativeSurfaces,
      createWindowKeys({
        platform: platform.target.platform,
        menus: runtime.extras.menus,
        onNewWindow: () => windows.createWindow(),
      }),
      {
        documentGone: ({ page }) => localFiles.revokeSender(page.id),
        pageDestroyed: ({ page }) => localFiles.revokeSender(page.id),
      },
    ],
    refreshSystemLanguages: locale.refreshSystemLanguages,
  });

  const workspaceFromPath = createWorkspaceFromPath({
    readConfigError,
    getWorkspaceCommitCount,
    readWorkspaceMarrovekRemote,
  });
  const stateStore = createWorkspaceStateStore({
    filePath: path.join(setup.userDataPath, 'desktop-workspace-state.json'),
    canonicalizeWorkspacePath,
    workspaceFromPath,
  });
  const navigation = createWorkspaceNavigation({
    windows,
    folders: windowFolders,
    projectSessions,
    store: stateStore,
    dialogs: runtime.dialogs,
    findPage: runtime.findPage,
    canonicalizeWorkspacePath,
    workspaceFromPath,
    t: locale.t,
  });
  const projectEntry = createProjectEntryService({
    runtime,
    navigation,
    locale,
    initialization: createProjectInitializationService({
      journalDirectory: path.join(setup.userDataPath, 'project-initialization'),
      templatesRoot: path.join(folders.application, 'assets/project-templates'),
    }),
  });

  const projectIcons = createProjectAppearanceStore({ userDataPath: setup.userDataPath });

  const themes = createThemeService({
    userDataPath: setup.userDataPath,
    bundledThemesPath: path.join(folders.application, 'themes'),
    system: runtime.system,
  });
  const nativeMenu = createDesktopNativeMenuService({
    appName,
    menus: runtime.extras.menus,
    t: locale.t,
    onNewWindow: () => windows.createWindow(),
    onSelectTheme(request) {
      const window = windows.getLastFocusedWindow();
      if (window) tellPage(window.page, themeBridge.themes.onSelectionRequested, request);
    },
    onOpenThemesDirectory: themes.openDirectory,
  });

  followQuit();
  const launches = followLaunches({
    runtime,
    windows,
    navigation,
    t: locale.t,
    refreshSystemLanguages: locale.refreshSystemLanguages,
    lastFolders,
  });

  const session = runtime.session('default');
  installEmbeddedContentSessionSecurity(session, applicationUrl);
  registerLocalFileProtocol({
    session,
    capabilities: localFiles,
    isOpenWorkspaceRoot: windowFolders.isOpenWorkspaceRoot,
    applicationUrl,
  });
  registerProjectIconProtocol({ session, store: projectIcons, applicationUrl });
  await locale.initialize();
  nativeMenu.refresh();
  locale.onDidChange(nativeMenu.refresh);
  registerIpcHandlers({
    ipc,
    runtime,
    buildInfo,
    platform,
    nativeSurfaces,
    nativeMenu,
    locale,
    externalNavigation,
    projectSessions,
    navigation,
    projectEntry,
    projectAppearance: createProjectAppearanceService({
      store: projectIcons,
      runtime,
      t: locale.t,
      getDialogOwnerWindow: navigation.getDialogOwnerWindow,
    }),
    themes,
    stateStore,
    authorizeWorkspaceRoot: createSenderWorkspaceAuthorization({
      getWorkspaceRootsForSender: ({ id }) => projectSessions.roots(id),
    }),
    localFiles,
    mutations: createWorkspaceMutationTracker(),
    watches,
  });
  const firstFolders =
    launchIntent.workspacePath === null
      ? await lastFolders()
      : { initialWorkspacePath: await canonicalizeWorkspacePath(launchIntent.workspacePath) };
  await setup.engineReady;
  setDevelopmentDockIcon({ facts: runtime.facts, extras: runtime.extras, image: setup.iconPath });
  await windows.createWindow(firstFolders);
  launches.begin(setup.missingFolder ?? null);

  async function closeProjectServices(pageId: number, rootPath: string): Promise<void> {
    watches.stopForWorkspaceRoot(pageId, rootPath);
    localFiles.revokeWorkspaceRoot(pageId, rootPath);
  }

  /** What the user worked in last; a start without it is better than none. */
  async function lastFolders(): Promise<NewWindowOptions> {
    try {
      const { workspaceId, paths } = await stateStore.readLastActiveWorkspaceComposition();
      return { initialWorkspaceId: workspaceId, initialWorkspacePaths: paths };
    } catch (error) {
      console.error('Unable to read the last folders:', error);
      return {};
    }
  }

  function followQuit(): void {
    const closing = createApplicationCloseCoordinator({
      isAnyWindowOpen: () => windows.all().length > 0,
      closeResources: projectSessions.closeAllWindows,
      onFailure: async () => {
        quitIntent.cancel();
        await windows.createOrRevealWindow(); // an application without a window could not be reached any more
        await runtime.dialogs.ask({
          kind: 'warning',
          buttons: [locale.t('native.appPreview.run.cancel')],
          default: 0,
          cancel: 0,
          message: locale.t('native.projectClose.message'),
          detail: locale.t('native.projectClose.quitDetail'),
        });
      },
      quit: runtime.quit,
    });
    runtime.on('last-window-closed', quitIntent.resumeAfterLastWindowClosed);
    runtime.on('quit-asked', quitIntent.markRequested);
    runtime.on('quit-asked', closing.beforeQuit);
    runtime.on('quitting', locale.dispose);
    runtime.on('quitting', watches.closeAll);
    runtime.on('quitting', nativeSurfaces.dispose);
  }
}
