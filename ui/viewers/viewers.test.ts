/*
 * Checks three things around text viewers: when a document may be edited, that laying out JSON
 * changes nothing but white space, and that one-line JSON shown in several lines is saved in its
 * first form. The model tests edit through applyLocalEdits and compare what readSnapshot would
 * save.
 */
import { expect, test } from 'vitest';
import { resolveEditorAccess } from './editor-access.ts';
import { TextViewDocumentModel } from '../documents/models/text-view-document-model.ts';
import { formatJson, layOutOneLineJson } from './text/format-json.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveEditorViewer } from './viewer-registry.ts';

const file = (name: string, fields: Partial<EditorDocument> = {}): EditorDocument => ({
  path: name,
  name,
  type: 'file',
  sourceKind: 'local',
  ...fields,
});

// An empty text with a version counts as whole. Without a version the text may be cut, and null
// content stays read-only even with one.
test.each([
  ['a whole text', { content: '', version: 'v1' }, 'editable'],
  ['a text that may be cut', { content: 'beginning' }, 'read-only'],
  ['no text', { content: null, version: 'v1' }, 'read-only'],
])('a document with %s is %s', (_, fields, kind) => {
  const document = file('a.md', fields);
  const access = resolveEditorAccess({
    ...resolveEditorViewer(document),
    document,
    content: document.content ?? '',
    persistenceAvailable: true,
  });
  expect(access.kind).toBe(kind);
});

// The first row would not survive JSON.parse and stringify: 1e400 becomes Infinity,
// 9007199254740993 is rounded, and the second "b" replaces the first. The other rows come back
// untouched: broken text, one record per line, blanks, and 5000 nested brackets.
test.each([
  [
    '{"b":[1e400,9007199254740993],"b":{},"a":"{\\",[ "}',
    '{\n  "b": [\n    1e400,\n    9007199254740993\n  ],\n  "b": {},\n  "a": "{\\",[ "\n}',
  ],
  ['[1', '[1'],
  ['{"a":1}\n{"a":2}', '{"a":1}\n{"a":2}'],
  [' \n', ' \n'],
  ['['.repeat(5000) + ']'.repeat(5000), '['.repeat(5000) + ']'.repeat(5000)],
])('%j is laid out without another change', (text, formatted) => {
  expect(formatJson(text)).toBe(formatted);
});

test.each([
  `{"name":"a:b, c","list":[1,2,{}],"text":"${'word '.repeat(20)}"}`,
  `{"name": "a:b, c", "list": [1, 2, {}], "text": "${'word '.repeat(20)}"}\n`,
])('JSON in one line is edited in lines and saved in one: %s', (content) => {
  const model = new TextViewDocumentModel(content, layOutOneLineJson);
  const { doc } = model.editorState;
  expect(doc.line(2).text).toBe('  "name": "a:b, c",');
  expect(model.readSnapshot().content).toBe(content);
  // Reads the revision at each call, so the second edit builds on the state after the first.
  const edit = (from: number, expectedText: string, insert: string) =>
    model.applyLocalEdits(
      model.revision,
      [{ from, to: from + expectedText.length, expectedText, insert }],
      'one',
    );
  const name = doc.toString().indexOf('a:b');
  edit(name, 'a', 'A');
  expect(model.readSnapshot().content).toBe(content.replace('a:b', 'A:b'));
  // The character before the name is its opening quote.
  edit(name - 1, '"', ''); // no JSON any more, and nothing of it is lost
  expect(model.readSnapshot().content).toBe(model.editorState.doc.toString());
});

test('who mends a long line that was no JSON changes nothing else in it', () => {
  // The spacing after the two colons differs on purpose, so any new layout on saving would show.
  const broken = `{"a": 1,"text":"${'word '.repeat(20)}"`;
  const model = new TextViewDocumentModel(broken, layOutOneLineJson);
  const end = { from: broken.length, to: broken.length, expectedText: '', insert: '}' };
  model.applyLocalEdits(model.revision, [end], 'one');
  expect(model.readSnapshot().content).toBe(`${broken}}`);
});
