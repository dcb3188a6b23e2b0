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
import { closestNode, isFencedCode } from '../../syntax/closest-node.ts';

/** A line of nothing but three or more marks, perhaps in a list or a quote. */
const FENCE = /^(?:[\s>]|[-*+]\s|\d+[.)]\s)*(?:`{3,}|~{3,})$/;

/**
 * An opening fence would turn all text below it into code until somebody types the closing one. So that one comes with
 * it, changes with it, and gives way to one that is typed.
 */
const typedFences = EditorState.transactionFilter.of((transaction) => {
  const isTyped = transaction.isUserEvent('input.type') || transaction.isUserEvent('delete.backward');
  const { main } = transaction.newSelection;
  if (!transaction.docChanged || !isTyped || !main.empty) return transaction;
  const completion = completeFence(transaction.startState, transaction.newDoc, main.head);
  return completion ? [transaction, { ...completion, sequential: true }] : transaction;
});

function completeFence(before: EditorState, doc: Text, caret: number): TransactionSpec | null {
  const line = doc.lineAt(caret);
  const oldLine = before.doc.lineAt(before.selection.main.head);
  const isFence = FENCE.test(line.text);
  const wasFence = FENCE.test(oldLine.text);
  if (caret !== line.to || oldLine.from !== line.from || (!isFence && !wasFence)) return null;
  const next = line.number < doc.lines ? doc.line(line.number + 1) : null;
  const code = readCodeAround(before, oldLine);
  if (!code) {
    const isBeforeText = next !== null && next.text.trim() !== '';
    if (!isFence || isBeforeText) return null;
    return { changes: { from: line.to, insert: `\n${closeFence(line.text)}` } };
  }
  if (!next || code.closingLine !== next.number) return null;
  if (code.openingLine < line.number) {
    // It stands where it belongs, however far in the last line of code was.
    const changes = { from: line.from, to: next.from };
    return isFence ? { changes, selection: { anchor: line.from + next.length } } : null;
  }
  if (isFence) return { changes: { from: next.from, to: next.to, insert: closeFence(line.text) } };
  return oldLine.text.startsWith(line.text) ? { changes: { from: line.to, to: next.to } } : null;
}

/** A new line of code stands in the same list or quote, and as far in as the line above. */
const startLine: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection;
  const line = state.doc.lineAt(main.from);
  const code = state.readOnly || ranges.length > 1 ? null : readCodeAround(state, line);
  if (!code || code.closingLine === line.number) return false;
  const [prefix] = /^[\s>]*/.exec(code.openingLine === line.number ? closeFence(line.text) : line.text)!;
  dispatch(state.update(state.replaceSelection(`\n${prefix}`), { scrollIntoView: true, userEvent: 'input' }));
  return true;
};

/** Writes blocks of code as they are: between fences, letter by letter. */
export const codeTyping: Extension = [typedFences, Prec.high(keymap.of([{ key: 'Enter', run: startLine }]))];

/** The numbers of the lines with its fences. */
function readCodeAround(
  state: EditorState,
  line: Line,
): { readonly openingLine: number; readonly closingLine: number | null } | null {
  const node = closestNode(syntaxTree(state).resolveInner(line.to, -1), isFencedCode);
  if (!node) return null;
  const isClosed = node.getChildren('CodeMark').length > 1;
  return {
    openingLine: state.doc.lineAt(node.from).number,
    closingLine: isClosed ? state.doc.lineAt(node.to).number : null,
  };
}

/** The same fence, below what stands before it. */
function closeFence(opening: string): string {
  return opening.replace(/[^\s>`~]/g, ' ');
}
