/*
 * Puts together what source control needs and ties it to the life of windows, sessions and the
 * application. Requests from pages arrive through the registered handlers and reach the same
 * changes, watch and news that the returned object offers to the rest of the program. A closed
 * session ends its watch, and quitting closes the watch before it waits for running changes.
 */
import path from 'node:path';
import { setUserEnvironment } from '#local-api/git/git-environment.ts';
import type { Platform } from '../platform/platform.ts';
import type { Projects } from '../projects/projects.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { Windows } from '../windows/windows.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import type { DesktopLocaleService } from '../localization/desktop-locale-service.ts';
import { createGitDiffResourceBroker } from './git-diff-resource-broker.ts';
import { createGitErrorDialog } from './git-error-dialog.ts';
import { createGitMetadataWatch, type GitMetadataWatch } from './git-metadata-watch.ts';
import { createGitOperationCoordinator } from './git-operation-coordinator.ts';
import { createRemoteNews } from './remote-news.ts';
import { createRepositoryChanges, type RepositoryChanges } from './repository-changes.ts';
import { registerWorkspaceGitIpcHandlers } from './workspace-git-ipc.ts';

interface GitSetup {
  readonly runtime: Pick<DesktopRuntime, 'dialogs' | 'windowOf'>;
  readonly locale: Pick<DesktopLocaleService, 't'>;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly platform: Pick<Platform, 'executableDiscovery'>;
  readonly windows: Windows;
  readonly projects: Projects;
}

export interface Git {
  readonly changes: Pick<RepositoryChanges, 'run' | 'tryRun'>;
  readonly metadata: Pick<GitMetadataWatch, 'invalidateWorkingTree'>;
  /** The user has talked with a remote of the repository, which may be asked for news from now on. */
  noteRemoteUse(rootPath: string): void;
}

/** Source control of the folders that are open. */
export function startGit({ runtime, ipc, userDataPath, locale, platform, windows, projects }: GitSetup): Git {
  const { sessions, authorizeWorkspaceRoot } = projects;
  const { recallEnvironment } = platform.executableDiscovery;
  setUserEnvironment(async () => (await recallEnvironment()).environment);
  // Changes and news must share this one: a change that takes the key of a repository aborts an
  // unasked fetch there, which works only while both look at the same map of keys. With one each,
  // a change and such a fetch could run at once.
  const coordinator = createGitOperationCoordinator();
  const changes = createRepositoryChanges(coordinator);
  const watch = createGitMetadataWatch();
  const news = createRemoteNews(path.join(userDataPath, 'git-used-remotes.json'), coordinator);

  windows.join(
    registerWorkspaceGitIpcHandlers(ipc, {
      authorizeWorkspaceRoot,
      changes,
      resources: createGitDiffResourceBroker(),
      watch,
      news,
      showError: createGitErrorDialog(runtime, locale.t),
    }),
  );
  windows.join(watch);
  sessions.join({ name: 'git', closed: watch.stopForWorkspaceRoot });
  // changes.quit() resolves even when an operation outlasts its time limit, so a Git command
  // without end delays quitting but does not prevent it.
  windows.quitting.join({
    async closeAll() {
      watch.closeAll();
      await changes.quit();
    },
  });
  return Object.freeze({
    changes,
    metadata: watch,
    noteRemoteUse: (rootPath: string) => void news.noteUse(rootPath),
  });
}
