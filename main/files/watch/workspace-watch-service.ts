import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FileMark } from '#local-api/files/file-mark.ts';
import { isSameOrInsidePath, normalizeEntryPath } from '#local-api/files/path-policy.ts';
import { getFilesBeingWritten, serializeWorkspaceWrite } from '#local-api/files/versioned-write.ts';
import type { Off, Page } from '#runtime/port.ts';
import {
  workspaceWatchBridge,
  type EntryMove,
  type WorkspaceChange,
} from '#shared/files/workspace-watch-bridge.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { tellPage } from '../../page-bridge.ts';
import type { WindowCompanion } from '../../windows/application-windows.ts';
import { followFolder, type FollowedFolder } from './follow-folder.ts';
import { createMovedDocuments, type MovedDocuments } from './moved-documents.ts';
import { createOwnSaves, type OwnSaves } from './own-saves.ts';

type ActivityListener = (event: WorkspaceChange) => void;

/**
 * Tells windows and services what changes in the folders that they follow. A folder is watched once, for as long as
 * anybody follows it. All root paths are canonical.
 */
export interface WorkspaceWatchService extends WindowCompanion {
  /** Completes when the folder is watched, or could not be for now. */
  start(
    page: Page,
    rootPath: string,
  ): Promise<{ readonly subscriptionId: string; readonly rootPath: string }>;
  /** Does nothing for the subscription of another page. */
  stop(subscriptionId: unknown, pageId: number): void;
  stopForWindow(pageId: number): void;
  stopForWorkspaceRoot(pageId: number, rootPath: string): void;
  /** The listener is told of everything at once; without a path, anything in the folder may have changed. */
  subscribeActivity(rootPath: string, listener: ActivityListener): Off;
  /** The page that has saved the file is not told of that change. */
  noteInternalWrite(save: {
    readonly rootPath: string;
    readonly path: string;
    readonly senderId: number;
    readonly version: string;
    readonly mark: FileMark;
  }): void;
  /** A page reads the document. Completes when that goes along with its file. */
  noteRead(rootPath: string, documentPath: string): Promise<void>;
  /** A page has renamed or moved an entry. The documents of all others go along. */
  noteMove(pageId: number, rootPath: string, move: EntryMove): void;
  /** Completes when the windows have heard of all that has happened until now: what is missing may have been moved. */
  whenTold(rootPath: string): Promise<void>;
  /** How many folders are watched. */
  getWatcherCount(): number;
  closeAll(): void;
}

interface Subscription {
  readonly page: Page;
  readonly rootPath: string;
}

interface WatchedRoot {
  readonly folder: FollowedFolder;
  readonly ownSaves: OwnSaves;
  readonly movedDocuments: MovedDocuments;
  readonly activityListeners: Set<{ readonly listener: ActivityListener }>;
}

