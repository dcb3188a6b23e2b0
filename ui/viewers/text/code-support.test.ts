/*
 * Pins down, in tables of cases, how a code language is chosen, where indentation guides fall, and
 * which indent unit a text or an empty file gets.
 */
import { indentUnit } from '@codemirror/language';
import { EditorState, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { getIndentGuideCharacterOffsets } from './code-indent-guides.ts';
import { resolveCodeLanguageKey } from './code-language-support.ts';
import { findIndentUnit, indentLikeText } from './indent-unit.ts';

// The last two names have no dot and hence no ending, so even 'html' as a whole name is plain
// text.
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

// Three spaces with unit 4 fill no whole level and get no guide.
test.each([
  ['        x', 4, 4, [0, 4]],
  ['\tx', 2, 4, [0]],
  ['  \tx', 2, 4, [0, 2]],
  ['   ', 4, 4, []],
  ['x', 4, 4, []],
])('guides of %j', (line, unit, tabSize, offsets) => {
  expect(getIndentGuideCharacterOffsets(line, unit, tabSize)).toEqual(offsets);
});

// Neither the continuation line indented by ten spaces nor the single space before each comment
// asterisk may decide the unit.
test.each([
  ['    ', 'def f(a,\n          b):\n    if a:\n        return b\n\nclass C:\n    pass'],
  ['\t', 'all:\n\techo hi'],
  ['  ', '/**\n * Doubles it.\n */\nfunction f(a) {\n  return 2 * a;\n}'],
  ['  ', ''],
])('%j indents %j', (unit, text) => {
  expect(findIndentUnit(Text.of(text.split('\n')))).toBe(unit);
});

test.each([
  ['Makefile', '\t'],
  ['new.py', '    '],
  ['new.ts', '  '],
])('an empty %s begins with %j, and goes on like what is pasted into it', (name, usual) => {
  const empty = EditorState.create({ extensions: indentLikeText(name) });
  expect(empty.facet(indentUnit)).toBe(usual);
  // Three spaces match none of the usual units above, so this result can only come from the
  // inserted text.
  const pasted = empty.update({ changes: { from: 0, insert: 'a:\n   b\n' } }).state;
  expect(pasted.facet(indentUnit)).toBe('   ');
});
