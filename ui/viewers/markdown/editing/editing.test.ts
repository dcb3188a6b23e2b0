/*
 * Runs key commands, filters for copied and pasted text and moves of blocks on editor states,
 * without a page. Most tests write text and selection as one string, which parse reads and print
 * writes, so that input and result can be compared at a glance. Commands get a small object in the
 * place of a view, with a state and a dispatch that replaces it; press keeps that state from one
 * key to the next. Pasted and dragged text goes through state.update, where the extensions can
 * change the transaction.
 */
import { EditorState, type TransactionSpec } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getMarkdownMovableBlockGroup } from '../block-tools/movable-blocks.ts';
import { buildMarkdownBlockMoveTransaction, moveMarkdownBlock } from '../block-tools/move-block.ts';
import { markdownLanguageExtension } from '../editor/language.ts';
import { markdownProjectionExtension } from '../live-preview/projection.ts';
import { getMarkdownFeatureComposition } from '../plans/feature-composition.ts';
import { markdownCopiedText } from './copied-text.ts';
import { markdownEditingKeymap } from './keymap.ts';
import { markdownPastedLines } from './pasted-lines.ts';

/**
 * The keymap is not among them, as press looks up its commands itself.
 */
const extensions = [
  markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm')),
  markdownProjectionExtension,
  markdownCopiedText,
  markdownPastedLines,
];

/** A bar is the caret; two of them enclose a selection. */
function parse(text: string): EditorState {
  // The number of parts tells the two cases apart: 'a |b' gives two, and the caret is at 2, while
  // 'a |b|' gives three with an empty last one, and 2 to 3 is selected. A third bar would cut off
  // the text behind it, so no text here can have a bar of its own.
  const [before = '', selected = '', after] = text.split('|');
  const isCaret = after === undefined;
  const anchor = before.length;
  const head = isCaret ? anchor : anchor + selected.length;
  return EditorState.create({
    doc: before + selected + (after ?? ''),
    selection: { anchor, head },
    extensions,
  });
}

function print({ doc, selection: { main } }: EditorState): string {
  const text = doc.toString();
  // It shows where a selection begins and ends, but not at which end its head is.
  const inside = main.empty ? '' : `${text.slice(main.from, main.to)}|`;
  return `${text.slice(0, main.from)}|${inside}${text.slice(main.to)}`;
}

/** Presses keys one after the other; those that nobody takes do nothing here. */
function press(text: string, ...keys: readonly string[]): string {
  let state = parse(text);
  for (const key of keys) {
    const isShift = key.startsWith('Shift-');
    // Only a leading Shift- is cut off, and then the shift command of the binding counts:
    // Shift-Enter is looked up as Enter. Mod-Shift-7 stays as it is and has to be the key of a
    // binding.
    const name = isShift ? key.slice(6) : key;
    const commands = markdownEditingKeymap
      .filter((binding) => binding.key === name)
      .flatMap(({ run, shift }) => (isShift ? shift : run) ?? []);
    const view = {
      get state() {
        return state;
      },
      dispatch: (change: Parameters<EditorState['update']>[0]) => {
        // A command may dispatch a finished transaction, which has its state already, or a
        // description that must first be applied.
        state = 'state' in change ? (change as { state: EditorState }).state : state.update(change).state;
      },
    };
    // As in the editor, the first command that returns true ends the search. The state is read
    // through a getter, so that the next key finds what this one has left.
    commands.some((run) => run(view as unknown as EditorView));
  }
  return print(state);
}

