import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { closestNode, isSourceBlock } from '../syntax/closest-node.ts';
import { writeHtmlAsMarkdown } from './html-to-markdown.ts';

/** What comes from a word processor or a page of the web keeps its links, formats and lists. */
export const markdownRichPaste = EditorView.domEventHandlers({
  paste({ clipboardData }, view) {
    const { state } = view;
    const html = clipboardData?.getData('text/html') ?? '';
    const plain = clipboardData?.getData('text/plain').trim() ?? '';
    const isAddress = /^\S+:\S+$/.test(plain); // that may become the link of a selection
    if (html === '' || isAddress || state.readOnly || isInSource(state)) return false;
    const text = writeHtmlAsMarkdown(html);
    if (!text || getSigns(text) === getSigns(plain)) return false;
    view.dispatch(state.replaceSelection(state.toText(text)), {
      scrollIntoView: true,
      userEvent: 'input.paste',
      sequential: true,
    });
    return true;
  },
});

function isInSource(state: EditorState): boolean {
  const inner = syntaxTree(state).resolveInner(state.selection.main.from, -1);
  const isSource = (node: SyntaxNode) =>
    isSourceBlock(node) || /^(?:InlineCode|FrontMatter)$/.test(node.name);
  return closestNode(inner, isSource) !== null;
}

/** The words alone say as much without it, and their line breaks are as they were. */
function getSigns(text: string): string {
  return text.replace(/[\s\\]/g, '');
}
