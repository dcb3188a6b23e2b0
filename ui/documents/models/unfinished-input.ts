import { Facet } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** What an editor with fields of its own does to put the latest letters of them into its text. */
export const finishInputFacet = Facet.define<(view: EditorView) => void>();

/** Before the text is read for the last time, or the fields go. */
export function finishInput(view: EditorView): void {
  for (const finish of view.state.facet(finishInputFacet)) finish(view);
}
