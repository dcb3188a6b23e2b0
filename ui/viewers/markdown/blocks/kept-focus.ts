import { ViewPlugin, type EditorView } from '@codemirror/view';

/** When a block leaves while somebody writes in it, the next key goes into the text. */
export const markdownKeptFocus = ViewPlugin.define((view) => ({
  update: () => keepFocus(view),
  /** The source is shown from now on, or the text has another editor. */
  destroy: () => keepFocus(view, (field) => placeCaret(view, field)),
}));

function keepFocus(view: EditorView, onKept?: (field: Element) => void): void {
  const field = view.root.activeElement;
  if (!field || field === view.contentDOM || !view.contentDOM.contains(field)) return;
  queueMicrotask(() => {
    const isLost = !field.isConnected && document.activeElement === document.body;
    if (!isLost || !view.dom.isConnected) return;
    view.focus();
    onKept?.(field);
  });
}

/** Where it was in the field. The text's own caret stands at the beginning of the block. */
function placeCaret(view: EditorView, field: Element): void {
  if (!(field instanceof HTMLTextAreaElement)) return;
  const { doc, selection } = view.state;
  const before = field.value.slice(0, field.selectionStart).split('\n');
  const [behind = ''] = field.value.slice(field.selectionStart).split('\n', 1);
  const number = doc.lineAt(selection.main.head).number + before.length;
  const line = number <= doc.lines ? doc.line(number) : null;
  if (!line?.text.endsWith(before.at(-1)! + behind)) return;
  view.dispatch({ selection: { anchor: line.to - behind.length } });
}
