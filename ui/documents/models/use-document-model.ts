import { useLayoutEffect } from 'react';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useDocumentModelOwner, useEditableDocumentSource } from '../open-document-context.tsx';
import type { RetainedDocumentModel } from './document-model-owner.ts';

/**
 * What an editor works on: the model that the open document keeps for this kind of editor, or else one of its own. Newer
 * text of an open document comes through its session, and that of any other from the host, as `content`.
 */
export function useDocumentModel<Model extends RetainedDocumentModel>(
  kind: string,
  documentId: string,
  content: string,
  create: () => Model,
): Model {
  const owner = useDocumentModelOwner();
  const source = useEditableDocumentSource();
  const model = useMadeFor([owner, kind, documentId], () =>
    owner ? owner.getOrCreate(kind, create) : create(),
  );
  useLayoutEffect(() => owner?.activate(model), [owner, model]);
  useLayoutEffect(() => {
    if (!source && model.readSnapshot().content !== content) model.replaceContent(content);
  }, [source, model, content]);
  return model;
}
