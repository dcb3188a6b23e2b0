/*
 * Keeps one session for each pair of root and app path, and lets pages start, join, stop and leave
 * it. Starting, restarting and opening in the browser all go through run, which queues them by
 * that pair, so a second start finds the session of the first and can join it. Stopping does not
 * queue: it cancels the page's pending starts and then stops the session. The owners of a session,
 * which are page ids, decide who may stop it or read its logs. A stopped session stays in the map
 * until its last owner leaves, so its logs remain readable.
 */
import type { Page } from '#runtime/port.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { nameOfAppFile } from '#shared/previews/app-preview-manifest.ts';
import type { AppPreviewResult } from '#shared/previews/app-preview-result.ts';
import { loadAppPreviewContext, normalizeAppPath, type AppContext } from './app-context.ts';
import { createAppSession, type AppSession, type AppSessionSetup } from './app-session.ts';
import type { AppTrust } from './app-trust.ts';

/** An app by the folder that the page may use, and the path of the file that describes it. */
export interface AppRequest {
  readonly rootPath: string;
  readonly path: unknown;
}

/** Runs apps, each once for all windows that show it. */
export interface AppPreviewRuntime {
  /** Joins the app where it runs already. Fails when it can't be started, or the user refuses. */
  start(page: Page, request: AppRequest): Promise<AppPreviewResult>;
  restart(page: Page, request: AppRequest): Promise<AppPreviewResult>;
  stop(page: Page, request: AppRequest): Promise<AppPreviewResult>;
  getLogs(page: Page, request: AppRequest): string;
  /** Starts the app where it does not run, and opens its address in the system's browser. */
  openExternal(page: Page, request: AppRequest): Promise<void>;
  /** An app ends with the last window that shows it. */
  closeSessionsForWindow(ownerId: number): Promise<void>;
  closeSessionsForWorkspaceRoot(ownerId: number, rootPath: string): Promise<void>;
  closeAll(): Promise<void>;
}

interface AppPreviewRuntimeSetup extends Pick<AppSessionSetup, 'scriptRuntime' | 'readEnvironment'> {
  readonly trust: AppTrust;
  openAddress(address: string): Promise<unknown>;
  onStateChange(change: {
    readonly rootPath: string;
    readonly ownerPageIds: readonly number[];
    readonly result: AppPreviewResult;
  }): void;
}

/** It waits for its turn and for the user, while its window may go. */
interface Start {
  readonly page: Page;
  readonly rootPath: string;
  readonly appPath: string;
  readonly key: string;
  /** Also where the app runs already. */
  readonly anew: boolean;
  /**
   * Aborting does not interrupt a wait; runNow looks at the signal after each of its longer steps.
   */
  readonly ending: AbortController;
}

