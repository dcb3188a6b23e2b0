import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { findDrawnBlock } from './block-edges.ts';

/** A selection lies behind the text; blocks and pictures that are in it as a whole have to show that themselves. */
export const markdownSelectedBlocks = ViewPlugin.define((view) => ({
  update({ docChanged, selectionSet, focusChanged }: ViewUpdate) {
    if (!docChanged && (selectionSet || focusChanged)) markBlocks(view);
  },
  docViewUpdate: markBlocks,
}));

/** Those of the document's own lines. */
const PICTURES = ':scope > .cm-line .cm-md-image-widget';

function markBlocks(view: EditorView): void {
  const { main } = view.state.selection;
  const isActive = !main.empty && view.dom.contains(view.root.activeElement);
  const covers = (from: number, to: number) => main.from <= from && main.to >= to;
  for (const element of view.contentDOM.querySelectorAll('.cm-md-block')) {
    const block = isActive ? findDrawnBlock(view.state, view.posAtDOM(element)) : null;
    element.classList.toggle('is-doc-selected', block !== null && covers(block.from, block.to));
  }
  for (const element of view.contentDOM.querySelectorAll<HTMLElement>(PICTURES)) {
    const from = isActive ? view.posAtDOM(element) : 0;
    const isCovered = isActive && covers(from, from + Number(element.dataset['sourceLength']));
    element.classList.toggle('is-doc-selected', isCovered);
  }
}