// A row holds the text before, the keys in their order and the text after. Where both texts are
// the same, the key must leave the text alone, as Enter does in a list that is only code. Numbers
// are expected to change just in the list at hand: a new item 2 makes the old one 3, while a list
// behind other text keeps its 1 and 1.
test.each([
  // words go as they are seen
  ['see **bold** |end', ['Mod-Backspace'], 'see |end'],
  ['a **two words**|', ['Mod-Backspace'], 'a **two |**'],
  ['see [docs](a.md)|', ['Mod-Backspace'], 'see |'],
  ['|[docs](a.md) `x` end', ['Mod-Delete', 'Mod-Delete'], '| end'],
  // a format that holds nothing is taken back
  ['a |', ['Mod-b', 'Mod-b'], 'a |'],
  ['a |', ['Mod-b', 'Mod-i'], 'a ***|***'],
  // lists and quotes go on
  ['- item|', ['Enter'], '- item\n- |'],
  ['- ab|cd', ['Enter'], '- ab\n- |cd'],
  ['- item\n- |', ['Enter'], '- item\n\n|'],
  ['- item\n\n- |', ['Enter'], '- item\n\n|'],
  ['9. a|', ['Enter'], '9. a\n10. |'],
  ['  - [x] done|', ['Enter'], '  - [x] done\n  - [ ] |'],
  ['- a **b|c** d', ['Enter'], '- a **b**\n- **|c** d'],
  ['a **b\n|c** d', ['Enter'], 'a **b**\n\n**|c** d'],
  ['# [a|b](c)', ['Enter'], '# [a](c)\n[|b](c)'],
  ['- **_a|_**', ['Enter'], '- **_a_**\n- |'],
  ['> 1. ab|cd', ['Shift-Enter'], '> 1. ab\n>    |cd'],
  ['1. [x] |done', ['Enter'], '1. [ ] \n2. [x] |done'],
  ['> quote|', ['Enter'], '> quote\n> |'],
  ['> - a|', ['Enter'], '> - a\n> - |'],
  ['> a\n> |', ['Enter'], '> a\n\n|'],
  ['> - a\n> - |', ['Enter', 'Enter'], '> - a\n>\n|'],
  ['1. a|\n2. b\n\ntext\n\n1. x\n1. y', ['Enter'], '1. a\n2. |\n3. b\n\ntext\n\n1. x\n1. y'],
  ['1. a|\n\n   ```\n   b\n   ```\n2. c', ['Enter'], '1. a\n2. |\n\n   ```\n   b\n   ```\n3. c'],
  ['```\n1. a|\n```', ['Enter'], '```\n1. a|\n```'],
  ['|- a', ['Enter'], '|- a'],
  ['In\n2024. it was|', ['Enter'], 'In\n2024. it was|'],
  ['* * *|', ['Enter'], '* * *|'],
  ['# |Title', ['Enter'], '\n# |Title'],

  // hidden marks go as a whole
  ['## |Title', ['Backspace'], '|Title'],
  ['- [ ] |task', ['Backspace'], '- |task'],
  ['- [ ] |task', ['Backspace', 'Backspace'], '|task'],
  ['> |quote', ['Backspace'], '|quote'],
  ['**bold**| x', ['Backspace'], '**bold| x'],
  ['a |**bold**', ['Delete'], 'a |bold**'],
  ['a\\*|b', ['Backspace'], 'a|b'],

  // lines
  ['- a\n- |b', ['Tab'], '- a\n  - |b'],
  ['1. a\n2. |b\n3. c', ['Tab'], '1. a\n   1. |b\n2. c'],
  ['- a\n  - |b', ['Shift-Tab'], '- a\n- |b'],
  ['- a\n- b|\n  - c\n\n  d\n- e', ['Tab'], '- a\n  - b|\n    - c\n\n    d\n- e'],
  ['- a\n  - b|\n    - c', ['Shift-Tab'], '- a\n- b|\n  - c'],
  [
    '1. a\n   1. b\n   2. c|\n   3. d\n   4. e\n2. f',
    ['Shift-Tab'],
    '1. a\n   1. b\n2. c|\n   1. d\n   2. e\n3. f',
  ],
  ['> 1. a\n>    1. b|\n>    2. c', ['Shift-Tab'], '> 1. a\n> 2. b|\n>    1. c'],
  ['1. a\n   1. b\n   2. |c\n   3. d|', ['Shift-Tab'], '1. a\n   1. b\n2. |c\n3. d|'],
  ['- [X](x.com)|', ['Mod-Enter'], '- [X](x.com)|'], // a link is no task
  ['> - a\n> - b|', ['Tab'], '> - a\n>   - b|'],
  ['1. a\n2. b|\n   - c\n3. d', ['Alt-ArrowUp'], '1. b|\n   - c\n2. a\n3. d'],
  ['a\nb|\n\nc\nd', ['Alt-ArrowDown'], 'c\nd\n\na\nb|'],
  ['a |b|\n\nc', ['Alt-ArrowDown'], 'c\n\na |b|'],
  ['a\n\n|b\n\nc\n|\nd', ['Alt-ArrowUp', 'Alt-ArrowDown', 'Alt-ArrowDown'], 'a\n\nd\n\n|b\n\nc|'],
  // no list or quote takes in the text beside it
  ['> a|\n\ntext', ['Alt-ArrowDown'], 'text\n\n> a|'],
  ['text\n\n- a|', ['Alt-ArrowUp'], '- a|\n\ntext'],
  ['|Title', ['Mod-2'], '## |Title'],
  ['> - a|', ['Mod-2'], '> - ## a|'],
  ['### Tit|le', ['Mod-0'], 'Tit|le'],
  ['|a\nb|', ['Mod-Shift-7'], '1. |a\n2. b|'],
  ['|- a\n- b|', ['Mod-Shift-8'], '|a\nb|'],
  ['|a\n\nb|', ['Mod-Shift-7'], '1. |a\n\n2. b|'],
  ['> a|', ['Mod-Shift-8'], '> - a|'],
  ['- [x] a|', ['Mod-Shift-9'], 'a|'],
  ['a|', ['Mod-Shift-.'], '> a|'],

  // formats
  ['hel|lo', ['Mod-b'], '**hel|lo**'],
  ['hel|lo', ['Mod-b', 'Mod-b'], 'hel|lo'],
  // whose end is passed with the same key, there and back
  ['a **bold|**', ['Mod-b'], 'a **bold**|'],
  ['a **bold |**', ['Mod-b'], 'a **bold** |'],
  ['a ***bold|***', ['Mod-i'], 'a ***bold*|**'],
  ['a **bold**|', ['Mod-b'], 'a **bold|**'],
  ['**wo|rd**', ['Mod-i'], '***wo|rd***'],
  ['***wo|rd***', ['Mod-b'], '*wo|rd*'],
  // marks in code would be a part of it
  ['say `pa|th|s` now', ['Mod-b'], 'say **|`paths`|** now'],
  ['say `pa|ths` now', ['Mod-b', 'Mod-b'], 'say `pa|ths` now'],
  ['say `pa|ths` now', ['Mod-k'], 'say [`paths`](|) now'],
  ['say `pa|th|s` now', ['Mod-e'], 'say pa|th|s now'],
  ['say |now `pa|ths`', ['Mod-b'], 'say **|now `paths`|**'],
  ['see [[my no|te]]', ['Mod-b'], 'see **[[my no|te]]**'],
  ['a | b', ['Mod-b'], 'a **|** b'],
  ['| bold |', ['Mod-b'], ' **|bold|** '],
  ['a |b **c| d** e', ['Mod-b'], 'a **|b c|** d e'],
  ['a **bo|ld** c|d', ['Mod-i'], 'a **bo*|ld*** *c|*d'],
  ['|a [li|nk](u)', ['Mod-b'], '**|a** [**li|**nk](u)'],
  ['|a **b** c|', ['Mod-i'], '*|a **b** c|*'],
  ['|- one\n- two|', ['Mod-b'], '- **|one**\n- **two|**'],
  ['|- one\n- two|', ['Mod-b', 'Mod-b'], '- |one\n- two|'],
  ['one |two\n\nthr|ee', ['Mod-i', 'Mod-i'], 'one |two\n\nthr|ee'],
  ['|# Title\n\n> ## text|', ['Mod-b'], '# **|Title**\n\n> ## **text|**'],
  ['see do|cs', ['Mod-k'], 'see [docs](|)'],
  ['*see |the* docs|', ['Mod-k'], '[*see the* docs](|)'],
  // the hidden end of a format is no text
  ['**Note:|** text| end', ['Mod-k'], '**Note:**[ text](|) end'],
  ['**Note:|** text| end', ['Mod-b'], '**Note:** **|text|** end'],
] as const)('%j and %j', (before, keys, after) => {
  expect(press(before, ...keys)).toBe(after);
});

