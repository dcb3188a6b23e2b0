import type { Transaction } from '@codemirror/state';
import { expect, test } from 'vitest';
import { TextViewDocumentModel, type DocumentTextEdit } from './text-view-document-model.ts';

const insert = (from: number, text: string): DocumentTextEdit => ({
  from,
  to: from,
  expectedText: '',
  insert: text,
});
/**
 * Reads the revision at the moment of the call, so it is never out of date. All calls share one
 * group: edits in a row are a single undo step until moveHistory or replaceContent ends the group.
 */
const edit = (model: TextViewDocumentModel, ...edits: readonly DocumentTextEdit[]): boolean =>
  model.applyLocalEdits(model.revision, edits, 'typing');

test.each([
  ['a mark and CR LF', '\uFEFFa\r\nb\r\n', '\uFEFFaX\r\nb\r\n'],
  ['no final line feed', 'a\nb', 'aX\nb'],
  ['lines that end differently', 'a\r\nb\nc\r\nd\re', 'aX\r\nb\nc\r\nd\re'],
  ['single CRs', 'a\rb\r', 'aX\rb\r'],
])('an edit changes nothing else in a file with %s', (_, before, after) => {
  // The byte order mark has no position in the editor's text, so the insertion at 1 lands behind
  // the "a" in the first case, too.
  const model = new TextViewDocumentModel(before);
  expect(model.readSnapshot().content).toBe(before);
  expect(edit(model, insert(1, 'X'))).toBe(true);
  expect(model.readSnapshot().content).toBe(after);
});

test('new lines end like most of the others', () => {
  // Two of the three breaks are CR LF, so the new one is written as CR LF, and the single LF
  // behind "c" stays.
  const model = new TextViewDocumentModel('a\r\nb\r\nc\n');
  edit(model, insert(1, '\n'));
  expect(model.readSnapshot().content).toBe('a\r\n\r\nb\r\nc\n');
});

test('what takes the place of the only line break of its kind is in the file', () => {
  const model = new TextViewDocumentModel('a\r\nb\nc\r\n');
  // Position 3 is the LF behind "b", the only one between two CR LF.
  edit(model, { from: 3, to: 4, expectedText: '\n', insert: ' and ' });
  expect(model.readSnapshot().content).toBe('a\r\nb and c\r\n');
});

test('undo brings back each line break as it was written', () => {
  const before = 'a\r\nb\nc\nd\r\ne\r\nf\n\r\n\r\n';
  const model = new TextViewDocumentModel(before);
  edit(model, { from: 3, to: 8, expectedText: '\nc\nd\n', insert: '' });
  // Joins the deletion above as one step, so a single undo takes back both. After it, moveHistory
  // has ended the group, and the deletion of all 14 positions below is a step of its own.
  edit(model, insert(0, 'x'));
  for (const [step, content] of [
    ['undo', before],
    ['redo', 'xa\r\nbe\r\nf\n\r\n\r\n'],
    ['undo', before],
  ] as const) {
    model.moveHistory(step);
    expect(model.readSnapshot().content).toBe(content);
  }
  edit(model, { from: 0, to: 14, expectedText: 'a\nb\nc\nd\ne\nf\n\n\n', insert: '' });
  model.moveHistory('undo');
  expect(model.readSnapshot().content).toBe(before);
});

test('undo brings back each line break as it was written also after a program has added a line', () => {
  const model = new TextViewDocumentModel('log\r\na\nb\r\nc\n\r\n');
  edit(model, { from: 4, to: 11, expectedText: 'a\nb\nc\n\n', insert: '' });
  // An addition at the end makes no step, so the one undo below goes to the deletion. Its text
  // comes back below "entry": a step with effects, such as this one for mixed line breaks, makes
  // keepStepsAbove return null, and the positions stay as the history maps them.
  model.replaceContent('log\r\nentry\r\n');
  model.moveHistory('undo');
  expect(model.readSnapshot().content).toBe('log\r\nentry\r\na\nb\r\nc\n\r\n');
});

test('whoever takes back a deletion beside a formatter that deletes, too, can write on', () => {
  const model = new TextViewDocumentModel('one\ntwo  \nend\r\n');
  edit(model, insert(0, 'x'), { from: 9, to: 14, expectedText: '\nend\n', insert: '' });
  // The formatter removes the two spaces right before the place where "\nend\n" was taken out, so
  // undo has to put text back at the edge of another deletion.
  model.replaceContent('xone\ntwo');
  model.moveHistory('undo');
  expect(edit(model, insert(model.editorState.doc.length, 'more'))).toBe(true);
});

test('whoever takes back that they wrote over the only line break of its kind, and deleted that again, can write on', () => {
  const before = 'a\r\nb\r\nc\n';
  const model = new TextViewDocumentModel(before);
  edit(model, { from: 5, to: 6, expectedText: '\n', insert: ' and more' });
  // Takes out "c" together with the words that stand for the LF, so that one undo has to bring
  // back the letter and a line break unlike the others.
  edit(model, { from: 4, to: 14, expectedText: 'c and more', insert: '' });
  model.moveHistory('undo');
  expect(model.readSnapshot().content).toBe(before);
  expect(edit(model, insert(6, 'd'))).toBe(true);
});

