import { expect, test } from 'vitest';
import { getDelimitedTableDelimiter, getDocumentLabel } from './document-description.ts';
import { resolveEditorAccess } from './editor-access.ts';
import { formatJson } from './text/format-json.ts';
import type { EditorDocument } from './viewer-contract.ts';
import { resolveEditorViewer } from './viewer-registry.ts';

const file = (name: string, fields: Partial<EditorDocument> = {}): EditorDocument => ({
  path: name,
  name,
  type: 'file',
  sourceKind: 'local',
  ...fields,
});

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

test.each([
  [
    '{"b":[1e400,9007199254740993],"b":{},"a":"{\\",[ "}',
    '{\n  "b": [\n    1e400,\n    9007199254740993\n  ],\n  "b": {},\n  "a": "{\\",[ "\n}',
  ],
  ['[1', '[1'],
  ['{"a":1}\n{"a":2}', '{"a":1}\n{"a":2}'],
  [' \n', ' \n'],
])('%j is laid out without another change', (text, formatted) => {
  expect(formatJson(text)).toBe(formatted);
});

test('a document is described by its name, and failing that by its type', () => {
  expect(['a.tar.gz', '.env', 'a.'].map((name) => getDocumentLabel(file(name)))).toEqual([
    'GZ',
    'FILE',
    'FILE',
  ]);
  const tabbed = file('a.csv', { mimeType: 'Text/Tab-separated-values; header' });
  expect([file('A.TSV'), tabbed, file('a.csv')].map(getDelimitedTableDelimiter)).toEqual(['\t', '\t', ',']);
});
