/*
 * Widens a copied selection by hidden marks at its edges, and has each result remembered for
 * pasting. The clipboard filter passes a single selection to readCopiedText and leaves other text
 * as it came.
 */
import type { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { getHiddenLineStart } from '../live-preview/visible-carets.ts';
import { findHiddenCuts, skipMarksAtEnds } from './cut-formats.ts';
import { rememberCopiedText } from './pasted-lines.ts';

/** What is copied or dragged means elsewhere what it means here: with the hidden marks around it, and no half of them. */
export const markdownCopiedText = EditorView.clipboardOutputFilter.of((text, state) => {
  const { main, ranges } = state.selection;
  // Several ranges, or the whole line that CodeMirror copies for a bare caret, fail this test.
  const isSelection = ranges.length === 1 && text === state.sliceDoc(main.from, main.to);
  const copied = isSelection && !main.empty ? readCopiedText(state) : text;
  rememberCopiedText(state, main.from, copied);
  return copied;
});

export function readCopiedText(state: EditorState): string {
  const { from, to } = skipMarksAtEnds(state, state.selection.main);
  const first = state.doc.lineAt(from);
  const last = state.doc.lineAt(to);
  const areLines = first.number < last.number;
  const start = areLines && from === getHiddenLineStart(state, first) ? first.from : from;
  // An end within the hidden start of the last line goes back to the line's beginning, so no part
  // of that prefix is copied.
  const end = areLines && to <= getHiddenLineStart(state, last) ? last.from : to;
  const formats = findHiddenCuts(state, from, to).toReversed();
  // Marks standing before their cut go in front of the text, the others behind it.
  const read = (areBefore: boolean) =>
    formats
      .filter(({ cut, other }) => other.from < cut.from === areBefore)
      .map(({ other }) => state.sliceDoc(other.from, other.to))
      .join('');
  return read(true) + state.sliceDoc(start, end) + read(false);
}