// Edits are sorted by `from` before they are checked, so their order in the call does not matter.
// Touching is allowed, as with 0 to 2 and an insertion at 2. Two edits with the same `from` are
// refused, since nothing says which comes first.
test.each<[string, boolean, ...DocumentTextEdit[]]>([
  ['in any order', true, insert(3, 'z'), insert(0, 'y')],
  [
    'where one begins as the other ends',
    true,
    { from: 0, to: 2, expectedText: 'ab', insert: '' },
    insert(2, 'x'),
  ],
  ['twice at one place', false, insert(1, 'x'), insert(1, 'y')],
  ['over each other', false, { from: 0, to: 2, expectedText: 'ab', insert: '' }, insert(1, 'x')],
  ['of another text', false, { from: 0, to: 1, expectedText: 'b', insert: '' }],
  ['behind the end', false, insert(4, 'x')],
])('edits %s: %s', (_, expected, ...edits) => {
  const model = new TextViewDocumentModel('abc');
  expect(edit(model, ...edits)).toBe(expected);
  // One edit that does not fit keeps out the others as well.
  expect(model.readSnapshot().content === 'abc').toBe(!expected);
});

test('undo takes back one gesture at a time, also one that storage made', () => {
  const model = new TextViewDocumentModel('');
  const before = model.revision;
  edit(model, insert(0, 'a'));
  edit(model, insert(1, 'b'));
  // This revision names the text before "a" and "b", so the edit is refused although position 0
  // still exists.
  expect(model.applyLocalEdits(before, [insert(0, 'late')], 'typing')).toBe(false);
  model.replaceContent('somebody else');
  const shown = [model.readSnapshot().content];
  while (model.moveHistory('undo')) shown.push(model.readSnapshot().content);
  expect(shown).toEqual(['somebody else', 'ab', '']);
});

test('undo leaves the lines that a program has added at the end, but not those that somebody brought back', () => {
  const model = new TextViewDocumentModel('log\n');
  edit(model, insert(3, 'book'));
  model.replaceContent('logbook\nentry\n');
  // With `isWanted` an addition at the end becomes a step. The first undo takes out "mine", the
  // second goes past "entry" to "book".
  model.replaceContent('logbook\nentry\nmine\n', true);
  const shown = [];
  while (model.moveHistory('undo')) shown.push(model.readSnapshot().content);
  expect(shown).toEqual(['logbook\nentry\n', 'log\nentry\n']);
});

test.each([
  ['at once', ['two\nthree\n'], ['one\n', 'one\ntwo\nthree\n']],
  ['bit by bit', ['ee\n', 'two\nthr'], ['one\n', 'one\ntwo\nthr', 'one\ntwo\nthree\n']],
])(
  'lines that somebody has deleted %s, and that a program brings back, never stand there twice',
  (_, parts, after) => {
    const model = new TextViewDocumentModel('one\ntwo\nthree\n');
    for (const part of parts) {
      const to = model.editorState.doc.length;
      // The part itself is the group name, so each deletion is an undo step of its own. In the
      // second case neither "two\nthr" nor "ee\n" alone makes up whole lines of what comes back;
      // they are found only when joined.
      model.applyLocalEdits(
        model.revision,
        [{ from: to - part.length, to, expectedText: part, insert: '' }],
        part,
      );
    }
    model.replaceContent('one\ntwo\nthree\n');
    const shown = [];
    while (model.moveHistory('undo')) shown.push(model.readSnapshot().content);
    expect(shown).toEqual(after);
  },
);

test('a word that somebody has deleted at the end comes back there, not below what others have added since', () => {
  const model = new TextViewDocumentModel('milk and eggs');
  edit(model, insert(0, 'Buy '));
  edit(model, { from: 12, to: 17, expectedText: ' eggs', insert: '' });
  model.replaceContent('Buy  milk and'); // a formatter
  model.applyLocalEdits(model.revision, [{ from: 9, to: 13, expectedText: ' and', insert: '' }], 'later');
  // Eight characters are added behind "milk", right where the deleted " and" stood. The kept steps
  // are lengthened by these 8, so " and" returns before the line break instead of behind "-
  // bread".
  model.replaceContent('Buy  milk\n- bread');
  const shown = [];
  while (model.moveHistory('undo')) shown.push(model.readSnapshot().content);
  expect(shown).toEqual(['Buy  milk and\n- bread', ' milk and eggs\n- bread']);
  while (model.moveHistory('redo'));
  expect(model.readSnapshot().content).toBe('Buy  milk\n- bread');
});

