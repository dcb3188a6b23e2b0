import { Prec, StateField, type ChangeSet, type Extension, type Text } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { readCopiedText } from './copied-text.ts';

interface Cut {
  readonly text: Text;
  /** Where it was. */
  readonly caret: number;
  /** Where it ended. */
  readonly end: number;
  readonly restore: ChangeSet;
}

/** Null as soon as anything else has changed. */
const lastCut = StateField.define<Cut | null>({
  create: () => null,
  update(cut, transaction) {
    const { startState, changes, newSelection, docChanged } = transaction;
    if (!docChanged) return cut;
    const isSelection = !startState.selection.main.empty; // else the line of the caret was cut
    if (!transaction.isUserEvent('delete.cut') || !isSelection) return null;
    return {
      text: startState.toText(readCopiedText(startState)),
      caret: newSelection.main.head,
      end: startState.selection.main.to,
      restore: changes.invert(startState.doc),
    };
  },
});

/** What is pasted where it was just cut is back as it was, with all that the cut has done to the lines around it. */
const pasteBack = EditorView.domEventHandlers({
  paste({ clipboardData }, { state, dispatch }) {
    const cut = state.field(lastCut);
    const { main, ranges } = state.selection;
    const isThere = ranges.length === 1 && main.empty && main.head === cut?.caret;
    const text = state.toText(clipboardData?.getData('text/plain') ?? '');
    if (!isThere || state.readOnly || !text.eq(cut.text)) return false;
    dispatch({
      changes: cut.restore,
      selection: { anchor: cut.end },
      scrollIntoView: true,
      userEvent: 'input.paste',
      filter: false, // it fits
    });
    return true;
  },
});

export const markdownPastedBack: Extension = [lastCut, Prec.highest(pasteBack)];
