import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { findDrawnBlock } from './block-edges.ts';

/** A selection marks letters alone; a block that lies in it as a whole has to show that itself. */
export const markdownSelectedBlocks = ViewPlugin.define((view) => ({
  update({ docChanged, selectionSet, focusChanged }: ViewUpdate) {
    if (!docChanged && (selectionSet || focusChanged)) markBlocks(view);
  },
  docViewUpdate: markBlocks,
}));

function markBlocks(view: EditorView): void {
  const { main } = view.state.selection;
  const isActive = !main.empty && view.dom.contains(view.root.activeElement);
  for (const element of view.contentDOM.querySelectorAll('.cm-md-block')) {
    const block = isActive ? findDrawnBlock(view.state, view.posAtDOM(element)) : null;
    const isCovered = block !== null && main.from <= block.from && main.to >= block.to;
    element.classList.toggle('is-doc-selected', isCovered);
  }
}
