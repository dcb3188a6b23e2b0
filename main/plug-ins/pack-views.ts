/*
 * Keeps a table of sessions, each for one document that a viewer pack shows over the page of a
 * window. That page begins a session with `activate`, then places, reloads or ends it by its id.
 * The pack names no session: its requests are matched to a view by the page that sent them.
 * Whatever ends a session, be it the owner, a crash, a closed project or a removed pack, goes
 * through the session's `end`, which takes it out of the table.
 */
import type { DesktopRuntime, Page } from '#runtime/port.ts';
import { codedError, failureOf, type Failure } from '#shared/coded-error.ts';
import { viewerHostBridge, type ViewerHostUiState } from '#shared/plug-ins/viewer-host-api.ts';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import { fieldsOf } from '#shared/fields.ts';
import { viewerPackBridge, type ViewerPackSessionState } from '#shared/plug-ins/viewer-pack-bridge.ts';
import { parseViewPlace, type ViewPlace } from '#shared/windows/view-place.ts';
import { answerRequests, tellPage } from '../page-bridge.ts';
import type { Projects } from '../projects/projects.ts';
import type { Windows } from '../windows/windows.ts';
import { createPackView, type PackView, type PackViewSetup, type ShownDocument } from './pack-view.ts';

interface PackViewsSetup extends Pick<PackViewSetup, 'readPackageFile'> {
  readonly runtime: PackViewSetup['runtime'] & Pick<DesktopRuntime, 'windowOf' | 'requests' | 'colorMode'>;
  readonly windows: Pick<Windows, 'nativeSurfaces'>;
  readonly projects: Pick<Projects, 'sessions'>;
}

/** The page of a window names each of its sessions itself, and no other page can touch them. */
interface PackViews {
  /** Completes when the page of the pack has loaded. The session can be placed and ended from the beginning. */
  activate(owner: Page, session: SessionRequest, findDocument: () => Promise<ShownDocument>): Promise<void>;
  /** For a document that may have changed. */
  reload(owner: Page, session: SessionRequest): void;
  setBounds(owner: Page, session: SessionRequest): void;
  destroy(owner: Page, session: SessionRequest): void;
  /** The pack is gone, or another version has taken its place. */
  destroyForPlugin(pluginId: string): void;
}

interface SessionRequest {
  /**
   * Both come unchecked: `begin` wants a string and a place that `parseViewPlace` accepts.
   */
  readonly sessionId?: unknown;
  readonly bounds?: unknown;
}

interface Session {
  readonly owner: Page;
  place: ViewPlace;
  /** Null until it is known what will be shown. */
  view: PackView | null;
  /** What the pack says of itself. */
  readonly report: (state: ViewerHostUiState) => void;
  readonly tellPress: () => void;
  /** Says why, unless the page has asked for it. */
  readonly end: (failure?: Failure) => void;
}

const MAX_SESSIONS_OF_WINDOW = 8;
const MAX_MESSAGE_LENGTH = 512;
/** Between two states of a pack: a window that hears thousands of them hardly gets to draw. */
const STATE_PAUSE_MS = 50;
const REPLACED: Failure = { code: 'VIEWER_PACK_REPLACED', message: 'The pack was removed or replaced.' };