export function createWorkspaceWatchService({
  logger = console,
}: { readonly logger?: Pick<Console, 'warn'> } = {}): WorkspaceWatchService {
  const roots = new Map<string, WatchedRoot>();
  const subscriptions = new Map<string, Subscription>();
  /** Each folder's in order. */
  const news = createKeyedQueue<WatchedRoot>();
  let lastSubscription = 0;

  function watchRoot(rootPath: string): WatchedRoot {
    const known = roots.get(rootPath);
    if (known) return known;
    const root: WatchedRoot = {
      folder: followFolder(
        rootPath,
        {
          noticed(event) {
            root.movedDocuments.noticed(event);
            tellListeners(root, event);
          },
          changed: (change) => void news.run(root, () => sendChange(root, change)),
        },
        logger,
      ),
      ownSaves: createOwnSaves(rootPath),
      movedDocuments: createMovedDocuments(rootPath),
      activityListeners: new Set(),
    };
    roots.set(rootPath, root);
    return root;
  }

  function tellListeners({ activityListeners }: WatchedRoot, event: WorkspaceChange): void {
    for (const { listener } of activityListeners) {
      try {
        listener(event);
      } catch (error) {
        logger.warn('Workspace activity listener failed:', error);
      }
    }
  }

  async function sendChange(root: WatchedRoot, told: WorkspaceChange): Promise<void> {
    await savesEnded(told);
    const savers = await root.ownSaves.findCurrent(told.paths ?? []);
    const moves = await root.movedDocuments.findMoves();
    const change = moves.length > 0 ? { ...told, moves } : told;
    for (const page of pagesFollowing(change.rootPath)) {
      const paths = change.paths?.filter((changed) => savers.get(changed) !== page.id);
      const [onlyPath = null] = paths?.length === 1 ? paths : [];
      if (paths?.length === 0 && moves.length === 0) continue;
      tellPage(page, workspaceWatchBridge.onChanged, paths ? { ...change, path: onlyPath, paths } : change);
    }
  }

  function noteMove(pageId: number, movedIn: string, { from, to }: EntryMove): void {
    for (const [rootPath, { movedDocuments }] of roots) {
      const [source, target] = [from, to].map((entry) => pathInside(rootPath, path.join(movedIn, entry)));
      if (!source || !target) continue; // it is not in this folder, or no longer
      const move = { from: source, to: target };
      movedDocuments.follow(move);
      const change = {
        rootPath,
        eventType: 'rename',
        path: null,
        paths: [source, target],
        moves: [move],
      } as const;
      for (const page of pagesFollowing(rootPath)) {
        if (page.id !== pageId) tellPage(page, workspaceWatchBridge.onChanged, change);
      }
    }
  }

  /** Each page once: its bridge passes an event on to all who listen. */
  function pagesFollowing(rootPath: string): ReadonlySet<Page> {
    const followers = [...subscriptions.values()].filter((one) => one.rootPath === rootPath);
    return new Set(followers.map(({ page }) => page));
  }

  async function start(page: Page, rootPath: string) {
    lastSubscription += 1;
    const subscriptionId = `workspace-watch-${lastSubscription}-${Date.now().toString(36)}`;
    subscriptions.set(subscriptionId, { page, rootPath });
    await watchRoot(rootPath).folder.ready;
    return { subscriptionId, rootPath };
  }

  function stopWhere(isMeant: (subscription: Subscription, id: string) => boolean): void {
    for (const [id, subscription] of subscriptions) {
      if (!isMeant(subscription, id)) continue;
      subscriptions.delete(id);
      endIfUnused(subscription.rootPath);
    }
  }

  function endIfUnused(rootPath: string): void {
    const root = roots.get(rootPath);
    if (!root || root.activityListeners.size > 0 || pagesFollowing(rootPath).size > 0) return;
    roots.delete(rootPath);
    root.folder.dispose();
  }

  function subscribeActivity(folderPath: string, listener: ActivityListener): Off {
    const rootPath = path.resolve(folderPath);
    const subscriber = { listener };
    const { activityListeners } = watchRoot(rootPath);
    activityListeners.add(subscriber);
    return () => {
      if (activityListeners.delete(subscriber)) endIfUnused(rootPath);
    };
  }

  const stopForWindow = (pageId: number) => stopWhere(({ page }) => page.id === pageId);

  return Object.freeze({
    start,
    stop: (subscriptionId: unknown, pageId: number) =>
      stopWhere(({ page }, id) => id === subscriptionId && page.id === pageId),
    stopForWindow,
    stopForWorkspaceRoot: (pageId: number, rootPath: string) =>
      stopWhere((one) => one.page.id === pageId && one.rootPath === rootPath),
    subscribeActivity,
    noteInternalWrite({ rootPath, path: savedPath, mark, ...save }) {
      roots.get(rootPath)?.ownSaves.note(savedPath, save);
      for (const [otherRoot, { movedDocuments }] of roots) {
        const documentPath = pathInside(otherRoot, path.join(rootPath, savedPath));
        if (documentPath) movedDocuments.noteSaved(documentPath, mark);
      }
    },
    async noteRead(rootPath, documentPath) {
      await roots.get(rootPath)?.movedDocuments.noteRead(normalizeEntryPath(documentPath));
    },
    noteMove,
    async whenTold(rootPath) {
      const root = roots.get(rootPath);
      if (!root) return;
      await root.folder.tellNow();
      await news.run(root, () => {});
    },
    getWatcherCount: () => roots.size,
    closeAll() {
      stopWhere(() => true);
      for (const [rootPath, { activityListeners }] of roots) {
        activityListeners.clear();
        endIfUnused(rootPath);
      }
    },

    focused({ page }) {
      for (const { page: follower, rootPath } of subscriptions.values()) {
        if (follower === page) roots.get(rootPath)?.folder.lookAgain();
      }
    },
    documentGone: ({ page }) => stopForWindow(page.id),
    pageDestroyed: ({ page }) => stopForWindow(page.id),
  } satisfies WorkspaceWatchService);
}

/** Only the end of a save tells who has made it, and which file; by then, that may have been moved. */
async function savesEnded({ rootPath, paths }: WorkspaceChange): Promise<void> {
  const changed = new Set<string | null>(paths); // thousands, of which hardly one is being saved
  const saves = getFilesBeingWritten().filter((file) => changed.has(pathInside(rootPath, file)));
  await Promise.all(saves.map((file) => serializeWorkspaceWrite(file, () => {})));
  await nextTurn();
}

/** Null for a place outside the folder, empty for the folder itself. */
function pathInside(rootPath: string, place: string): string | null {
  return isSameOrInsidePath(rootPath, place)
    ? path.relative(rootPath, place).replaceAll(path.sep, '/')
    : null;
}
