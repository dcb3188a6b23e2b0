import { setTimeout as delay } from 'node:timers/promises';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { ignoreHalfWritten } from '#local-api/git/changes/untracked-files.ts';
import { findCommitHook } from '#local-api/git/git-processes.ts';
import {
  resolveGitRepositoryIdentity,
  type GitRepositoryIdentity,
} from '#local-api/git/repository-identity.ts';
import { isAlive } from '#local-api/programs/is-alive.ts';
import type { Page } from '#runtime/port.ts';
import type { WorkspaceChange } from '#shared/files/workspace-watch-bridge.ts';
import { gitBridge, type GitInvalidationReason, type GitRepositoryWatch } from '#shared/git/git-bridge.ts';
import { followFolder, type FollowedFolder } from '../files/watch/follow-folder.ts';
import { createQuietTimer } from '../files/watch/quiet-timer.ts';
import { tellPage } from '../page-bridge.ts';
import type { WindowCompanion } from '../windows/application-windows.ts';

/** Tells pages when a repository is no longer as they have read it, whoever has changed it. */
export interface GitMetadataWatch extends WindowCompanion {
  /** A folder without a repository is watched until it gets one. */
  start(page: Page, rootPath: string): Promise<GitRepositoryWatch>;
  /** Does nothing for the subscription of another page. */
  stop(subscriptionId: unknown, pageId: number): void;
  stopForWorkspaceRoot(pageId: number, rootPath: string): void;
  /** There is one for this folder. It may have come where nobody looks, such as above it, or could not be read before. */
  noteRepository(rootPath: string): void;
  /** A file has been saved here, of which the window's own watch says nothing. */
  invalidateWorkingTree(rootPath: string): void;
  closeAll(): void;
}

interface WatchedRoot {
  /** Completes when the folder's repository is watched. */
  ready: Promise<GitRepositoryIdentity>;
  identity: GitRepositoryIdentity | null;
  followed: readonly FollowedFolder[];
}

interface Subscription {
  readonly page: Page;
  readonly rootPath: string;
}

/** The strongest first: a page may read more for a new commit than for a staged file. */
const REASONS: readonly (readonly [names: RegExp, reason: GitInvalidationReason])[] = [
  [/^(?:HEAD$|(?:refs|reftable)(?:\/|$)|packed-refs$)/, 'ref'],
  [/^(?:(?:MERGE|CHERRY_PICK|REVERT)_HEAD|MERGE_MSG|rebase-(?:merge|apply))$/, 'merge'],
  [/^FETCH_HEAD$/, 'fetch'],
  [/^config(?:\.worktree)?$/, 'config'],
  [/^index$/, 'index'],
  // A commit in a submodule is a change outside it.
  [/^modules(?:\/(?!(?:objects|logs|hooks|info|lfs)(?:\/|$))[^/]+)*$/, 'working-tree'],
];

/** Where a commit begins, even if git writes its index only at the end. Besides that, it is noise. */
const INDEX_LOCK = 'index.lock';
/** The hooks start a moment later, and take longer than this to change a file. */
const HOOKS_START_MS = 40;
/** To look for them costs some ms, and a rebase is never quiet. */
const LONGEST_WAIT_MS = 1000;
const HOOKS_END_MS = 50;

/** Git writes much that changes nothing for people, such as locks and objects. */
const isNoise = (name: string) =>
  name !== INDEX_LOCK && (name.endsWith('.lock') || !REASONS.some(([names]) => names.test(name)));
/** Its head is the last thing that makes a folder a repository. */
const isNoRepository = (name: string) => !/^\.git(?:\/HEAD)?$/.test(name);