/** Shows documents with viewer packs, over the pages of windows that say where, and answers what the packs ask. */
export function startPackViews({ runtime, windows, projects, readPackageFile }: PackViewsSetup): PackViews {
  // Ids are unique over all windows, so `begin` refuses one that another window is using.
  const sessions = new Map<string, Session>();
  const setup: PackViewSetup = { runtime, surfaces: windows.nativeSurfaces, readPackageFile };
  const { onSessionState, onSessionPressed } = viewerPackBridge.viewerPacks;

  function find(owner: Page, { sessionId }: SessionRequest): Session | undefined {
    const session = sessions.get(String(sessionId));
    // A session of another page looks just like a missing one, and callers leave both alone.
    return session?.owner === owner ? session : undefined;
  }

  // `end` deletes from the map while this loop goes over it. A Map allows that, and the remaining
  // sessions are still visited.
  function endAll(isMeant: (view: PackView, session: Session) => boolean, failure?: Failure): void {
    for (const session of sessions.values()) {
      if (session.view && isMeant(session.view, session)) session.end(failure);
    }
  }

  function begin(owner: Page, { sessionId, bounds }: SessionRequest): Session {
    const place = parseViewPlace(bounds);
    if (!place || typeof sessionId !== 'string' || sessions.has(sessionId)) {
      throw new TypeError('Viewer pack session is invalid.');
    }
    const ofWindow = [...sessions.values()].filter((session) => session.owner === owner);
    if (ofWindow.length >= MAX_SESSIONS_OF_WINDOW) {
      throw codedError('VIEWER_PACK_LIMIT', 'Too many viewer packs are open in this window.');
    }
    const tell = (state: ViewerPackSessionState) => tellPage(owner, onSessionState, { sessionId, state });
    let pause: NodeJS.Timeout | undefined;
    let latest: ViewerHostUiState | null = null;
    // The first state is told at once and starts a pause. Those that come within it replace each
    // other in `latest`, and the timer tells the last. Of states at 0, 10 and 30 ms, the window
    // hears the first at once and the third after about 50 ms. Where nothing has come, null ends
    // the chain of timers.
    function report(state: ViewerHostUiState | null): void {
      latest = state;
      if (pause || !state) return;
      tell(state);
      latest = null;
      pause = setTimeout(() => {
        pause = undefined;
        report(latest);
      }, STATE_PAUSE_MS);
    }
    const session: Session = {
      owner,
      place,
      view: null,
      report,
      tellPress: () => tellPage(owner, onSessionPressed, { sessionId }),
      end(failure) {
        // Deleting first makes a second call do nothing, so the window hears one reason at most
        // and the view is ended once.
        if (!sessions.delete(sessionId)) return;
        // A state that still waits is dropped; otherwise it could reach the window after the
        // session has ended.
        clearTimeout(pause);
        if (failure) tell({ status: 'error', ...failure });
        session.view?.end();
      },
    };
    sessions.set(sessionId, session);
    return session;
  }

  // Rejects only for what `begin` refuses. Any later failure ends the session and is told to the
  // window as a state, while the promise completes.
  async function activate(
    owner: Page,
    request: SessionRequest,
    findDocument: () => Promise<ShownDocument>,
  ): Promise<void> {
    const session = begin(owner, request);
    try {
      const shown = await findDocument();
      const window = runtime.windowOf(owner);
      // Compared with the session itself, as the same id may by now belong to a newer one.
      if (find(owner, request) !== session) return; // the page has gone on meanwhile
      if (!window) throw new Error('Owner window unavailable for viewer pack session.');
      session.view = createPackView(setup, window, shown, {
        onPress: session.tellPress,
        onEnded: (failure) => session.end(failure ?? undefined),
      });
      // The session's place, not that of the request: `setBounds` may have changed it while the
      // document was being looked for.
      session.view.place(session.place);
      await session.view.load();
    } catch (error) {
      session.end(failureOf(error));
    }
  }

  /** A pack is known by its page alone. */
  function sessionOf(page: Page): Session & { readonly view: PackView } {
    for (const session of sessions.values()) {
      if (session.view?.page === page) return session as Session & { readonly view: PackView };
    }
    throw new Error('No active Viewer Pack session for sender.');
  }

  // Throws for a page without a session, for a permission that the pack has not declared, and
  // while the document has not been read.
  function versionFor(page: Page, permission: Permission): ReturnType<PackView['getVersion']> {
    const { contribution, getVersion } = sessionOf(page).view;
    if (contribution.permissions.currentDocument.includes(permission)) return getVersion();
    throw new Error(`Viewer Pack did not declare currentDocument.${permission}.`);
  }
  const resourceFor = (page: Page) => versionFor(page, 'readRange').resource;

  answerRequests(runtime.requests, viewerHostBridge, {
    document: { getMeta: ({ page }) => versionFor(page, 'metadata').document },
    resource: {
      open: ({ page }) => resourceFor(page).openForDocument(),
      readRange: ({ page }, range) => resourceFor(page).readRange(range),
      createRangeUrl: ({ page }, { handle }) => resourceFor(page).createRangeUrl(handle),
      close: ({ page }, { handle }) => ({ ok: resourceFor(page).close(handle) }),
    },
    ui: {
      setState({ page }, given) {
        const state = normalizeUiState(given);
        if (state) sessionOf(page).report(state);
      },
      getTheme({ page }) {
        // Called for its error alone: a page that shows no pack gets no answer.
        sessionOf(page);
        return { mode: runtime.colorMode() ? 'dark' : 'light', tokens: {} };
      },
    },
  });
  projects.sessions.join({
    name: 'viewer-pack',
    // Both must match, since the same folder may be open in another window.
    closed: (ownerId, rootPath) =>
      endAll((view, { owner }) => owner.id === ownerId && view.rootPath === rootPath),
  });

  return Object.freeze({
    activate,
    reload(owner, request) {
      const session = find(owner, request);
      // The page loads again only where the revision differs. Without a view there is nothing to
      // do, as the first load is still to come.
      session?.view?.load().catch((error: unknown) => session.end(failureOf(error)));
    },
    setBounds(owner, request) {
      const session = find(owner, request);
      const place = parseViewPlace(request.bounds);
      if (!session || !place) return;
      session.place = place;
      session.view?.place(place);
    },
    destroy: (owner, request) => find(owner, request)?.end(),
    destroyForPlugin: (pluginId) =>
      endAll(({ contribution }) => contribution.pluginId === pluginId, REPLACED),
  } satisfies PackViews);
}

type Permission = ViewerPackContribution['permissions']['currentDocument'][number];

/** Null for what is no state. Packs are strangers: people see one short line of them. */
function normalizeUiState(given: unknown): ViewerHostUiState | null {
  // Other fields fall away, so a pack cannot send a `code` and pass its state off as a failure
  // that the host has found.
  const { status, message, progress } = fieldsOf(given);
  if (status !== 'loading' && status !== 'ready' && status !== 'error') return null;
  // oxlint-disable-next-line no-control-regex -- those are what it looks for
  const text = typeof message === 'string' ? message.replaceAll(/[\u0000-\u001F\u007F]/g, '') : '';
  // Control characters go before the cut, so they do not count towards the 512. A progress of -3
  // becomes 0 and 1.7 becomes 1, while NaN or a string is left out.
  return {
    status,
    ...(text !== '' && { message: text.slice(0, MAX_MESSAGE_LENGTH) }),
    ...(Number.isFinite(progress) && { progress: Math.min(1, Math.max(0, Number(progress))) }),
  };
}
