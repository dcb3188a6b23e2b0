import {
  useLayoutEffect,
  useRef,
  useSyncExternalStore,
  type KeyboardEvent as ReactKeyboardEvent,
} from 'react';
import { moveHistoryInField } from '../../kit/controls/field-text.ts';
import { useEditableDocumentSource } from '../open-document-context.tsx';
import { StructuredDocumentModel, type StructuredDocumentSnapshot } from './structured-document-model.ts';
import { useDocumentModel } from './use-document-model.ts';

interface StructuredDocumentOptions<Document> {
  /** The id of the format. */
  readonly kind: string;
  readonly documentId: string;
  readonly content: string;
  readonly canEdit: boolean;
  readonly parse: (content: string) => { readonly document: Document; readonly error: string | null };
  readonly serialize: (document: Document) => string;
}

interface StructuredDocument<Document> {
  readonly model: StructuredDocumentModel<Document>;
  readonly state: StructuredDocumentSnapshot<Document>;
  /**
   * Edits the newest document, so that one change builds on the other; one that returns the same document changes nothing.
   * Edits with the same step name are taken back together, until somebody pauses.
   */
  edit(change: (document: Document) => Document, stepName?: string): void;
  /** The only way to change a document whose text can't be read. */
  reset(document: Document): void;
  /** Undo and redo, for an element that can have the focus and lies around all that can have it. */
  onHistoryKeyDown(event: ReactKeyboardEvent<HTMLElement>): void;
}

/** Connects the editor of a structured format with the open document. */
export function useStructuredDocumentModel<Document>({
  kind,
  documentId,
  content,
  canEdit,
  parse,
  serialize,
}: StructuredDocumentOptions<Document>): StructuredDocument<Document> {
  const source = useEditableDocumentSource();
  const model = useDocumentModel(
    kind,
    documentId,
    content,
    () => new StructuredDocumentModel(kind, content, parse, serialize),
  );
  const state = useSyncExternalStore(model.subscribe, model.getSnapshot);

  useLayoutEffect(() => {
    if (!source) return;
    const detach = source.attachSource(model);
    source.reportRevision({ revision: model.getSnapshot().revision, origin: 'model-initialization' });
    return detach;
  }, [source, model]);

  const editor = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    // What undo takes back can have had the focus, and the next key is one for undo, too.
    if (document.activeElement === document.body) editor.current?.focus({ preventScroll: true });
    editor.current = null;
  });

  function reportEdit(): void {
    source?.reportRevision({ revision: model.getSnapshot().revision, origin: 'local-edit' });
  }

  return {
    model,
    state,
    edit(change, stepName) {
      if (canEdit && model.edit(change(model.getSnapshot().document), stepName)) reportEdit();
    },
    reset(document) {
      if (canEdit && model.reset(document)) reportEdit();
    },
    onHistoryKeyDown(event) {
      if (!canEdit || event.nativeEvent.isComposing || event.altKey) return;
      const key = event.key.toLowerCase();
      if (!(event.ctrlKey || event.metaKey) || (key !== 'z' && key !== 'y')) return;
      event.preventDefault();
      event.stopPropagation();
      const { target, currentTarget, shiftKey } = event;
      const move = (): void => {
        if (!(key === 'y' || shiftKey ? model.redo() : model.undo())) return;
        editor.current = currentTarget;
        reportEdit();
      };
      if (target instanceof HTMLTextAreaElement) moveHistoryInField(target, move);
      else move();
    },
  };
}