/**
 * It ends with a line break. One row pastes it without that and still expects the text behind the
 * fence on a line of its own.
 */
const CODE = '```\na\n```\n';

// A row holds the text, what is pasted and the result. The break at the end counts: '- x' before
// 'one' joins that line, while '- two' with a break becomes an item before it. An empty item is
// filled by the first pasted one, and no empty line is left over.
test.each([
  // items and headings bring their own marks
  ['- |one', '- two\n', '- two\n- |one'],
  ['# |Head', '- two\n', '- two\n# |Head'],
  ['- one\n- |', '- x\n- y\n', '- one\n- x\n- y|'],
  ['- |one', '- x', '- x|one'],
  ['- one|', '- x\n- y\n', '- one\n- x\n- y|'],
  ['- a\n  - |', '- x\n  - y\n', '- a\n  - x\n    - y|'],
  ['> - a\n> - |', '- x\n- y', '> - a\n> - x\n> - y|'],
  ['1. a\n2. |\n3. b', '1. x\n2. y\n', '1. a\n2. x\n3. y|\n4. b'],
  // lines stay in their item and quote
  ['- |one', 'x\ny', '- x\n  y|one'],
  ['> a|\n> b', 'x\n\ny\n', '> ax\n>\n> y|\n> b'],
  ['> a\n> |', '> x\n> > y', '> a\n> x\n> > y|'],
  ['- |', CODE, '- ```\n  a\n  ```|'],
  ['> ```\n> |\n> ```', 'x\ny', '> ```\n> x\n> y|\n> ```'],
  // a fence begins and ends with a line
  ['one|', CODE, 'one\n```\na\n```\n|'],
  ['one |two', CODE.trim(), 'one \n```\na\n```\n|two'],
  ['# |Head', CODE, '```\na\n```\n# |Head'],
  // code is text
  ['```\n- |one\n```', '- x\n', '```\n- - x\n|one\n```'],
])('in %j the pasted %j is what it was, and leaves all else so', (text, pasted, result) => {
  const state = parse(text);
  // replaceSelection only describes the change. The extensions get to alter it in update, and the
  // user event marks it as a paste.
  const paste = { ...state.replaceSelection(pasted), userEvent: 'input.paste' };
  expect(print(state.update(paste).state)).toBe(result);
});

