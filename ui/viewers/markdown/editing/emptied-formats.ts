/*
 * Takes the marks of a format away together with the last thing between them, and puts them back
 * around what is typed next. A filter looks at every transaction that changes the text: deletions
 * go to removeEmptied, all others to bringBack, and what these return is added to the same
 * transaction. The removed marks travel in an effect to a field, which forgets them at the next
 * change or selection. So bringBack has to read them from the state before the typing.
 */
import {
  EditorState,
  StateEffect,
  StateField,
  type Extension,
  type TransactionSpec,
} from '@codemirror/state';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { isInSourceBlock } from '../syntax/closest-node.ts';

/*
 * Stars with nothing between them format nothing, and on a line of their own they are a rule or the beginning of code. So
 * they go with the last letter, and come back with the next one when somebody types on at once.
 */

interface EmptiedFormat {
  /**
   * Where the marks stood, counted in the text without them.
   */
  readonly position: number;
  readonly opening: string;
  readonly closing: string;
}

const emptiedEffect = StateEffect.define<EmptiedFormat>();

const emptiedField = StateField.define<EmptiedFormat | null>({
  create: () => null,
  update(emptied, { effects, docChanged, selection }) {
    // The effect comes with a change of the text, so it has to be looked for before that change
    // would clear the field.
    const found = effects.find((effect) => effect.is(emptiedEffect));
    if (found) return found.value;
    return docChanged || selection ? null : emptied;
  },
});

const FORMATS: ReadonlySet<string> = new Set([
  'strong',
  'emphasis',
  'strike',
  'inlineCode',
  'inlineHtml',
  'link',
  'wikiLink',
]);

/** They format nothing behind a space, so that a deleted word may have left them without a format. */
const LOOSE_MARKS = /(?:\*{1,3}|_{1,3}|~~|(?<!!)\[\[)$/;

const formatsFollowText = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.docChanged) return transaction;
  const follow = transaction.isUserEvent('delete') ? removeEmptied(transaction) : bringBack(transaction);
  return follow ? [transaction, { ...follow, sequential: true }] : transaction;
});

type Change = Parameters<Parameters<typeof EditorState.transactionFilter.of>[0]>[0];

/** All formats that had only what has just been deleted in them. */
function removeEmptied({ startState, changes, newDoc, newSelection }: Change): TransactionSpec | null {
  const { head: caret, empty } = newSelection.main;
  const origin = changes.invertedDesc;
  // Mapped back to both sides, the caret spreads over what was deleted: without its x, 'a **x**'
  // has the caret at 4, which gives 4 to 5.
  const deleted = { from: origin.mapPos(caret, -1), to: origin.mapPos(caret, 1) };
  if (!empty || deleted.from === deleted.to) return null;
  let [from, to] = [caret, caret];
  // The inner format has to come first. Its marks widen the gap, and only then do those of an
  // outer one touch it.
  for (const { element } of getMarkdownPlansInRange(startState, deleted.from, deleted.to).toReversed()) {
    const { contentRange } = element;
    if (!FORMATS.has(element.kind) || !contentRange) continue;
    const isPlain =
      element.kind === 'link' && startState.sliceDoc(contentRange.to, contentRange.to + 2) !== '](';
    if (isPlain) continue; // brackets alone are text
    const opening = { from: element.from, to: contentRange.from };
    const closing = { from: contentRange.to, to: element.to };
    const isEmptied = changes.mapPos(opening.to, -1) === from && changes.mapPos(closing.from, 1) === to;
    // A format stays out of this if the deletion reached into its marks.
    if (!isEmptied || opening.to > deleted.from || closing.from < deleted.to) continue;
    from -= opening.to - opening.from;
    to += closing.to - closing.from;
  }
  if (from === to && !isInSourceBlock(startState, deleted.from)) {
    const line = newDoc.lineAt(caret);
    const [marks = ''] = LOOSE_MARKS.exec(line.text.slice(0, caret - line.from)) ?? [];
    if (marks !== '' && line.text.startsWith(marks.replace('[[', ']]'), caret - line.from)) {
      from -= marks.length;
      to += marks.length;
    }
  }
  if (from === to) return null;
  const emptied = {
    position: from,
    opening: newDoc.sliceString(from, caret),
    closing: newDoc.sliceString(caret, to),
  };
  return { changes: { from, to }, effects: emptiedEffect.of(emptied) };
}

function bringBack(transaction: Change): TransactionSpec | null {
  const emptied = transaction.startState.field(emptiedField, false);
  // A composed letter also counts as input.type, so it has to be excluded by name.
  const isTyped = transaction.isUserEvent('input.type') && !transaction.isUserEvent('input.type.compose');
  if (!emptied || !isTyped) return null;
  const { position, opening, closing } = emptied;
  const end = transaction.changes.mapPos(position, 1);
  // Without text at this place the end equals the position, and the empty string fails the test,
  // as does a space.
  const isText = /^\S+$/.test(transaction.newDoc.sliceString(position, end));
  if (!isText || transaction.newSelection.main.head !== end) return null;
  return {
    changes: [
      { from: position, insert: opening },
      { from: end, insert: closing },
    ],
    selection: { anchor: end + opening.length },
  };
}

export const markdownEmptiedFormats: Extension = [emptiedField, formatsFollowText];
