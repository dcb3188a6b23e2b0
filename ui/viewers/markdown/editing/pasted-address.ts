/*
 * Wraps the selected text in a Markdown link when the clipboard holds a single address. The paste
 * handler checks the clipboard text first and then the selection, and if either fails it returns
 * false, leaving the paste to other handlers.
 */
import type { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { getMarkdownElementsInRange } from '../syntax/collect-elements.ts';
import { findCutFormats } from './cut-formats.ts';
import { takesLettersAlone } from './rich-paste.ts';

const ADDRESS = /^(?:https?:\/\/|mailto:|www\.)\S+$/;

/** An address that is pasted over words becomes their link, and one writes on behind it. */
export const markdownPastedAddress = EditorView.domEventHandlers({
  paste({ clipboardData }, view) {
    const { state } = view;
    const pasted = clipboardData?.getData('text/plain').trim() ?? '';
    if (!ADDRESS.test(pasted) || !canBeLink(state)) return false;
    const { from, to } = state.selection.main;
    // Without a scheme, a link target is read as a path relative to the page.
    const address = pasted.startsWith('www.') ? `https://${pasted}` : pasted;
    const target = `](${address})`;
    // Both positions count in the old text; with 3 to 7 selected, the caret lands at 8 plus the
    // target's length, the extra one being the `[`.
    view.dispatch({
      changes: [
        { from, insert: '[' },
        { from: to, insert: target },
      ],
      selection: { anchor: to + 1 + target.length },
      scrollIntoView: true,
      userEvent: 'input.paste',
    });
    return true;
  },
});

const NOT_IN_LINKS: ReadonlySet<string> = new Set(['link', 'wikiLink', 'image', 'video', 'webEmbed']);

function canBeLink(state: EditorState): boolean {
  const { from, to, empty } = state.selection.main;
  if (empty || state.readOnly || to > state.doc.lineAt(from).to || takesLettersAlone(state)) return false;
  if (ADDRESS.test(state.sliceDoc(from, to))) return false; // the new one takes its place
  // The comparisons are strict, so a link that merely touches the selection's edge does not count.
  const isTaken = getMarkdownElementsInRange(state, from, to).some(
    (element) => NOT_IN_LINKS.has(element.kind) && element.from < to && element.to > from,
  );
  return !isTaken && findCutFormats(state, from, to, () => true).length === 0;
}
