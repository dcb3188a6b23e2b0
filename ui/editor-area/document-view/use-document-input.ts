import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { WorkspaceContentChange } from '../../core/workspace-content-change.ts';
import type { DocumentPersistedCommit } from '../../documents/editing/document-session-types.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import {
  EMPTY_DOCUMENT_INPUT,
  getDocumentInputRuntime,
  type DocumentInputState,
} from '../../documents/inputs/document-input-runtime.ts';
import { getDocumentInputNeeds } from '../../viewers/viewer-registry.ts';

export interface DocumentInput extends DocumentInputState {
  readonly applyPersistedCommit: (commit: DocumentPersistedCommit) => void;
}

const subscribeToNothing = () => () => {};
const getNothing = () => EMPTY_DOCUMENT_INPUT;
const applyNothing = () => {};

/** What a document's viewer is given. Fails while drawing when the document is being moved or closed. */
export function useDocumentInput(
  node: DocumentDataNode | null,
  port: DataPort,
  refresh?: WorkspaceContentChange | null,
): DocumentInput {
  // A newer record of the same entry changes nothing.
  const runtime = useMadeFor(
    [node?.path, port],
    () => node && getDocumentInputRuntime(port, node, getDocumentInputNeeds(node)),
  );
  const state = useSyncExternalStore(
    runtime?.subscribe ?? subscribeToNothing,
    runtime?.getSnapshot ?? getNothing,
  );
  useEffect(() => {
    if (refresh) runtime?.invalidate(refresh);
  }, [runtime, refresh]);
  const applyPersistedCommit = runtime?.applyPersistedCommit ?? applyNothing;
  return useMemo(() => ({ ...state, applyPersistedCommit }), [state, applyPersistedCommit]);
}