test('words that somebody has taken back can be redone, also after a program has changed others', () => {
  const model = new TextViewDocumentModel('one\r\ntwo\r\nthree\n');
  edit(model, insert(3, ' and a half'));
  // The first insertion has 11 letters, which moves the line break from 3 to 14. Its own group
  // makes this a second step to redo.
  model.applyLocalEdits(model.revision, [{ from: 14, to: 15, expectedText: '\n', insert: ', ' }], 'later');
  while (model.moveHistory('undo'));
  // A new step would normally empty the redo list. Here the two undone steps are carried over to
  // the new text, and the replacement itself can be undone: the third undo below takes it back.
  model.replaceContent('zero\r\none\r\ntwo\r\n3\n');
  const shown = [];
  for (const step of ['redo', 'redo', 'undo', 'undo', 'undo', 'redo'] as const) {
    model.moveHistory(step);
    shown.push(model.readSnapshot().content);
  }
  expect(shown).toEqual([
    'zero\r\none and a half\r\ntwo\r\n3\n',
    'zero\r\none and a half, two\r\n3\n',
    'zero\r\none and a half\r\ntwo\r\n3\n',
    'zero\r\none\r\ntwo\r\n3\n',
    'one\r\ntwo\r\nthree\n',
    'zero\r\none\r\ntwo\r\n3\n',
  ]);
});

test('redo skips what a program has brought back itself, and goes on behind it', () => {
  const model = new TextViewDocumentModel('one\n}\n');
  model.applyLocalEdits(model.revision, [insert(4, 'two\n')], 'earlier');
  model.applyLocalEdits(model.revision, [insert(8, 'three\n')], 'later');
  while (model.moveHistory('undo'));
  // "two" is already in the new text, so its step is passed over and the first redo adds "three".
  // Redoing both would write "two" a second time.
  model.replaceContent('zero {\n}\none\ntwo\n}\n');
  expect(model.moveHistory('redo')).toBe(true);
  expect(model.readSnapshot().content).toBe('zero {\n}\none\ntwo\nthree\n}\n');
  expect(model.moveHistory('redo')).toBe(false);
});

test('undo goes on past what a formatter does after every save', () => {
  const model = new TextViewDocumentModel('');
  const format = () => model.replaceContent(model.readSnapshot().content.replace(/ *;?\s*$/, ';\n'));
  edit(model, insert(0, 'a '));
  format();
  model.applyLocalEdits(model.revision, [insert(1, 'b')], 'later');
  const shown = [];
  // The formatter runs before each undo. If its work were a step, undo would bring back "a ", the
  // next run would make "a;\n" of it again, and the loop would not end.
  for (format(); model.moveHistory('undo'); format()) shown.push(model.readSnapshot().content);
  expect(shown).toEqual(['a;\n', ';\n']);
});

test('what nobody has typed over is replaced without a trace', () => {
  const model = new TextViewDocumentModel('old');
  model.replaceContent('new');
  expect(model.moveHistory('undo')).toBe(false);
});

test('the history has a limit, and the last steps are kept', () => {
  const model = new TextViewDocumentModel('');
  for (let step = 0; step < 230; step += 1)
    model.applyLocalEdits(model.revision, [insert(0, 'x')], `${step}`);
  const large = 'y'.repeat(5 * 1024 * 1024);
  // An insertion adds two bytes a letter to the estimate, here 10 MiB, but undoing it needs just a
  // range to delete. Once the history is measured, such a step turns out small and need not push
  // out the older ones.
  model.applyLocalEdits(model.revision, [insert(0, large)], 'large');
  model.applyLocalEdits(model.revision, [insert(0, large)], 'larger');
  let steps = 0;
  while (model.moveHistory('undo')) steps += 1;
  // Trimming goes down to four fifths of the policy's limit, and new steps follow, so the test
  // asks for a range, not an exact number.
  expect(steps).toBeGreaterThan(150);
  expect(steps).toBeLessThanOrEqual(200);
});

test('after a long day undo still takes back whole words', () => {
  const model = new TextViewDocumentModel('');
  const view = {
    state: model.createViewState([]),
    // The model reads its text from `view.state` while a view is attached, so the state has to be
    // the new one before acceptTransactions records the change and checks the limit.
    update: (transactions: readonly Transaction[]) => void (view.state = transactions.at(-1)!.state),
    dispatch: (transaction: Transaction) => model.acceptTransactions([transaction], view as never),
  };
  model.attachView(view as never);
  const type = (text: string, userEvent: string) =>
    view.dispatch(view.state.update({ changes: { from: view.state.doc.length, insert: text }, userEvent }));
  // The library joins typing and deleting, but not a plain "input", so each line break is a step
  // and the history is trimmed on the way.
  for (let step = 0; step < 450; step += 1) type('\n', 'input');
  // These letters join into one step only if the history is not rebuilt between them, hence the
  // room that trimming leaves. The trim() below ignores the line breaks.
  for (const letter of 'word') type(letter, 'input.type');
  model.moveHistory('undo');
  expect(view.state.doc.toString().trim()).toBe('');
});

test('without input only storage changes the text', () => {
  const model = new TextViewDocumentModel('a');
  edit(model, insert(1, 'b'));
  model.setInputEnabled(false);
  expect([edit(model, insert(0, 'x')), model.moveHistory('undo')]).toEqual([false, false]);
  // The update carries the mark of storage, which the filter lets through even when input is off.
  expect(model.replaceContent('c').content).toBe('c');
  model.dispose();
  expect(() => model.readSnapshot()).toThrow('retired');
});
