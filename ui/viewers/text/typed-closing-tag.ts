import { MapMode, StateField, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Where the closing tags begin that the editor has added to opening ones. */
const addedTags = StateField.define<readonly number[]>({
  create: () => [],
  update(places, transaction) {
    const { changes, docChanged } = transaction;
    if (!docChanged) return places;
    const next = places.flatMap((place) => changes.mapPos(place, 1, MapMode.TrackAfter) ?? []);
    if (transaction.isUserEvent('input.complete'))
      changes.iterChanges((_from, _to, from, _end, inserted) => {
        if (/^<\/.+>$/.test(inserted.toString())) next.push(from);
      });
    return next;
  },
});

/** Whoever writes a closing tag themselves has it once: it takes the place of the added one. */
const typeOverTag = EditorView.inputHandler.of((view, from, to, text, insert) => {
  const { doc, selection } = view.state;
  if (text !== '>' || selection.ranges.length > 1 || !view.state.field(addedTags).includes(to)) return false;
  const line = doc.lineAt(from);
  const [tag] = /<\/[^\s<>]*$/.exec(line.text.slice(0, from - line.from)) ?? [];
  if (!tag || doc.sliceString(to, to + tag.length + 1) !== `${tag}>`) return false;
  const typed = insert();
  const changes = { from: from + 1, to: from + 1 + tag.length + 1 };
  view.dispatch([typed, typed.state.update({ changes, userEvent: 'input.type' })]);
  return true;
});

export const typedClosingTag: Extension = [addedTags, typeOverTag];
