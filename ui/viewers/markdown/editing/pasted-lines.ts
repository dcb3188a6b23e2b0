import { syntaxTree } from '@codemirror/language';
import { EditorState, Transaction } from '@codemirror/state';

const MARKER = String.raw`(?:(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?|#{1,6}\s+)`;
const ONLY_MARKER = new RegExp(String.raw`^(\s*)${MARKER}$`);
const MARKED_TEXT = new RegExp(String.raw`^[ \t]*${MARKER}`);

const isHeading = (text: string): boolean => text.trimStart().startsWith('#');

/**
 * Items and headings that are copied as whole lines bring their own marks. Behind the marks of another line, which are
 * hidden, they would begin a list within the list, and take that line's text out of it.
 */
export const markdownPastedLines = EditorState.transactionFilter.of((transaction) => {
  const { startState: state, docChanged, changes } = transaction;
  const { main, ranges } = state.selection;
  if (!docChanged || !transaction.isUserEvent('input.paste') || !main.empty || ranges.length > 1) {
    return transaction;
  }
  let pasted = '';
  changes.iterChanges((from, to, _from, _to, text) => {
    if (from === main.head && to === from) pasted = text.toString();
  });
  const line = state.doc.lineAt(main.head);
  const before = line.text.slice(0, main.head - line.from);
  const [, indentation] = ONLY_MARKER.exec(before) ?? [];
  if (indentation === undefined || !MARKED_TEXT.test(pasted)) return transaction;
  const markerFrom = line.from + indentation.length;
  if (!/^(?:List|Header)Mark$/.test(syntaxTree(state).resolveInner(markerFrom, 1).name)) return transaction;

  const isEmptied = line.text.trim() === before.trim();
  const isAbove = pasted.endsWith('\n') && !isEmptied;
  if (!isAbove && isHeading(before) !== isHeading(pasted)) return transaction;
  const insert = isAbove ? pasted : pasted.trimStart().replace(/\n$/, '');
  return {
    changes: isAbove ? { from: line.from, insert } : { from: markerFrom, to: main.head, insert },
    selection: { anchor: (isAbove ? main.head : markerFrom) + insert.length },
    annotations: Transaction.userEvent.of('input.paste'),
    scrollIntoView: true,
  };
});
