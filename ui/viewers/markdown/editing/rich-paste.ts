import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { closestNode, isInSourceBlock } from '../syntax/closest-node.ts';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';
import { writeHtmlAsMarkdown } from './html-to-markdown.ts';

/** What comes from a word processor or a page of the web keeps its links, formats and lists. */
export const markdownRichPaste = EditorView.domEventHandlers({
  paste({ clipboardData }, view) {
    const { state } = view;
    const html = clipboardData?.getData('text/html') ?? '';
    const plain = clipboardData?.getData('text/plain').trim() ?? '';
    const isAddress = /^\S+:\S+$/.test(plain); // that may become the link of a selection
    if (html === '' || isAddress || state.readOnly || takesLettersAlone(state)) return false;
    const written = writeHtmlAsMarkdown(html);
    if (!written) return false;
    const saysMore = getSigns(written) !== getSigns(plain);
    const isCell = /<table/i.test(html) && !plain.includes('\n'); // spreadsheets put a line break behind it
    if (!saysMore && !isCell) return false;
    view.dispatch(state.replaceSelection(state.toText(saysMore ? written : plain)), {
      scrollIntoView: true,
      userEvent: 'input.paste',
      sequential: true,
    });
    return true;
  },
});

/** Where the caret is, no mark would mean anything. */
export function takesLettersAlone(state: EditorState): boolean {
  const { from } = state.selection.main;
  const code = closestNode(syntaxTree(state).resolveInner(from, -1), ({ name }) => name === 'InlineCode');
  return code !== null || isInSourceBlock(state, from) || from < getFrontMatterEnd(state.doc);
}

/** The words alone say as much without it, and their line breaks are as they were. */
function getSigns(text: string): string {
  return text.replace(/[\s\\]/g, '');
}
