/*
 * Drives the structured model with a one-field JSON note through edits, undo, redo and texts from
 * elsewhere. The helpers go through the model's real path: `open` parses, `write` edits a copy of
 * the present document, and the serializer puts fields it does not know back in. Most checks read
 * the text again, since that is what must survive.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { StructuredDocumentModel } from './structured-document-model.ts';
import { writeFields } from './unknown-fields.ts';

interface Note {
  readonly text: string;
}

const EMPTY: Note = { text: '' };

function parse(content: string) {
  try {
    return { document: JSON.parse(content) as Note, error: null };
  } catch (error) {
    return { document: EMPTY, error: String(error) };
  }
}
const serialize = (note: Note): string =>
  `${JSON.stringify(writeFields({ text: note.text }, note), null, 2)}\n`;
const open = (content: string) => new StructuredDocumentModel('note', content, parse, serialize);
/**
 * Spreading the present document carries unknown fields such as `colour` into the edit; a fresh
 * note would lose them.
 */
const write = (model: StructuredDocumentModel<Note>, text: string, step?: string): boolean =>
  model.edit({ ...model.getSnapshot().document, text }, step);

afterEach(() => void vi.restoreAllMocks());

test.each([
  ['a missing comma', '{"text":"a" "more":1}'],
  ['conflict marks', '<<<<<<< HEAD\n{"text":"a"}\n=======\n'],
  ['more levels than can be written', `{"text":"a","deep":${'['.repeat(10_000)}${']'.repeat(10_000)}}`],
])('a text with %s stays until a person resets it, and comes back with undo', (_, broken) => {
  const model = open(broken);
  // For the deeply nested text, the error may come from the model's trial serialization instead of
  // from `parse`.
  expect(model.getSnapshot().error).not.toBeNull();
  expect(write(model, 'b')).toBe(false);
  expect(model.readSnapshot().content).toBe(broken);

  expect(model.reset(EMPTY)).toBe(true);
  expect(model.getSnapshot()).toMatchObject({ error: null, document: EMPTY });
  expect(model.undo()).toBe(true);
  expect(model.readSnapshot().content).toBe(broken);
});

test('undo does not put an old document over a text that came from elsewhere and cannot be read', () => {
  const model = open('{"text":"a"}');
  write(model, 'b');
  // The replacement is itself a step in the history, so there is something to undo; it is the
  // unreadable present text that forbids it.
  model.replaceContent('<<<<<<< HEAD');
  expect(model.undo()).toBe(false);
  expect(model.readSnapshot().content).toBe('<<<<<<< HEAD');
});

test('what somebody has taken back can be redone, also after a program has changed something else', () => {
  const model = open('{"text":"a","colour":"red"}');
  write(model, 'ab');
  write(model, 'abc');
  // Leaves two states to redo, `ab` on top of `abc`, each with the text it was made from.
  while (model.undo());
  model.replaceContent('{"text":'); // half of it
  expect(model.redo()).toBe(false);
  // Here `ab` is already present, so merging the first state changes nothing. It is skipped, and
  // the same call goes on to `abc`, merged with the new colour.
  model.replaceContent('{"text":"ab","colour":"blue"}');
  expect(model.redo()).toBe(true);
  expect(JSON.parse(model.readSnapshot().content)).toEqual({ text: 'abc', colour: 'blue' });
  expect(model.redo()).toBe(false);
});

test('letters typed without a pause are one step, and never take an earlier one along', () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0);
  const model = open('{"text":"start"}');
  write(model, 'other step');
  // 300 letters exceed the 200 entries that the history keeps, so `start` could not come back if
  // each were a step. They come 100 ms apart, below the pause of 500 ms.
  for (let letters = 1; letters <= 300; letters += 1) {
    now.mockReturnValue(letters * 100);
    write(model, 'x'.repeat(letters), 'typing');
  }
  // The last letter came at 30,000 ms, so the same step name no longer joins this edit to the
  // typing.
  now.mockReturnValue(31_000);
  write(model, 'after a pause', 'typing');
  const seen = [];
  while (model.undo()) seen.push(model.getSnapshot().document.text);
  expect(seen).toEqual(['x'.repeat(300), 'other step', 'start']);
});

test('an edit keeps fields of a newer version, and the form of the text', () => {
  // Byte-order mark, CR LF, tabs and the lack of a final line break must all survive. The line
  // break within `text` is content and stays escaped, and `__proto__` must stay an ordinary field.
  const model = open('\uFEFF{\r\n\t"__proto__": 1,\r\n\t"text": "a\\nb",\r\n\t"colour": { "r": 1 }\r\n}');
  write(model, 'c\n  d');
  expect(model.readSnapshot().content).toBe(
    '\uFEFF{\r\n\t"text": "c\\n  d",\r\n\t"__proto__": 1,\r\n\t"colour": {\r\n\t\t"r": 1\r\n\t}\r\n}',
  );
});
