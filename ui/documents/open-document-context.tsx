import { createContext, useCallback, useContext, useMemo, useSyncExternalStore, type ReactNode } from 'react';
import { DocumentModelOwner } from './models/document-model-owner.ts';
import type { EditableDocumentSource } from './editing/document-session-types.ts';
import type { EditedText, OpenDocument } from './open-document.ts';
import { DocumentDependencyIndex } from './tasks/document-dependencies.ts';
import type { EditorTaskOwner } from './tasks/editor-task-scheduler.ts';
import { getEditorRuntimeGeneration, subscribeEditorRuntimeGeneration } from './tasks/runtime-admission.ts';
import { bindEditorTaskSignal } from './tasks/task-signal-owners.ts';

const OpenDocumentContext = createContext<OpenDocument | null>(null);
const EditorTaskOwnerContext = createContext<EditorTaskOwner | null>(null);
const EditedTextContext = createContext<EditedText | null>(null);
let lastGeneration = 0;

/** Whatever a view inside starts or keeps belongs to the document, and ends with it. */
export function OpenDocumentBoundary({
  document,
  children,
}: {
  readonly document: OpenDocument;
  readonly children: ReactNode;
}): ReactNode {
  const runtimeGeneration = useSyncExternalStore(
    subscribeEditorRuntimeGeneration,
    getEditorRuntimeGeneration,
  );
  const { storageIdentity, path } = document;
  const owner = useMemo(
    () => ({ scope: storageIdentity, instance: path, generation: nextGeneration(), runtimeGeneration }),
    [storageIdentity, path, runtimeGeneration],
  );
  return (
    <OpenDocumentContext value={document}>
      <EditorTaskOwnerContext value={owner}>{children}</EditorTaskOwnerContext>
    </OpenDocumentContext>
  );
}

function nextGeneration(): number {
  lastGeneration += 1;
  return lastGeneration;
}

/** Null outside a document. */
export function useOpenDocument(): OpenDocument | null {
  return useContext(OpenDocumentContext);
}

/** Another one after a move, with which all work has ended. Null outside a document. */
export function useEditorTaskOwner(): EditorTaskOwner | null {
  return useContext(EditorTaskOwnerContext);
}

/** Makes abort controllers whose work is found when the document closes. */
export function useEditorTaskController(): () => AbortController {
  const owner = useEditorTaskOwner();
  return useCallback(() => {
    const controller = new AbortController();
    if (owner) bindEditorTaskSignal(controller.signal, owner);
    return controller;
  }, [owner]);
}

/** The view draws again when something that its result was made from has changed. */
export function useEditorDependencies(): {
  readonly index: DocumentDependencyIndex;
  readonly revision: number;
} {
  const document = useOpenDocument();
  const index = useMemo(() => document?.dependencies ?? new DocumentDependencyIndex(), [document]);
  return { index, revision: useSyncExternalStore(index.subscribe, index.getSnapshot) };
}

/** The editors inside work on this text. */
export const EditedTextProvider = EditedTextContext;

/** For a second kind of editor of the same text: the first one finds its model again, with its history. */
export function SeparateModelsBoundary({ children }: { readonly children: ReactNode }): ReactNode {
  const text = useContext(EditedTextContext);
  const separate = useMemo(() => text && { ...text, models: new DocumentModelOwner() }, [text]);
  return <EditedTextContext value={separate}>{children}</EditedTextContext>;
}

/** Null where a document is only shown: the editor then keeps its models itself. */
export function useDocumentModelOwner(): DocumentModelOwner | null {
  return useContext(EditedTextContext)?.models ?? null;
}

/** Null where a document is only shown. */
export function useEditableDocumentSource(): EditableDocumentSource | null {
  return useContext(EditedTextContext)?.session ?? null;
}
