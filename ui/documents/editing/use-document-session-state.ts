/*
 * Lets a component follow a session's state and draws it again when that changes.
 */
import { useCallback, useSyncExternalStore } from 'react';
import type { DocumentEditingSessionHandle, DocumentSessionState } from './document-session-types.ts';

/**
 * One shared object, because React compares snapshots by identity: a new one for each call would
 * make it render without end.
 */
const EMPTY_STATE: DocumentSessionState = Object.freeze({
  documentId: '',
  status: 'clean',
  error: null,
  currentRevision: null,
  persistedRevision: null,
  storageVersion: null,
  isFileMissing: false,
  hasReplacedText: false,
});

/** Without a session it is the state of an empty document. */
export function useDocumentSessionState(
  session: DocumentEditingSessionHandle | null | undefined,
): DocumentSessionState {
  const subscribe = useCallback(
    (listener: () => void) => session?.subscribe(listener) ?? (() => {}),
    [session],
  );
  return useSyncExternalStore(subscribe, () => session?.getState() ?? EMPTY_STATE);
}
