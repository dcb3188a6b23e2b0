/*
 * Keeps a committer for each project folder that a window shows, and gives pages its settings and
 * progress. The windows' lists of folders decide when a committer is made and disposed of. A
 * changed setting is stored first, and then the committers concerned are refreshed to take it up.
 * When a committer reports a change, `publish` puts together a snapshot and sends it to that
 * committer's page.
 */
import path from 'node:path';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import type { AutoCommitPolicy, AutoCommitSnapshot } from '#shared/git/auto-commit.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { gitAutoCommitBridge } from '#shared/git/git-bridge.ts';
import type { Files } from '../../files/files.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { Projects } from '../../projects/projects.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import type { Git } from '../git.ts';
import { createFolderAutoCommit, type FolderAutoCommit } from './folder-auto-commit.ts';
import { createAutoCommitPreferences } from './preference-store.ts';

interface AutoCommitSetup {
  readonly runtime: Pick<DesktopRuntime, 'on'>;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly windows: Windows;
  readonly projects: Projects;
  readonly git: Git;
  readonly files: Files;
}

/** Commits new files of the projects where the user wants that, whenever it is quiet. */
export function startAutoCommit({
  runtime,
  ipc,
  userDataPath,
  windows,
  projects,
  git,
  files,
}: AutoCommitSetup): void {
  const preferences = createAutoCommitPreferences(
    path.join(userDataPath, 'git-auto-commit/preferences.v1.json'),
  );
  const { authorizeWorkspaceRoot } = projects;
  // All committers share these services. `publish` can be named before it appears because function
  // declarations are hoisted.
  const services = { git, files, preferences, saveDocuments: windows.saveDocuments, onChange: publish };
  /** By root path: no folder belongs to two windows. */
  const folders = new Map<string, FolderAutoCommit>();

  // Joins the stored preferences with the progress of a running committer. Without a root path the
  // repository counts as absent and the state as `off`, but the preferences are still read.
  // Progress is taken after both awaits, so it is the state at that moment, not at the time of the
  // call.
  async function readSnapshot(rootPath: string | null): Promise<AutoCommitSnapshot> {
    const identity = rootPath === null ? null : await resolveGitRepositoryIdentity(rootPath);
    return {
      rootPath,
      ...(await preferences.read(identity)),
      repository: identity?.repository ?? false,
      ...(folders.get(rootPath ?? '')?.getProgress() ?? { state: 'off', nextRunAt: null, lastResult: null }),
    };
  }

  async function publish({ page, rootPath }: Pick<FolderAutoCommit, 'page' | 'rootPath'>): Promise<void> {
    tellPage(page, gitAutoCommitBridge.onGitAutoCommitStateChanged, await readSnapshot(rootPath));
  }

  answerRequests(ipc, gitAutoCommitBridge, {
    getGitAutoCommitSettings: async (event, { rootPath }) =>
      readSnapshot(rootPath === undefined ? null : await authorizeWorkspaceRoot(event, rootPath)),
    async setGitAutoCommitExperimentalOptIn(_, { enabled }) {
      // Only a real `true` turns it on; `1` or the text `true` turns it off.
      await preferences.setExperimentalOptIn(enabled === true);
      // This switch applies to all folders, so every committer has to look again before the page
      // gets its answer.
      await Promise.all([...folders.values()].map((folder) => folder.refresh()));
      return readSnapshot(null);
    },
    async setGitAutoCommitWorkspacePolicy(event, { rootPath, enabled, minimumIntervalMs }) {
      const root = await authorizeWorkspaceRoot(event, rootPath);
      // Takes over only fields of the right type. With `enabled: true` and `minimumIntervalMs:
      // '5'` the change is just `enabled: true`, and the stored interval is not part of it.
      const change: Partial<AutoCommitPolicy> = {
        ...(typeof enabled === 'boolean' && { enabled }),
        ...(typeof minimumIntervalMs === 'number' && { minimumIntervalMs }),
      };
      // The policy is stored under the repository's identity, not the folder's path, so a folder
      // without a repository is refused before anything is written.
      const identity = await resolveGitRepositoryIdentity(root);
      if (!identity.repository) throw new Error('Current workspace is not a Git repository.');
      await preferences.setPolicy(identity, change);
      // There may be no committer for this root; the stored policy then waits for the next one.
      await folders.get(root)?.refresh();
      return readSnapshot(root);
    },
  });

  runtime.on('resumed', () => {
    for (const folder of folders.values()) folder.wake();
  });
  windows.join({
    focused({ page }) {
      // A window can show several folders, and the return of its user counts for all of them but
      // not for those of other windows.
      for (const folder of folders.values()) if (folder.page === page) folder.noteReturn();
    },
    foldersChanged({ page }, shown) {
      const roots = shown.map((folder) => folder.path);
      for (const folder of folders.values()) {
        // Folders of other pages must be passed over: they are missing from this window's list and
        // would otherwise be disposed of.
        if (folder.page !== page || roots.includes(folder.rootPath)) continue;
        folder.dispose();
        folders.delete(folder.rootPath);
      }
      for (const root of roots) {
        // A folder that is still shown keeps its committer, and with it the progress so far.
        if (!folders.has(root)) folders.set(root, createFolderAutoCommit(page, root, services));
      }
    },
  });
}
