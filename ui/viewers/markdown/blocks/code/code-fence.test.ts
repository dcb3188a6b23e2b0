/*
 * Replaces the code inside a fenced block of a parsed Markdown text and compares the whole
 * resulting document, so a lost list indent or quote mark shows up as well as wrong code.
 */
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguageExtension } from '../../editor/language.ts';
import { getMarkdownFeatureComposition } from '../../plans/feature-composition.ts';
import { changeCode, readCodeFence } from './code-fence.ts';

function write(text: string, code: string): string {
  const extensions = markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm'));
  const state = EditorState.create({ doc: text, extensions });
  // Side 1 enters the node that begins at the first backtick, not one that ends there; the climb
  // below then starts inside the fence.
  let node = ensureSyntaxTree(state, text.length)!.resolveInner(text.indexOf('```'), 1);
  while (node.name !== 'FencedCode') node = node.parent!;
  return state
    .update({ changes: changeCode(readCodeFence(node, state.doc), code, state.doc) })
    .newDoc.toString();
}

// An empty line in a list item may lack the indent, so a letter put there must bring it: `b`
// becomes two spaces and `b`, or it would end the item. A fence that is merely indented passes no
// indent on to new lines.
test.each([
  [
    'a letter in an empty line',
    '- x\n\n  ```\n  a\n\n  c\n  ```',
    'a\nb\nc',
    '- x\n\n  ```\n  a\n  b\n  c\n  ```',
  ],
  ['an empty line that goes', '- x\n\n  ```\n\n  c\n  ```', 'c', '- x\n\n  ```\n  c\n  ```'],
  ['a new line behind the mark of an item', '- ```\n  a\n  ```', 'a\nb', '- ```\n  a\n  b\n  ```'],
  ['a letter in an indented block', '  ```\n\nb\n  ```', 'a\nb', '  ```\na\nb\n  ```'],
  ['a first line in an indented block', '  ```\n  ```', 'a', '  ```\na\n  ```'],
  ['a new line in a quote', '> ```\n> a\n> ```', 'a\nb', '> ```\n> a\n> b\n> ```'],
])('code stays in its list or quote: %s', (_, text, code, expected) => {
  expect(write(text, code)).toBe(expected);
});
