import { Transaction, type Annotation, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Of an input method only the code is known before it writes. */
const COMPOSING_KEY = 229;

/** With Alt it may open a menu of the window. */
export function isWritingKey({ key, keyCode, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return keyCode === COMPOSING_KEY || (key.length === 1 && !ctrlKey && !metaKey && !altKey);
}

/** On a busy computer the letter comes late, and undo takes back both all the same. */
const LETTER_DELAY_MS = 10_000;

/** For a change that prepares the text: undo knows by the time what belongs together. */
export function withNextLetter(): Annotation<number> {
  return Transaction.time.of(Date.now() + LETTER_DELAY_MS);
}

/**
 * Prepares the text for a letter that is about to be written, whether it comes from a key, an input method or a list of signs.
 * Later would be too late: the browser puts it where it sees the caret.
 *
 * @param prepare Gets the letter, if that is known, and returns whether there was something to do.
 */
export function beforeWriting(prepare: (view: EditorView, letter?: string) => boolean): Extension {
  return EditorView.domEventHandlers({
    keydown(event, view) {
      const { key } = event;
      if (isWritingKey(event)) prepare(view, key.length === 1 ? key : undefined);
      return false;
    },
    beforeinput({ inputType, data }, view) {
      if (inputType !== 'insertText' || !data || view.composing || !prepare(view, data)) return false;
      const edit = view.state.replaceSelection(data);
      view.dispatch(view.state.update(edit, { scrollIntoView: true, userEvent: 'input.type' }));
      return true;
    },
  });
}
