import { StateEffect } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** From then on all is source, which can be written as ever. */
export const markdownPreviewFailure = StateEffect.define();

/** For drawings that fail while the editor updates, and can't be left out any more. */
export function failMarkdownPreview(view: EditorView, error: unknown): void {
  console.error('Markdown preview failed:', error);
  queueMicrotask(() => view.dom.isConnected && view.dispatch({ effects: markdownPreviewFailure.of(null) }));
}