// A row holds the text that is copied from, the text that is pasted into and the result there.
test.each([
  // further items and quoted lines stay beside the first one
  ['- one |two\n- three|\n- four', '- one |\n- four', '- one two\n- three|\n- four'],
  ['> a |b\n> c|', '> a |', '> a b\n> c|'],
  ['> a |b\n\nc|', '> a |\n> d', '> a b\n>\n> c|\n> d'],
  ['- a\n  - b |c\n- d|', '> - a |\n> - b', '> - a c\n> - d|\n> - b'],
  ['1. a |b\n2. c|', '1. a\n2. |\n3. d', '1. a\n2. b\n3. c|\n4. d'],
  ['- a |b\n\n  c\n- d|', '- x\n  - y |', '- x\n  - y b\n\n    c\n  - d|'],
  // nothing of a format whose text stays where it is
  ['**Note:|** text| end', 'see|', 'see text|'],
  ['a [link|](b.md) text| end', 'see|', 'see text|'],
  ['a| text **|bold** end', 'see|', 'see text |'],
])('what is copied from %j is the same in %j', (from, to, result) => {
  const source = parse(from);
  let text = source.sliceDoc(source.selection.main.from, source.selection.main.to);
  // Filters run one after the other, each on what the one before it returned. They also get the
  // state, since the bare text does not tell where its first line began.
  for (const filter of source.facet(EditorView.clipboardOutputFilter)) text = filter(text, source);
  const place = parse(to);
  const paste = { ...place.replaceSelection(text), userEvent: 'input.paste' };
  expect(print(place.update(paste).state)).toBe(result);
});

