import { findClusterBreak, Prec } from '@codemirror/state';
import { keymap, type Command } from '@codemirror/view';

/** The colour of a skin, the frame of a key, or what makes a sign a picture. */
const LAST_PART = /(?:\p{Emoji_Modifier}|[\u{20E3}\u{FE0F}])$/u;

/** An emoji goes as a whole. Of other letters Backspace takes the last accent alone. */
const deleteEmoji: Command = ({ state, dispatch }) => {
  const { main, ranges } = state.selection;
  const line = state.doc.lineAt(main.head);
  const offset = main.head - line.from;
  const isEmoji = LAST_PART.test(line.text.slice(Math.max(0, offset - 2), offset));
  if (state.readOnly || !main.empty || ranges.length > 1 || !isEmoji) return false;
  dispatch(
    state.update({
      changes: { from: line.from + findClusterBreak(line.text, offset, false), to: main.head },
      scrollIntoView: true,
      userEvent: 'delete.backward',
    }),
  );
  return true;
};

export const emojiDeletion = Prec.high(keymap.of([{ key: 'Backspace', run: deleteEmoji }]));
