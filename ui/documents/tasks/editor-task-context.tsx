import { createContext, useCallback, useContext, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { createDocumentIdentity } from '../editing/document-identity.ts';
import { DocumentDependencyIndex, getDocumentDependencyIndex } from './document-dependencies.ts';
import type { EditorTaskOwner } from './editor-task-scheduler.ts';
import { getEditorRuntimeGeneration, subscribeEditorRuntimeGeneration } from './runtime-admission.ts';
import { bindEditorTaskSignal } from './task-signal-owners.ts';

const EditorTaskOwnerContext = createContext<EditorTaskOwner | null>(null);
let lastGeneration = 0;

/** All work that a view inside starts belongs to the document, and ends with it. */
export function EditorTaskBoundary({
  storageIdentity,
  resource,
  children,
}: {
  readonly storageIdentity: string;
  readonly resource: string;
  readonly children: ReactNode;
}): ReactNode {
  const runtimeGeneration = useSyncExternalStore(
    subscribeEditorRuntimeGeneration,
    getEditorRuntimeGeneration,
  );
  const owner = useMemo(() => {
    const { resourcePath } = createDocumentIdentity({ storageIdentity }, resource);
    return {
      scope: storageIdentity,
      instance: resourcePath,
      generation: nextGeneration(),
      runtimeGeneration,
    };
  }, [storageIdentity, resource, runtimeGeneration]);
  return <EditorTaskOwnerContext value={owner}>{children}</EditorTaskOwnerContext>;
}

function nextGeneration(): number {
  lastGeneration += 1;
  return lastGeneration;
}

/** Null outside a document. */
export function useEditorTaskOwner(): EditorTaskOwner | null {
  return useContext(EditorTaskOwnerContext);
}

/**
 * Makes abort controllers whose work is found when the document closes.
 *
 * @public for viewers that work in the background
 */
export function useEditorTaskController(): () => AbortController {
  const owner = useEditorTaskOwner();
  return useCallback(() => {
    const controller = new AbortController();
    if (owner) bindEditorTaskSignal(controller.signal, owner);
    return controller;
  }, [owner]);
}

/**
 * The view draws again when something that its result was made from has changed.
 *
 * @public for viewers that draw from other files
 */
export function useEditorDependencies(): {
  readonly index: DocumentDependencyIndex;
  readonly revision: number;
} {
  const owner = useEditorTaskOwner();
  const index = useMemo(
    () =>
      owner
        ? getDocumentDependencyIndex(owner.scope, owner.instance)
        : new DocumentDependencyIndex('standalone'),
    [owner],
  );
  return { index, revision: useSyncExternalStore(index.subscribe, index.getSnapshot) };
}