export function createAppPreviewRuntime(setup: AppPreviewRuntimeSetup): AppPreviewRuntime {
  const sessions = new Map<string, AppSession>();
  // Outlives the sessions, so an app that is started again after its session was removed still
  // gets a higher number.
  const generations = new Map<string, number>();
  // Holds a start from before it queues until it has succeeded or failed.
  const starts = new Set<Start>();
  const queue = createKeyedQueue<string>();

  // Normalizes the path before making the key, so different spellings of one path lead to the same
  // session, and an invalid path throws.
  function find(rootPath: string, path: unknown) {
    const appPath = normalizeAppPath(path);
    const key = `${rootPath}\n${appPath}`;
    return { appPath, key, session: sessions.get(key) };
  }

  async function run(page: Page, { rootPath, path }: AppRequest, anew: boolean): Promise<AppSession> {
    const { appPath, key } = find(rootPath, path);
    const start = { page, rootPath, appPath, key, anew, ending: new AbortController() };
    // Registered before it queues, so that a stop or a closing window can also cancel a start
    // whose turn has not come.
    starts.add(start);
    try {
      return await queue.run(key, () => runNow(start));
    } finally {
      starts.delete(start);
    }
  }

  async function runNow({ page, rootPath, appPath, key, anew, ending }: Start): Promise<AppSession> {
    const load = () => loadAppPreviewContext(rootPath, appPath);
    let context = await load();
    ending.signal.throwIfAborted();
    const running = sessions.get(key);
    // False when there is no session. A changed file or script makes it false as well, so the app
    // is replaced instead of joined.
    const isSame = running?.context.fingerprint === context.fingerprint;
    if (isSame && !anew && running.result().status === 'running') {
      running.owners.add(page.id);
      return running;
    }

    // The user may take any time to answer, and something else may stand in the files by then.
    while (await setup.trust.ensureTrusted(page, context)) context = await load();
    // The window may have closed while the question was open.
    ending.signal.throwIfAborted();
    // Looked up again, because the session seen before the question may have been removed in the
    // meantime.
    const earlier = sessions.get(key);
    // The page becomes an owner before the stop, so changes that the old session reports while it
    // ends name this page too.
    earlier?.owners.add(page.id);
    await earlier?.stop('restart');
    // No wait lies between this check and the entry in the map, so a window that closes is found
    // either as a pending start or as an owner.
    ending.signal.throwIfAborted();

    const session = createSession(key, page.id, context);
    // If this fails, the session is already in the map: its owner can still read the logs, and the
    // next start replaces it.
    await session.start();
    return session;
  }

  function createSession(key: string, owner: number, context: AppContext): AppSession {
    // The first session of an app gets 1, the next one 2.
    const generation = (generations.get(key) ?? 0) + 1;
    const session = createAppSession({
      ...setup,
      context,
      owner,
      generation,
      onChange({ owners, result }) {
        const { rootPath } = context;
        // Copies the owners, so the list a listener holds does not change when a page joins or
        // leaves later.
        setup.onStateChange({ rootPath, ownerPageIds: [...owners], result: result() });
      },
    });
    generations.set(key, generation);
    sessions.set(key, session);
    return session;
  }

  async function stop(page: Page, { rootPath, path }: AppRequest): Promise<AppPreviewResult> {
    const { session, appPath, key } = find(rootPath, path);
    // Cancels only the starts of this page; another window that waits for the same app keeps its
    // place.
    const wasStarting = cancelStarts((start) => start.key === key && start.page.id === page.id);
    // A page that was still starting has nothing else to stop when the running session belongs to
    // others. It gets a stopped result, and the app runs on for them.
    const isOfOthers = wasStarting && !session?.owners.has(page.id);
    if (!session || isOfOthers) return describeStopped(rootPath, appPath);
    // Reached without a pending start of its own, a page that does not own the session gets an
    // error instead of ending it for others.
    assertOwner(session, page);
    await session.stop('stop');
    return session.result();
  }

  function getLogs(page: Page, { rootPath, path }: AppRequest): string {
    const { session } = find(rootPath, path);
    if (!session) return '';
    assertOwner(session, page);
    return session.result().logs ?? '';
  }

  async function openExternal(page: Page, request: AppRequest): Promise<void> {
    // Joins a running app or starts it, so the same question of trust comes before the browser
    // opens.
    const address = (await run(page, request, false)).address();
    if (address === null) throw new Error('App Preview URL is unavailable.');
    await setup.openAddress(address);
  }

  /** Tells whether there were any. */
  function cancelStarts(isLeft: (start: Start) => boolean): boolean {
    const left = [...starts].filter(isLeft);
    // Only signals; each start takes itself out of the set when its run ends.
    for (const { ending } of left) ending.abort(new Error('App preview was cancelled.'));
    return left.length > 0;
  }

  /** Never fails: whoever closes something can't do anything about it. */
  async function leave(
    reason: 'window closed' | 'workspace removed' | 'quit',
    isLeft: (ownerId: number, rootPath: string) => boolean,
  ): Promise<void> {
    // Starts are cancelled before the sessions are gone through, or one of them could create a
    // session just after its window had left.
    cancelStarts(({ page, rootPath }) => isLeft(page.id, rootPath));
    // The filter also does the leaving: it removes the matching owners and keeps for stopping only
    // the sessions that have none left. With owners 1 and 2, closing window 1 leaves the app
    // running for 2.
    const left = [...sessions].filter(([, { owners, context }]) => {
      const leaving = [...owners].filter((id) => isLeft(id, context.rootPath));
      for (const id of leaving) owners.delete(id);
      return owners.size === 0;
    });
    // One stop that fails does not hold up the others. Its session stays in the map without
    // owners, so the next leave tries it again.
    await Promise.allSettled(
      left.map(async ([key, session]) => {
        await session.stop(reason);
        // A new start may have put another session under this key during the stop, and that one
        // must stay.
        if (sessions.get(key) === session) sessions.delete(key);
      }),
    );
  }

  return Object.freeze({
    start: async (page: Page, request: AppRequest) => (await run(page, request, false)).result(),
    restart: async (page: Page, request: AppRequest) => (await run(page, request, true)).result(),
    stop,
    getLogs,
    openExternal,
    closeSessionsForWindow: (ownerId: number) => leave('window closed', (id) => id === ownerId),
    // Both must match: the page keeps its apps of other folders, and other windows keep theirs of
    // this one.
    closeSessionsForWorkspaceRoot: (ownerId: number, rootPath: string) =>
      leave('workspace removed', (id, root) => id === ownerId && root === rootPath),
    closeAll: () => leave('quit', () => true),
  });
}

function assertOwner({ owners }: AppSession, { id }: Page): void {
  if (!owners.has(id)) throw new Error('App preview session belongs to another window.');
}

/**
 * Describes an app that has no session. The file is not read for it, so the id is built from the
 * root and path even where the manifest names another.
 */
function describeStopped(rootPath: string, appPath: string): AppPreviewResult {
  return {
    runtimeId: null,
    appId: `${rootPath}:${appPath}`,
    name: nameOfAppFile(appPath),
    status: 'stopped',
    path: appPath,
    url: null,
    port: null,
    command: null,
    cwd: null,
    message: null,
    logs: '',
    sequence: 0,
    reason: null,
    exitCode: null,
  };
}
