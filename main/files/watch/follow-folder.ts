import { stat, statfs } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parentOfRelativePath } from '#local-api/files/path-policy.ts';
import { isTemporaryName } from '#local-api/files/temporary-path.ts';
import type { FolderTreeChange, FolderTreeWatch } from '#local-api/files/watch-each-folder.ts';
import { watchFolderTree } from '#local-api/files/watch-folder-tree.ts';
import type { WorkspaceChange } from '#shared/files/workspace-watch-bridge.ts';
import { createQuietTimer } from './quiet-timer.ts';

export interface FolderListener {
  /** Each event as it comes, thousands at a time. Without a path, anything in the folder may have changed. */
  noticed(event: WorkspaceChange): void;
  /** What has changed since the last call, told once it is quiet; failures and recoveries at once. */
  changed(change: WorkspaceChange): void;
}

export interface FollowedFolder {
  /** Completes when the folder is watched, or could not be for now. */
  readonly ready: Promise<void>;
  /** For the moments when the user comes back: finds what the system does not tell. */
  lookAgain(): void;
  /** Tells at once what has changed until now. */
  tellNow(): Promise<void>;
  dispose(): void;
}

type RearmReason = NonNullable<WorkspaceChange['reason']>;

/** Quiet time after the last change before the changes are told. */
const DEBOUNCE_MS = 200;
const LONGEST_WAIT_MS = 2000;
const WORKSPACE_WATCH_MAX_PENDING_PATHS = 4096;
/** They stand for more changes than that. */
const MAX_FOLDERS = 256;
const WORKSPACE_WATCH_REARM_MIN_DELAY_MS = 250;
const WORKSPACE_WATCH_REARM_MAX_DELAY_MS = 30_000;

/** Tells what changes in a folder, whoever changes it, and goes on when the folder comes back after it had gone. */
export function followFolder(
  rootPath: string,
  listener: FolderListener,
  logger: Pick<Console, 'warn'>,
  isIgnored = isNoise,
): FollowedFolder {
  let tree: FolderTreeWatch | null = null;
  let isPartial = false;
  let rearmTimer: NodeJS.Timeout | null = null;
  let rearmDelay = WORKSPACE_WATCH_REARM_MIN_DELAY_MS;
  /** Null when anything may have changed. */
  let pendingPaths: Set<string> | null = new Set();
  let lastKind: FolderTreeChange['kind'] = 'change';
  let isLooking = false;
  const debounce = createQuietTimer(deliver, DEBOUNCE_MS, LONGEST_WAIT_MS);
  const ready = arm(null);

  async function arm(reason: RearmReason | null): Promise<void> {
    tree?.close();
    isPartial = false;
    const armed = watchFolderTree(rootPath, isIgnored, {
      changed: ({ kind, path }) => receive(kind, path),
      lost() {
        receive('rename', null);
        rearm('watcher-recovered');
      },
      failed: fail,
      limited() {
        isPartial = true;
        logger.warn('There are too many folders to watch them all. Some changes are found later.', {
          rootPath,
        });
      },
    });
    tree = armed;
    try {
      await armed.ready;
      if (tree !== armed) return;
      rearmDelay = WORKSPACE_WATCH_REARM_MIN_DELAY_MS;
      if (reason !== null) announce({ rootPath, eventType: 'change', path: null, recovered: true, reason });
    } catch (error) {
      if (tree === armed) fail(error as Error);
    }
  }

  function fail({ message }: Error): void {
    announce({ rootPath, eventType: 'error', path: null, error: message });
    rearm('watcher-error');
  }

  function rearm(reason: RearmReason): void {
    if (rearmTimer !== null) return;
    const delayMs = rearmDelay;
    rearmDelay = Math.min(delayMs * 2, WORKSPACE_WATCH_REARM_MAX_DELAY_MS);
    logger.warn('workspace content watcher re-arm scheduled', { rootPath, reason, delayMs });
    rearmTimer = setTimeout(() => {
      rearmTimer = null;
      void arm(reason);
    }, delayMs).unref();
  }

  function announce(event: WorkspaceChange): void {
    listener.noticed(event);
    listener.changed(event);
  }

  function receive(kind: FolderTreeChange['kind'], path: string | null): void {
    lastKind = kind;
    if (path === null) pendingPaths = null;
    else pendingPaths?.add(path);
    if (pendingPaths && pendingPaths.size > WORKSPACE_WATCH_MAX_PENDING_PATHS) {
      pendingPaths = findFolders(pendingPaths);
    }
    listener.noticed({ rootPath, eventType: kind, path });
    debounce.touch();
  }

  function deliver(): void {
    const paths = pendingPaths && { paths: [...pendingPaths] };
    listener.changed({ rootPath, eventType: lastKind, path: null, ...paths });
    pendingPaths = new Set();
  }

  /** What is shown is read again. To go through the whole project each time would keep such a drive busy. */
  async function lookAtDriveOfOthers(): Promise<void> {
    if (isLooking) return; // a drive that is away keeps each question waiting, and a thread with it
    isLooking = true;
    const isOfOthers = await isDriveOfOthers(rootPath).catch(() => false);
    isLooking = false;
    if (!tree || !isOfOthers) return;
    listener.changed({ rootPath, eventType: 'change', path: null, reason: 'focus' });
  }

  return Object.freeze({
    ready,
    lookAgain() {
      void tree?.checkRoot();
      if (isPartial) receive('change', null);
      else void lookAtDriveOfOthers();
    },
    async tellNow() {
      for (let turn = 0; turn < 2; turn += 1) await nextTurn(); // the system's word is read at the end of each
      debounce.runNow();
    },
    dispose() {
      tree?.close();
      tree = null;
      debounce.cancel();
      if (rearmTimer !== null) clearTimeout(rearmTimer);
    },
  });
}

/** How Linux calls drives in clouds and in networks. */
const DRIVES_OF_OTHERS = [0x65735546, 0x6969, 0xff534d42, 0xfe534d42];

/** Linux tells nothing of what others change there. */
async function isDriveOfOthers(folderPath: string): Promise<boolean> {
  const { type } = await statfs(folderPath);
  if (!DRIVES_OF_OTHERS.includes(type)) return false;
  const { dev } = await stat(folderPath);
  return (dev & 0xfff00) === 0; // else it is a disk, as those of Windows, which are shown like drives in clouds
}

/**
 * So much changes where a program installs or builds: its folders say enough, and whoever reads elsewhere is left alone.
 * Null for too many entries on the top level.
 */
function findFolders(paths: Set<string>): Set<string> | null {
  let folders = paths;
  while (folders.size > MAX_FOLDERS) {
    const above = new Set([...folders].map((each) => parentOfRelativePath(each) || each));
    if (above.isSupersetOf(folders)) return null;
    folders = above;
  }
  return folders;
}

/** The repository's own files have a watch of their own, and half-written ones are no news. */
function isNoise(changedPath: string): boolean {
  if (!/(?:^|\/)\./.test(changedPath)) return false; // asked thousands of times at once
  const names = changedPath.split('/');
  return names[0] === '.git' || names.some(isTemporaryName);
}
