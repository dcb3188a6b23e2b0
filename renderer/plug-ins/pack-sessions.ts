import { failureOf } from '#shared/coded-error.ts';
import type { ViewerPackSessionState } from '#shared/plug-ins/viewer-pack-bridge.ts';
import type { ViewArea, ViewPlace } from '#shared/windows/view-place.ts';
import { createStateStore, type StateSource } from '#ui/core/state-store.ts';
import type { ViewerPackPort } from './viewer-packs.ts';

export interface PackDocument {
  readonly pluginId: string;
  /** The folder that holds the document, and its place in there. */
  readonly rootPath: string;
  readonly relativePath: string;
}

/** A pack that shows a document. */
export interface PackSession {
  readonly id: string;
  readonly state: StateSource<ViewerPackSessionState>;
  readonly end: () => void;
}

export const LOADING: ViewerPackSessionState = { status: 'loading' };
/** Nobody presses a document for longer without dragging it. */
const AHEAD_MS = 1_000;

let ahead: { readonly document: string; readonly session: PackSession; readonly timer: number } | null = null;
/** Where the last document was shown; the next one most likely takes its place. */
let lastArea: ViewArea | null = null;

/** For a document that somebody is about to open: its pack has loaded sooner, and ends if nobody does. */
export function beginPackSessionAhead(packs: ViewerPackPort, document: PackDocument): void {
  takeAhead()?.end();
  const area = lastArea ?? { x: 0, y: 0, width: innerWidth, height: innerHeight };
  ahead = {
    document: JSON.stringify(document),
    session: beginPackSession(packs, document, { area, seen: null }),
    timer: window.setTimeout(() => takeAhead()?.end(), AHEAD_MS),
  };
}

export function openPackSession(
  packs: ViewerPackPort,
  document: PackDocument,
  bounds: ViewPlace,
): PackSession {
  lastArea = bounds.area;
  const isBegun = ahead?.document === JSON.stringify(document);
  const session = isBegun ? takeAhead() : null;
  if (session === null) return beginPackSession(packs, document, bounds);
  if (session.state.getState().status === 'error') {
    session.end(); // the document before may have been in its way
    return beginPackSession(packs, document, bounds);
  }
  packs.setBounds({ sessionId: session.id, bounds });
  return session;
}

function takeAhead(): PackSession | null {
  if (ahead === null) return null;
  const { session, timer } = ahead;
  clearTimeout(timer);
  ahead = null;
  return session;
}

function beginPackSession(packs: ViewerPackPort, document: PackDocument, bounds: ViewPlace): PackSession {
  const id = crypto.randomUUID();
  const state = createStateStore(LOADING);
  const off = packs.onSessionState((told) => {
    if (told.sessionId === id) state.replace(told.state);
  });
  packs.activate({ sessionId: id, ...document, bounds }).then(
    () => {
      if (state.getState() === LOADING) state.replace({ status: 'ready' });
    },
    (error: unknown) => {
      if (state.getState().status !== 'error') state.replace({ status: 'error', ...failureOf(error) });
    },
  );
  return {
    id,
    state,
    end() {
      off();
      packs.destroySession({ sessionId: id });
    },
  };
}
