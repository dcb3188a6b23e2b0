import { expect, test } from 'vitest';
import { getIndentGuideCharacterOffsets } from './code-indent-guides.ts';
import { resolveCodeLanguageKey } from './code-language-support.ts';

test.each([
  [null, 'App.TSX', 'tsx'],
  ['typescript', 'app.tsx', 'tsx'],
  ['javascript', 'app.tsx', 'javascript'],
  ['typescript', 'app.jsx', 'typescript'],
  [null, 'rows.jsonl', 'json'],
  ['unknown', 'drawing.svg', 'xml'],
  [null, 'Makefile', 'plaintext'],
  [null, 'html', 'plaintext'],
])('%s in %s is %s', (declared, name, key) => {
  expect(resolveCodeLanguageKey(declared, name)).toBe(key);
});

test.each([
  ['        x', 4, 4, [0, 4]],
  ['\tx', 2, 4, [0]],
  ['  \tx', 2, 4, [0, 2]],
  ['   ', 4, 4, []],
  ['x', 4, 4, []],
])('guides of %j', (line, unit, tabSize, offsets) => {
  expect(getIndentGuideCharacterOffsets(line, unit, tabSize)).toEqual(offsets);
});
