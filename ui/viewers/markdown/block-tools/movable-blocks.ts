import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import type { SourceRange } from '../contract/elements.ts';

/** A block and those among which it can move: the items of its list, or the blocks of the document. */
export interface MarkdownMovableBlockGroup {
  /** Whole lines, in their order. */
  readonly blocks: readonly SourceRange[];
  readonly sourceIndex: number;
  readonly areItems: boolean;
  /** Of an ordered list: what it begins to count with. */
  readonly firstNumber: number | null;
}

/** Null where nothing can move: between blocks, and in a text or a list with one block alone. */
export function getMarkdownMovableBlockGroup(
  state: EditorState,
  position: number,
): MarkdownMovableBlockGroup | null {
  const block = findBlock(state, position);
  const parent = block?.parent;
  if (!block || !parent) return null;
  const isItem = block.name === 'ListItem';
  const siblings: SyntaxNode[] = [];
  for (let node = parent.firstChild; node; node = node.nextSibling) {
    if (node.to > node.from && (!isItem || node.name === 'ListItem')) siblings.push(node);
  }
  const sourceIndex = siblings.findIndex(({ from }) => from === block.from);
  if (siblings.length < 2 || sourceIndex === -1) return null;
  const mark = parent.name === 'OrderedList' ? siblings[0]!.getChild('ListMark') : null;
  return {
    blocks: siblings.map(({ from, to }) => ({
      from: state.doc.lineAt(from).from,
      to: state.doc.lineAt(to).to,
    })),
    sourceIndex,
    areItems: isItem,
    firstNumber: mark && Number.parseInt(state.doc.sliceString(mark.from, mark.to)),
  };
}

/** The innermost item that has others beside it, else the block of the document. */
function findBlock(state: EditorState, position: number): SyntaxNode | null {
  const line = state.doc.lineAt(position);
  const text = line.from + /^\s*/.exec(line.text)![0].length;
  if (text === line.to) return null;
  // At the end of a line the text before is meant, and on a marker the item that it begins.
  const inside = Math.min(Math.max(position, text + 1), line.to);
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(inside, -1);
  for (; node?.parent; node = node.parent) {
    const isAmongOthers = node.prevSibling !== null || node.nextSibling !== null;
    if (node.name === 'ListItem' && isAmongOthers) return node;
    if (node.parent.name === 'Document') return node;
  }
  return null;
}
