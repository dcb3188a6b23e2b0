import { EditorState, Prec, type ChangeSpec, type Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { beforeWriting } from '../blocks/before-writing.ts';
import { getHiddenLineStart } from '../live-preview/visible-carets.ts';
import { isOrdered, readListPrefix } from './line-shapes.ts';

/*
 * A selection may end where a line begins. To the eye that line has no part in it, and its marks are hidden: within a line
 * they would be text.
 */

/** Where two lines become one, the second comes without its marks. Else the caret goes on behind them. */
const joinedLines = EditorState.transactionFilter.of((transaction) => {
  const { startState, changes, newDoc, newSelection, docChanged } = transaction;
  const isPasted = transaction.isUserEvent('input.paste');
  const isMoved = transaction.isUserEvent('move.drop');
  if (!docChanged || !(isPasted || isMoved || transaction.isUserEvent('delete'))) return transaction;
  const { doc } = startState;
  const mended: ChangeSpec[] = [];
  let caret: number | null = null;
  changes.iterChanges((from, to, _, newTo) => {
    const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
    const text = getHiddenLineStart(startState, last);
    const isCaret = newSelection.main.empty && newSelection.main.head === newTo;
    const isAtText = from === getHiddenLineStart(startState, first);
    const isDeleted = !isPasted && !isMoved;
    const isEmptyItem = first.from < from && from === first.to; // it takes in the text below
    if (isDeleted && isAtText && !isEmptyItem && first.to < to && to <= text) {
      // Whole lines go with their marks, and the one below them stays what it is.
      const start = newTo - (from - first.from);
      const marks = doc.sliceString(last.from, text);
      const kept = from < first.to ? takePlaceOf(first.text, marks) : marks;
      mended.push({ from: start, to: newTo + (text - to), insert: kept });
      if (isCaret) caret = start + kept.length;
      return;
    }
    if (newDoc.lineAt(newTo).from === newTo) {
      if (isCaret && to === last.from) caret = newTo + text - to;
      return;
    }
    const end = isPasted ? getReplacedEnd(startState, from, to) : getJoinedEnd(startState, from, to);
    // What is dropped may stand at one of the ends.
    if (end < to) mended.push({ from: newTo, insert: doc.slice(end, to) });
    else if (end > to) mended.push({ from: changes.mapPos(to, 1), to: changes.mapPos(end, -1) });
    // The marks of the first item have gone with the text.
    if (isMoved && isAtText && first.to < to && to === last.to) {
      mended.push({ from: newTo - (from - first.from), to: newTo });
    }
  }, true);
  if (mended.length === 0 && caret === null) return transaction;
  const selection = caret === null ? undefined : { anchor: caret };
  return [transaction, { changes: mended, selection, sequential: true }];
});

/** An item that stayed further in, with nothing above it, would be code, and a list would begin with its second number. */
function takePlaceOf(line: string, marks: string): string {
  const item = readListPrefix(marks);
  const [indentation] = /^\s*/.exec(line)!;
  if (!item || item.indentation.length < indentation.length) return marks;
  const { marker = '' } = readListPrefix(line) ?? {};
  const isNumbered = isOrdered(marker) && isOrdered(item.marker);
  const rest = marks.slice(item.indentation.length + item.marker.length);
  return indentation + (isNumbered ? marker : item.marker) + rest;
}

function getJoinedEnd(state: EditorState, from: number, to: number): number {
  const line = state.doc.lineAt(to);
  return from < line.from ? Math.max(to, getHiddenLineStart(state, line)) : to;
}

/** What takes the place of whole lines takes that of their text, and runs into no line below. */
function getReplacedEnd(state: EditorState, from: number, to: number): number {
  const { doc } = state;
  const line = doc.lineAt(to);
  const end = getJoinedEnd(state, from, to);
  const areWhole =
    from < line.from &&
    to <= getHiddenLineStart(state, line) &&
    from <= getHiddenLineStart(state, doc.lineAt(from));
  return areWhole ? from + doc.sliceString(from, line.from).replace(/(?:\n[ \t]*)+$/, '').length : end;
}

function keepLineBelow({ state, dispatch }: EditorView): boolean {
  const { main, ranges } = state.selection;
  const head = ranges.length > 1 ? main.to : getReplacedEnd(state, main.from, main.to);
  if (head === main.to) return false;
  dispatch({ selection: { anchor: main.from, head } });
  return true;
}

export const markdownJoinedLines: Extension = [
  joinedLines,
  Prec.highest(beforeWriting(keepLineBelow)), // before room is made beside blocks
];
