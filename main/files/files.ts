/*
 * Builds the services behind a window's files and ties them to the lives of pages, projects and
 * the application. One capability store, one watch service and one mutation tracker are created
 * first, and the same instances then go to the request handlers, the local file protocol and the
 * edit review. After that come the hooks that release what a page or a closed folder held, and
 * those that run on quitting.
 */
import {
  absorbWorkspaceEditReviewPath,
  holdBackWorkspaceEditReviewPath,
} from '#local-api/edit-review/edit-review.ts';
import type { AppWindow, DesktopRuntime } from '#runtime/port.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { Git } from '../git/git.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import type { Platform } from '../platform/platform.ts';
import type { Projects } from '../projects/projects.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import { createLocalFileCapabilityStore } from './addresses/local-file-capabilities.ts';
import { registerLocalFileProtocol } from './addresses/local-file-protocol.ts';
import { startEditReview, type EditReview } from '../edit-review/edit-review.ts';
import { registerResourceTransferIpcHandlers } from './transfer/resource-transfer-ipc.ts';
import { createWorkspaceResourceResolver } from './transfer/workspace-resource-resolver.ts';
import { registerWorkspaceWatchIpcHandlers } from './watch/workspace-watch-ipc.ts';
import { createWorkspaceWatchService, type WorkspaceWatchService } from './watch/workspace-watch-service.ts';
import { registerWorkspaceFileIpcHandlers } from './workspace-file-ipc.ts';
import {
  createWorkspaceMutationTracker,
  type WorkspaceMutationTracker,
} from './workspace-mutation-tracker.ts';

interface FilesSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly applicationUrl: string;
  readonly platform: Platform;
  readonly locale: DesktopLocaleService;
  readonly windows: Windows;
  readonly projects: Projects;
  readonly git: Git;
}

export interface Files {
  readonly mutations: WorkspaceMutationTracker;
  /**
   * Narrowed by type only: the object returned is the whole service, whose stopping and closing
   * are arranged in startFiles.
   */
  readonly watches: Pick<WorkspaceWatchService, 'subscribeActivity'>;
  readonly editReview: EditReview;
}

/** For a large folder from a slow stick. A drive that has fallen silent would never end. */
const LONGEST_COPY_MS = 10 * 60_000;

/** What pages read, change, follow and load of the folders of their window. */
export function startFiles(setup: FilesSetup): Files {
  const { runtime, ipc, applicationUrl, platform, locale, windows, projects, git } = setup;
  const { sessions, authorizeWorkspaceRoot } = projects;
  // The file handlers and the protocol must share this store, since a token issued in one store is
  // unknown to another and its address would be answered with 403.
  const localFiles = createLocalFileCapabilityStore();
  const watches = createWorkspaceWatchService();
  const mutations = createWorkspaceMutationTracker();

  registerWorkspaceFileIpcHandlers(ipc, {
    runtime,
    t: locale.t,
    authorizeWorkspaceRoot,
    localFiles,
    followers: {
      mutations,
      watches,
      editReview: { absorb: absorbWorkspaceEditReviewPath, holdBack: holdBackWorkspaceEditReviewPath },
      gitMetadata: git.metadata,
    },
    convertOfficeDocument: platform.documents.convertOfficeDocumentToDocx,
  });
  registerWorkspaceWatchIpcHandlers(ipc, watches, authorizeWorkspaceRoot);
  registerResourceTransferIpcHandlers(ipc, {
    resolveWorkspaceResource: createWorkspaceResourceResolver({
      getWindowFolders: sessions.folders,
      authorizeWorkspaceRoot,
    }),
    requireRecentWorkspacePath: projects.requireRecentWorkspacePath,
  });
  registerLocalFileProtocol({
    session: runtime.session('default'),
    capabilities: localFiles,
    isOpenWorkspaceRoot: projects.isOpenWorkspaceRoot,
    applicationUrl,
  });
  const editReview = startEditReview({ ipc, windows, projects: sessions, watches, authorizeWorkspaceRoot });

  // Addresses are issued under the id of their page, so the id is enough to take back all of them,
  // whichever folder they belong to.
  const revokeAll = ({ page }: AppWindow) => localFiles.revokeSender(page.id);
  windows.join({ documentGone: revokeAll, pageDestroyed: revokeAll });
  windows.join(watches);
  sessions.join({
    name: 'workspace',
    // Ends only what this page held of this one folder; its other folders keep their watches and
    // addresses.
    closed(pageId, rootPath) {
      watches.stopForWorkspaceRoot(pageId, rootPath);
      localFiles.revokeWorkspaceRoot(pageId, rootPath);
    },
  });
  // Waits until no change of files is running, but for at most 600,000 ms. The catch turns a
  // failed wait into a normal end, so it does not stop the quitting.
  windows.quitting.join({
    // Who has dropped files and closes the window believes that they have arrived.
    closeAll: () =>
      waitAtMost(mutations.whenAllIdle(), LONGEST_COPY_MS, 'A change of files goes on.').catch(() => {}),
  });
  // Passed without its object, so closeAll must not rely on `this`.
  runtime.on('quitting', watches.closeAll);
  return Object.freeze({ mutations, watches, editReview });
}
