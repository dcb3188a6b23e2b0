import type { EditorView } from '@codemirror/view';
import type { TextViewDocumentModel } from '../../documents/models/text-view-document-model.ts';

/** So long the page may take to load another editor. */
const CHANGE_OF_EDITOR_MS = 2000;

const leftAt = new WeakMap<TextViewDocumentModel, number>();

/** Called before the view of a text goes. */
export function noteFocusOfView(model: TextViewDocumentModel, { dom }: EditorView): void {
  if (dom.contains(document.activeElement)) leftAt.set(model, performance.now());
}

/** A file with another name may get another editor: whoever is typing goes on there. */
export function passFocusOn(model: TextViewDocumentModel, view: EditorView): void {
  const isChange = performance.now() - (leftAt.get(model) ?? Number.NEGATIVE_INFINITY) < CHANGE_OF_EDITOR_MS;
  if (isChange && document.activeElement === document.body) view.focus();
}
