import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Of an input method only the code is known before it writes. */
const COMPOSING_KEY = 229;

/**
 * Prepares the text for a letter that is about to be written, whether it comes from a key, an input method or a list of signs.
 * Later would be too late: the browser puts it where it sees the caret.
 *
 * @param prepare Gets the letter, if that is known, and returns whether there was something to do.
 */
export function beforeWriting(prepare: (view: EditorView, letter?: string) => boolean): Extension {
  return EditorView.domEventHandlers({
    keydown({ key, ctrlKey, metaKey, altKey, keyCode }, view) {
      // With Alt it may open a menu of the window.
      const isCharacter = key.length === 1 && !ctrlKey && !metaKey && !altKey;
      if (isCharacter || keyCode === COMPOSING_KEY) prepare(view, isCharacter ? key : undefined);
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