test('an item that is dragged before another one stays beside it', () => {
  const state = parse('- one\n|- two\n|- three');
  // Both changes count in the old text, the selection in the new one. The item at 6 to 12 is
  // dropped at 2, behind the dash of the first item. Taken as it stands, this would give '- - two'
  // and a line with a bare 'one'.
  const changes = [
    { from: 6, to: 12 },
    { from: 2, insert: '- two\n' },
  ];
  const moved = state.update({ changes, selection: { anchor: 2, head: 8 }, userEvent: 'move.drop' });
  expect(moved.state.doc.toString()).toBe('- two\n- one\n- three');
});

test('an item that is dragged by its handle keeps its level', () => {
  const state = parse('|- a\n  - b\n- c');
  const group = getMarkdownMovableBlockGroup(state, 2)!;
  // The nested item goes along with the outer one and keeps its two spaces.
  const moved = state.update(buildMarkdownBlockMoveTransaction(state, group, 2)!).state;
  expect(moved.doc.toString()).toBe('- c\n- a\n  - b');
});

// In the last row the text of the items changes places but the numbers do not: '2. b' goes up and
// becomes '1. b'.
test.each([
  ['one\ntwo|\n\n# Head\nthree', 'down', '# Head\n\none\ntwo|\n\nthree'],
  ['one\n# He|ad\ntwo', 'down', 'one\n\ntwo\n\n# He|ad'], // else the paragraphs would be one
  ['one\n# Head\ntwo|', 'up', 'one\n\ntwo|\n\n# Head'],
  ['1. a\n2. b|\n3. c', 'up', '1. b|\n2. a\n3. c'],
] as const)('blocks stay apart when %j moves %s', (text, direction, result) => {
  let state = parse(text);
  const dispatch = (change: TransactionSpec) => void (state = state.update(change).state);
  // Here the object holds the state as it was when the object was made, which is enough for a
  // single command.
  moveMarkdownBlock(direction)({ state, dispatch, composing: false } as unknown as EditorView);
  expect(print(state)).toBe(result);
});

test.each(['Enter', 'Tab'])(
  '%s puts the numbers of a long list in order and leaves the caret in its item',
  (key) => {
    // The line break comes first, so this can be put directly behind an item: items(2, 5) gives
    // '5. text' and '6. text', each on a new line.
    const items = (count: number, first: number) =>
      Array.from({ length: count }, (_, index) => `\n${first + index}. text`).join('');
    // The list runs from 1 to 402, with the caret in 202. Enter adds 203, so the old 203 becomes
    // 204. Tab takes 202 out of the outer list, so the old 203 becomes 202, and the nested item
    // starts at 1 behind five spaces, the width of '201. '.
    const results = {
      Enter: `1. a${items(200, 2)}\n202. b\n203. |${items(200, 204)}`,
      Tab: `1. a${items(200, 2)}\n     1. b|${items(200, 202)}`,
    };
    expect(press(`1. a${items(200, 2)}\n202. b|${items(200, 203)}`, key)).toBe(results[key as 'Tab']);
  },
);

test('keys find lists as they are when the machine has no time for the parser', () => {
  let time = 0;
  // Every look at the clock takes 25 milliseconds, so that parsing with a time limit has to stop
  // almost at once.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 25));
  // This also runs when an expectation fails, so that the false clock does not reach other tests.
  onTestFinished(() => clock.mockRestore());
  expect(press('1. a|\n2. b', 'Enter')).toBe('1. a\n2. |\n3. b');
  clock.mockImplementation(() => (time += 1)); // it comes to the middle of this one
  // 150 items of four characters put the caret at 603, behind the part that has been parsed.
  const items = '- a\n'.repeat(150);
  expect(press(`${items}- b|`, 'Enter')).toBe(`${items}- b\n- |`);
});
