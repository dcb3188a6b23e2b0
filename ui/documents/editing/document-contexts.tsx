/*
 * Hands the owner of a document's models and its editable source down the React tree, through two
 * contexts that do not depend on each other. Both start as null, so a hook called outside its
 * provider returns null and does not throw; callers have to handle that case.
 */
import { createContext, useContext, type ReactNode } from 'react';
import type { DocumentModelOwner } from './document-model-owner.ts';
import type { EditableDocumentSource } from './document-session-types.ts';

const ModelOwnerContext = createContext<DocumentModelOwner | null>(null);
const EditableSourceContext = createContext<EditableDocumentSource | null>(null);

export function DocumentModelProvider({
  owner,
  children,
}: {
  readonly owner: DocumentModelOwner;
  readonly children: ReactNode;
}): ReactNode {
  return <ModelOwnerContext value={owner}>{children}</ModelOwnerContext>;
}

/** Null outside an open document: the editor then keeps its models itself. */
export function useDocumentModelOwner(): DocumentModelOwner | null {
  return useContext(ModelOwnerContext);
}

export function EditableDocumentSourceProvider({
  source,
  children,
}: {
  readonly source: EditableDocumentSource;
  readonly children: ReactNode;
}): ReactNode {
  return <EditableSourceContext value={source}>{children}</EditableSourceContext>;
}

/** Null where a document is only shown. */
export function useEditableDocumentSource(): EditableDocumentSource | null {
  return useContext(EditableSourceContext);
}
