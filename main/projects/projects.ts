/*
 * Builds the project services and ties them to the windows and the IPC channel. One store and one
 * session service are created here and shared, so navigation, project entry, authorization and
 * window closing all work on the same record of open folders. Window events lead back into the
 * session service, which decides whether a window may close and is cleaned up once the page has
 * gone. The order of creation follows the dependencies: store and sessions first, then window
 * folders, navigation and project entry.
 */
import path from 'node:path';
import { getWorkspaceCommitCount } from '#local-api/git/status/commit-count.ts';
import { readWorkspaceMarrovekRemote } from '#local-api/git/sync/marrovek-remote.ts';
import { readConfigError } from '#local-api/git/sync/workspace-config.ts';
import { canonicalizeWorkspacePath } from '#local-api/workspace/canonical-folder.ts';
import { createWorkspaceFromPath } from '#local-api/workspace/workspace-record.ts';
import type { AppWindow, DesktopRuntime } from '#runtime/port.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { NewWindowOptions } from '../windows/application-windows.ts';
import type { Windows } from '../windows/windows.ts';
import { registerProjectEntryIpcHandlers } from './entry/project-entry-ipc.ts';
import { createProjectEntryService } from './entry/project-entry-service.ts';
import { createProjectInitializationService } from './entry/project-initialization.ts';
import { createWindowFolders } from './navigation/window-folders.ts';
import { registerWorkspaceNavigationIpcHandlers } from './navigation/workspace-navigation-ipc.ts';
import { createWorkspaceNavigation, type WorkspaceNavigation } from './navigation/workspace-navigation.ts';
import { createWorkspaceStateStore, type WorkspaceStateStore } from './recent/workspace-state-store.ts';
import {
  createSenderWorkspaceAuthorization,
  type AuthorizeWorkspaceRoot,
} from './sessions/sender-workspace-authorization.ts';
import {
  createProjectSessionService,
  registerProjectSessionIpc,
  type ProjectSessionService,
} from './sessions/project-session-service.ts';

interface ProjectsSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
  readonly onCloned?: (projectPath: string) => void;
}

/** Which folders are open in which window. */
export interface Projects
  extends
    Pick<WorkspaceNavigation, 'openWorkspaceInNewWindow'>,
    Pick<WorkspaceStateStore, 'requireRecentWorkspacePath'> {
  readonly sessions: ProjectSessionService;
  readonly authorizeWorkspaceRoot: AuthorizeWorkspaceRoot;
  /**
   * Asks about all windows, not about one sender. The path must be canonical, as no resolving
   * happens here.
   */
  isOpenWorkspaceRoot(canonicalPath: string): boolean;
  /** For a window that shows what the user worked in last. */
  lastFolders(): Promise<NewWindowOptions>;
}

export function startProjects(setup: ProjectsSetup): Projects {
  const { runtime, ipc, userDataPath, locale, windows, onCloned } = setup;
  // The store and navigation share this one function, so a folder gets the same kind of record
  // whichever of them reads it.
  const workspaceFromPath = createWorkspaceFromPath({
    readConfigError,
    getWorkspaceCommitCount,
    readWorkspaceMarrovekRemote,
  });
  const store = createWorkspaceStateStore({
    filePath: path.join(userDataPath, 'desktop-workspace-state.json'),
    canonicalizeWorkspacePath,
    workspaceFromPath,
  });
  // There must be just one of these: what navigation opens here is what the authorization below
  // reads and what a closing window shuts down.
  const sessions = createProjectSessionService(runtime);
  const folders = createWindowFolders(windows, sessions);
  const navigation = createWorkspaceNavigation({
    windows,
    folders,
    projectSessions: sessions,
    store,
    dialogs: runtime.dialogs,
    findPage: runtime.findPage,
    canonicalizeWorkspacePath,
    workspaceFromPath,
    t: locale.t,
  });
  const entry = createProjectEntryService({
    runtime,
    windows,
    navigation,
    locale,
    onCloned,
    initialization: createProjectInitializationService({
      journalDirectory: path.join(userDataPath, 'project-initialization'),
      templatesRoot: path.join(runtime.facts.folders.application, 'assets/project-templates'),
    }),
  });

  // The handlers are registered after all services have been built, so no request can reach one
  // that is half set up.
  registerProjectSessionIpc(ipc, sessions);
  registerWorkspaceNavigationIpcHandlers(ipc, navigation, store);
  registerProjectEntryIpcHandlers(ipc, entry);

  // Forgets the window only when its sessions did close; otherwise the session service keeps what
  // it knows of it. Two events call this, so it may run twice for one page.
  const release = async ({ page }: AppWindow) => {
    const { closed } = await sessions.closeWindow(page.id);
    if (closed) sessions.releaseWindow(page.id);
  };
  // The answer of `closing` says whether the sessions have closed. The other two events come when
  // nothing can be held back any more, so they start the release and do not wait for it.
  windows.join({
    closing: async ({ page }) => (await sessions.closeWindow(page.id)).closed,
    pageDestroyed: (window) => void release(window),
    closed: (window) => void release(window),
  });
  // Quitting asks the sessions of all windows at once, next to whatever else has joined.
  windows.quitting.join({ closeAll: sessions.closeAllWindows });

  /** A start without them is better than none. */
  async function lastFolders(): Promise<NewWindowOptions> {
    try {
      const { workspaceId, paths } = await store.readLastActiveWorkspaceComposition();
      // The options carry the stored id along with the paths, so the new window can continue the
      // old composition instead of starting another.
      return { initialWorkspaceId: workspaceId, initialWorkspacePaths: paths };
    } catch (error) {
      console.error('Unable to read the last folders:', error);
      return {};
    }
  }

  return Object.freeze({
    sessions,
    authorizeWorkspaceRoot: createSenderWorkspaceAuthorization({
      // Given as a function, so the roots come from the sessions when they are asked for, not from
      // a list made at the start.
      getWorkspaceRootsForSender: ({ id }) => sessions.roots(id),
    }),
    lastFolders,
    // A folder counts as open as soon as some window owns it.
    isOpenWorkspaceRoot: (canonicalPath: string) => folders.getWorkspaceWindow(canonicalPath) !== null,
    openWorkspaceInNewWindow: navigation.openWorkspaceInNewWindow,
    requireRecentWorkspacePath: store.requireRecentWorkspacePath,
  });
}
