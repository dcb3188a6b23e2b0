/*
 * Connects each family of page requests with the services that answer it. It keeps no state and
 * decides nothing itself: it takes finished services, passes each registrar the parts it needs,
 * and gives the same instance to families that must agree. Workspace files, watches and resource
 * transfer thus share one check of folder roots, and file requests report to the same watch
 * service that answers watch requests.
 */
import { absorbWorkspaceEditReviewPath } from '#local-api/edit-review/edit-review.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import type { ExternalNavigationService } from './platform/external-navigation.ts';
import type { DesktopLocaleService } from './localization/desktop-locale-service.ts';
import type { LocalFileCapabilityStore } from './files/addresses/local-file-capabilities.ts';
import type { DesktopNativeMenuService } from './windows/menus/native-menu-service.ts';
import type { NativeSurfaces } from './windows/native-surfaces/native-surfaces.ts';
import type { DesktopPlatformHost } from './platform/platform-host.ts';
import type { ProjectAppearanceService } from './appearance/project-icons/project-appearance-service.ts';
import type { ProjectEntryService } from './projects/entry/project-entry-service.ts';
import { createWorkspaceResourceResolver } from './files/transfer/workspace-resource-resolver.ts';
import type { ThemeService } from './appearance/themes/theme-service.ts';
import type { TrustedIpcMain } from './trusted-ipc.ts';
import type { AuthorizeWorkspaceRoot } from './files/sender-workspace-authorization.ts';
import type { WorkspaceMutationTracker } from './files/workspace-mutation-tracker.ts';
import type { WorkspaceNavigation } from './projects/navigation/workspace-navigation.ts';
import type { WorkspaceStateStore } from './projects/recent/workspace-state-store.ts';
import type { WorkspaceWatchService } from './files/watch/workspace-watch-service.ts';
import {
  registerProjectSessionIpc,
  type ProjectSessionService,
} from './projects/sessions/project-session-service.ts';
import { registerAppearanceIpcHandlers } from './appearance/appearance-ipc.ts';
import { registerLocalizationIpcHandlers } from './localization/localization-ipc.ts';
import { registerNativeSurfaceIpcHandlers } from './windows/native-surfaces/native-surface-ipc.ts';
import { registerPlatformIpcHandlers } from './platform/platform-ipc.ts';
import { registerProjectAppearanceIpcHandlers } from './appearance/project-icons/project-appearance-ipc.ts';
import { registerProjectEntryIpcHandlers } from './projects/entry/project-entry-ipc.ts';
import { registerResourceTransferIpcHandlers } from './files/transfer/resource-transfer-ipc.ts';
import { registerThemeIpcHandlers } from './appearance/themes/theme-ipc.ts';
import { registerWindowLayoutIpcHandlers } from './windows/window-layout-ipc.ts';
import { registerWorkspaceFileIpcHandlers } from './files/workspace-file-ipc.ts';
import { registerWorkspaceNavigationIpcHandlers } from './projects/navigation/workspace-navigation-ipc.ts';
import { registerWorkspaceWatchIpcHandlers } from './files/watch/workspace-watch-ipc.ts';

/**
 * The caller has to build all of these first; none is optional, and nothing is created here except
 * the resolver for resource transfer.
 */
interface RequestServices {
  ipc: TrustedIpcMain;
  runtime: DesktopRuntime;
  buildInfo: DesktopBuildInfo;
  platform: DesktopPlatformHost;
  nativeSurfaces: NativeSurfaces;
  nativeMenu: DesktopNativeMenuService;
  /**
   * Serves two families: localization gets the whole service, file requests only its translate
   * function.
   */
  locale: DesktopLocaleService;
  externalNavigation: ExternalNavigationService;
  /**
   * Answers its own requests and also tells the resource resolver which folders a window has.
   */
  projectSessions: ProjectSessionService;
  navigation: WorkspaceNavigation;
  projectEntry: ProjectEntryService;
  /**
   * Workspace navigation gets the whole store, resource transfer only the one method that it
   * calls.
   */
  stateStore: WorkspaceStateStore;
  /**
   * One function for all families that accept a root from a page, so that a folder refused to one
   * is refused to the others. They should go on with the path it returns, not with the page's
   * text.
   */
  authorizeWorkspaceRoot: AuthorizeWorkspaceRoot;
  localFiles: LocalFileCapabilityStore;
  /**
   * Has no requests of its own; it only follows what the file requests do.
   */
  mutations: WorkspaceMutationTracker;
  watches: WorkspaceWatchService;
  projectAppearance: ProjectAppearanceService;
  themes: ThemeService;
}

/** Every request that a page can send, family by family; registered once, before the first window exists. */
export function registerIpcHandlers(services: RequestServices): void {
  const { ipc, runtime, platform, authorizeWorkspaceRoot, watches } = services;
  // Appearance and window layout get the same object, so both act on one window chrome.
  const { windowChrome } = platform;
  registerProjectSessionIpc(ipc, services.projectSessions);
  registerAppearanceIpcHandlers(ipc, runtime, windowChrome);
  registerNativeSurfaceIpcHandlers(ipc, services.nativeSurfaces, runtime);
  registerProjectAppearanceIpcHandlers(ipc, runtime, services.projectAppearance);
  // Only the function is handed over, detached from the menu service, so it must work without its
  // object as 'this'. The same holds for the other single methods passed below, such as the
  // translate function and the folders of the project sessions.
  registerThemeIpcHandlers(ipc, services.themes, services.nativeMenu.setThemeState);
  registerWindowLayoutIpcHandlers(ipc, runtime, windowChrome);
  registerPlatformIpcHandlers(ipc, services.buildInfo, platform, services.externalNavigation);
  registerLocalizationIpcHandlers(ipc, runtime, services.locale);
  registerWorkspaceNavigationIpcHandlers(ipc, services.navigation, services.stateStore);
  registerProjectEntryIpcHandlers(ipc, services.projectEntry);
  // The followers are gathered in one object, so another part that has to learn of file changes is
  // added there. The edit review takes part through a single imported function, wrapped to fit
  // that shape.
  registerWorkspaceFileIpcHandlers(ipc, {
    runtime,
    t: services.locale.t,
    authorizeWorkspaceRoot,
    localFiles: services.localFiles,
    followers: {
      mutations: services.mutations,
      watches,
      editReview: { absorb: absorbWorkspaceEditReviewPath },
    },
    convertOfficeDocument: platform.documents.convertOfficeDocumentToDocx,
  });
  // The watch service that also follows the file requests above; a second instance here would not
  // know of the changes reported to the first.
  registerWorkspaceWatchIpcHandlers(ipc, watches, authorizeWorkspaceRoot);
  // The resolver combines two sources: the folders of the window as the sessions know them, and
  // the root check, which resolves a path on disk before it grants it.
  registerResourceTransferIpcHandlers(ipc, {
    resolveWorkspaceResource: createWorkspaceResourceResolver({
      getWindowFolders: services.projectSessions.folders,
      authorizeWorkspaceRoot,
    }),
    requireRecentWorkspacePath: services.stateStore.requireRecentWorkspacePath,
  });
}
