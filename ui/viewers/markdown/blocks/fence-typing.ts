import { syntaxTree } from '@codemirror/language';
import {
  EditorState,
  Prec,
  type Extension,
  type Line,
  type Text,
  type TransactionSpec,
} from '@codemirror/state';
import { keymap, type Command } from '@codemirror/view';
import { closestNode, isInSourceBlock } from '../syntax/closest-node.ts';

/** What encloses a kind of block, each on a line of its own. */
export interface Fence {
  readonly node: string;
  readonly mark: string;
  /** Matches nothing but the mark. */
  readonly pattern: string;
  /** More may stand behind the opening one. */
  readonly hasInfo: boolean;
}

/**
 * Writes blocks as they are: between fences, letter by letter. An opening fence would swallow all text below it until
 * somebody types the closing one. So that one comes with it, changes with it, and gives way to one that is typed.
 */
export function typedFences(fence: Fence): Extension {
  const line = new RegExp(`^(?:[\\s>]|[-*+]\\s|\\d+[.)]\\s)*(?:${fence.pattern})$`);
  return [
    EditorState.transactionFilter.of((transaction) => {
      const isTyped = transaction.isUserEvent('input.type') || transaction.isUserEvent('delete.backward');
      const { main } = transaction.newSelection;
      if (!transaction.docChanged || !isTyped || !main.empty) return transaction;
      const completion = completeFence(fence, line, transaction.startState, transaction.newDoc, main.head);
      return completion ? [transaction, { ...completion, sequential: true }] : transaction;
    }),
    Prec.high(
      keymap.of([
        { key: 'Enter', run: startLine(fence) },
        { key: 'ArrowDown', run: leaveBelow(fence) },
      ]),
    ),
  ];
}

function completeFence(
  fence: Fence,
  pattern: RegExp,
  before: EditorState,
  doc: Text,
  caret: number,
): TransactionSpec | null {
  const line = doc.lineAt(caret);
  const oldLine = before.doc.lineAt(before.selection.main.head);
  const isFence = pattern.test(line.text);
  const wasFence = pattern.test(oldLine.text);
  if (caret !== line.to || oldLine.from !== line.from || (!isFence && !wasFence)) return null;
  const next = line.number < doc.lines ? doc.line(line.number + 1) : null;
  const block = readBlockAround(fence, before, oldLine);
  if (!block) {
    // A block right below would lose its opening fence to this one; other text may be meant to come into it.
    const isBeforeText = next !== null && next.text.trim() !== '' && !opensBlock(fence, before, next.number);
    // Where another kind of block holds the line, a fence means nothing.
    if (!isFence || isBeforeText || isInSourceBlock(before, oldLine.to)) return null;
    return { changes: { from: line.to, insert: `\n${closeFence(line.text)}` } };
  }
  if (isFence && block.closingLine === null) return alignFence(line, before.doc.line(block.openingLine));
  if (!next || block.closingLine !== next.number) return null;
  if (block.openingLine < line.number) {
    // It stands where it belongs, however far in the last line of code was.
    const changes = { from: line.from, to: next.from };
    return isFence ? { changes, selection: { anchor: line.from + next.length } } : null;
  }
  if (isFence) return { changes: { from: next.from, to: next.to, insert: closeFence(line.text) } };
  const isGone = !fence.hasInfo || oldLine.text.startsWith(line.text);
  return isGone ? { changes: { from: line.to, to: next.to } } : null;
}

/** Behind indented code: text below the block would go on as far in. */
function alignFence(line: Line, opening: Line): TransactionSpec | null {
  const fence = closeFence(opening.text).trimEnd();
  const insert = readPrefix(fence);
  const prefix = readPrefix(line.text);
  const isClosing = line.number > opening.number && line.text.trim().startsWith(fence.slice(insert.length));
  if (!isClosing || prefix.length <= insert.length) return null;
  return { changes: { from: line.from, to: line.from + prefix.length, insert } };
}

const readPrefix = (text: string): string => /^[\s>]*/.exec(text)![0];

/** A new line stands in the same list or quote, and as far in as the line above. */
const startLine =
  (fence: Fence): Command =>
  ({ state, dispatch }) => {
    const { main, ranges } = state.selection;
    const line = state.doc.lineAt(main.from);
    const block = state.readOnly || ranges.length > 1 ? null : readBlockAround(fence, state, line);
    if (!block || block.closingLine === line.number) return false;
    const prefix = readPrefix(block.openingLine === line.number ? closeFence(line.text) : line.text);
    const edit = state.replaceSelection(`\n${prefix}`);
    dispatch(state.update(edit, { scrollIntoView: true, userEvent: 'input' }));
    return true;
  };

/** Past the closing fence: a letter there would open the block again, and take in all text below. */
const leaveBelow =
  (fence: Fence): Command =>
  (view) => {
    const { doc, selection, readOnly } = view.state;
    const { main, ranges } = selection;
    const line = doc.lineAt(main.head);
    const block =
      readOnly || ranges.length > 1 || !main.empty ? null : readBlockAround(fence, view.state, line);
    const isNext = block?.closingLine === line.number + 1 && block.openingLine < line.number;
    if (!isNext || view.moveVertically(main, true).head <= line.to) return false;
    const end = doc.line(line.number + 1).to;
    view.dispatch({
      ...(end === doc.length && { changes: { from: end, insert: '\n' } }),
      selection: { anchor: end + 1 },
      scrollIntoView: true,
    });
    return true;
  };

/** The numbers of the lines with its fences. */
function readBlockAround(
  { node: name, mark }: Fence,
  state: EditorState,
  line: Line,
): { readonly openingLine: number; readonly closingLine: number | null } | null {
  const inner = syntaxTree(state).resolveInner(line.to, -1);
  const node = closestNode(inner, (each) => each.name === name);
  if (!node) return null;
  const isClosed = node.getChildren(mark).length > 1;
  return {
    openingLine: state.doc.lineAt(node.from).number,
    closingLine: isClosed ? state.doc.lineAt(node.to).number : null,
  };
}

const opensBlock = (fence: Fence, state: EditorState, lineNumber: number): boolean =>
  readBlockAround(fence, state, state.doc.line(lineNumber))?.openingLine === lineNumber;

/** The same fence, below what stands before it. */
function closeFence(opening: string): string {
  return opening.replace(/[^\s>`~$]/g, ' ');
}
