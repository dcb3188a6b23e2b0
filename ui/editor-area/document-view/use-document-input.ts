import { useEffect, useReducer, useSyncExternalStore } from 'react';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentInputState } from '../../documents/inputs/document-input-runtime.ts';
import type { OpenDocument } from '../../documents/open-document.ts';
import { openDocument } from '../../documents/open-documents.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { getDocumentInputNeeds } from '../../viewers/viewer-registry.ts';

const ASK_AGAIN_MS = 250;
const subscribeToNothing = () => () => {};

/** Null while the document is being moved or closed; it is asked for again until it can be read. */
export function useDocumentAt(port: DataPort, path: string | null): OpenDocument | null {
  const [attempt, askAgain] = useReducer((count: number) => count + 1, 0);
  const document = useMadeFor([port, path, attempt], () => (path === null ? null : openDocument(port, path)));
  const isClosed = useSyncExternalStore(
    document?.input.subscribe ?? subscribeToNothing,
    () => document?.input.getSnapshot().isClosed ?? true,
  );
  useEffect(() => {
    if (!isClosed || path === null) return;
    const timer = setInterval(askAgain, ASK_AGAIN_MS); // not at once: the host may be about to take it away
    return () => clearInterval(timer);
  }, [isClosed, path]);
  return isClosed ? null : document;
}

const NOTHING = { content: false, fileUrl: false, folder: false };

/** For a document that somebody is about to open. Only texts: an address would have to be given back. */
export function readDocumentAhead(port: DataPort, node: DocumentDataNode): void {
  const needs = getDocumentInputNeeds(node);
  const input = needs.content && !needs.fileUrl ? openDocument(port, node.path)?.input : null;
  input?.need(needs);
  input?.readAhead();
}

/** What the document's viewer is given. */
export function useDocumentInput(
  { input }: OpenDocument,
  node: DocumentDataNode,
  isRead: boolean,
): DocumentInputState {
  input.need(isRead ? getDocumentInputNeeds(node) : NOTHING);
  return useSyncExternalStore(input.subscribe, input.getSnapshot);
}