export function createGitMetadataWatch(logger: Pick<Console, 'warn'> = console): GitMetadataWatch {
  const roots = new Map<string, WatchedRoot>();
  const rootsWithHooks = new Set<WatchedRoot>();
  const subscriptions = new Map<string, Subscription>();
  let lastSubscription = 0;

  function watchRoot(rootPath: string): WatchedRoot {
    const known = roots.get(rootPath);
    if (known) return known;
    const root: WatchedRoot = { ready: Promise.resolve(null as never), identity: null, followed: [] };
    roots.set(rootPath, root);
    root.ready = follow(rootPath, root);
    return root;
  }

  async function follow(rootPath: string, root: WatchedRoot): Promise<GitRepositoryIdentity> {
    const identity = await resolveGitRepositoryIdentity(rootPath);
    if (roots.get(rootPath) !== root) return identity;
    for (const folder of root.followed) folder.dispose();
    const hooks = createQuietTimer(() => void followHooks(rootPath, root), HOOKS_START_MS, LONGEST_WAIT_MS);
    const followTree = (folder: string, isIgnored: (name: string) => boolean, changed: FolderChanged) =>
      followFolder(folder, { noticed: hooks.touch, changed }, logger, isIgnored);
    root.identity = identity;
    root.followed = identity.repository
      ? [...new Set([identity.gitDir, identity.commonDir])].map((folder) =>
          followTree(folder, isNoise, (change) => void receive(rootPath, root, change)),
        )
      : [followTree(rootPath, isNoRepository, () => void lookForRepository(rootPath, root))];
    await Promise.all(root.followed.map((folder) => folder.ready));
    if (identity.repository) await ignoreHalfWritten(identity).catch(() => {}); // it may be write-protected
    return identity;
  }

  async function receive(rootPath: string, root: WatchedRoot, change: WorkspaceChange): Promise<void> {
    if (change.reason === 'focus') return; // the page reads the status then by itself
    if (change.paths?.every((name) => name === INDEX_LOCK)) return;
    // Without names, the repository itself may have gone, or another one may have come.
    if (!change.paths) await lookForRepository(rootPath, root);
    tell(rootPath, change.reason ?? classify(change.paths));
  }

  async function followHooks(rootPath: string, root: WatchedRoot): Promise<void> {
    const topLevel = root.identity?.topLevel;
    const hook = topLevel ? await findCommitHook(topLevel) : null;
    if (hook === null || rootsWithHooks.has(root)) return;
    rootsWithHooks.add(root);
    tell(rootPath, 'hooks-began');
    while (isAlive(hook) && roots.get(rootPath) === root) await delay(HOOKS_END_MS, null, { ref: false });
    rootsWithHooks.delete(root);
    tell(rootPath, 'hooks-ended');
  }

  async function lookForRepository(rootPath: string, root: WatchedRoot): Promise<void> {
    const before = root.identity;
    const now = await resolveGitRepositoryIdentity(rootPath);
    if (roots.get(rootPath) !== root || now.gitDir === before?.gitDir) return;
    root.ready = follow(rootPath, root);
    await root.ready;
    tell(rootPath, now.repository ? 'repository-initialized' : 'git-metadata');
  }

  function tell(watchedPath: string, reason: GitInvalidationReason): void {
    const topLevel = roots.get(watchedPath)?.identity?.topLevel ?? watchedPath;
    for (const [subscriptionId, { page, rootPath }] of subscriptions) {
      if (rootPath !== watchedPath) continue;
      tellPage(page, gitBridge.onGitRepositoryInvalidated, { subscriptionId, rootPath: topLevel, reason });
    }
  }

  async function start(page: Page, rootPath: string): Promise<GitRepositoryWatch> {
    lastSubscription += 1;
    const subscriptionId = `git-watch-${lastSubscription}-${Date.now().toString(36)}`;
    subscriptions.set(subscriptionId, { page, rootPath });
    const { repository, topLevel } = await watchRoot(rootPath).ready;
    return { subscriptionId, rootPath: topLevel ?? rootPath, repository };
  }

  function stopWhere(isMeant: (subscription: Subscription, id: string) => boolean): void {
    for (const [id, subscription] of subscriptions) {
      if (isMeant(subscription, id)) subscriptions.delete(id);
    }
    const followedPaths = new Set([...subscriptions.values()].map(({ rootPath }) => rootPath));
    for (const [rootPath, { followed }] of roots) {
      if (followedPaths.has(rootPath)) continue;
      roots.delete(rootPath);
      for (const folder of followed) folder.dispose();
    }
  }

  const stopForWindow = (pageId: number) => stopWhere(({ page }) => page.id === pageId);

  return Object.freeze({
    start,
    stop: (subscriptionId: unknown, pageId: number) =>
      stopWhere(({ page }, id) => id === subscriptionId && page.id === pageId),
    stopForWorkspaceRoot: (pageId: number, rootPath: string) =>
      stopWhere((one) => one.page.id === pageId && one.rootPath === rootPath),
    noteRepository(rootPath) {
      const root = roots.get(rootPath);
      if (root?.identity?.repository === false) void lookForRepository(rootPath, root);
    },
    invalidateWorkingTree(savedIn) {
      for (const [rootPath, { identity }] of roots) {
        if (isSameOrInsidePath(identity?.topLevel ?? rootPath, savedIn)) tell(rootPath, 'working-tree');
      }
    },
    closeAll: () => stopWhere(() => true),

    focused({ page }) {
      tellPage(page, gitBridge.onGitRepositoryWindowFocus, { focused: true });
      for (const subscription of subscriptions.values()) {
        if (subscription.page !== page) continue;
        for (const folder of roots.get(subscription.rootPath)?.followed ?? []) folder.lookAgain();
      }
    },
    blurred: ({ page }) => tellPage(page, gitBridge.onGitRepositoryWindowFocus, { focused: false }),
    documentGone: ({ page }) => stopForWindow(page.id),
    pageDestroyed: ({ page }) => stopForWindow(page.id),
  } satisfies GitMetadataWatch);
}

type FolderChanged = (change: WorkspaceChange) => void;

function classify(names: readonly string[] | undefined): GitInvalidationReason {
  const found = REASONS.find(([pattern]) => names?.some((name) => pattern.test(name)));
  return found?.[1] ?? 'git-metadata';
}
