/*
 * Checks which formulas the markdown parser finds, without an editor on the page. `findFormulas`
 * reads a text to its end and returns the TeX of each inline or block formula in order.
 */
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguageExtension } from '../../editor/language.ts';
import { getMarkdownFeatureComposition } from '../../plans/feature-composition.ts';
import { getMarkdownElementsInRange } from '../../syntax/collect-elements.ts';

function findFormulas(doc: string): readonly string[] {
  const created = EditorState.create({
    doc,
    extensions: markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm')),
  });
  // A new state may hold a tree for only part of the text, so parsing is pushed to the end, for at
  // most five seconds.
  ensureSyntaxTree(created, doc.length, 5000);
  const { state } = created.update({}); // it takes what has been read since
  return getMarkdownElementsInRange(state, 0, doc.length).flatMap((element) =>
    element.kind === 'mathInline' || element.kind === 'mathBlock' ? [element.blockData.source] : [],
  );
}

// The text comes first, then the formulas expected in it, if any. In `$5-$10` the second dollar is
// followed by a digit, so it closes nothing.
test.each<readonly [string, ...string[]]>([
  ['Costs $5-$10 today'],
  ['$20/$40, $5M-$10M, from $5 (now) to $7'],
  ['US$5 and $6, then $x$', 'x'],
  ['$x$', 'x'],
  ['$ x$'],
  ['$x $'],
  ['\\$x$'],
  ['\\\\$x$', 'x'],
  ['a $$x$$ b'],
  ['a $$x$ b', 'x'],
  ['a $x$ b $y$', 'x', 'y'],
  ['$a_b$ and **$c*d$**', 'a_b', 'c*d'],
  ['$a<b$ or $b>c$', 'a<b', 'b>c'],
  ['`$x$` <b title="$x$"> https://a.b/$x$'],
  ['echo $A `b$` and $c'],
  ['$x\ny$'],
  ['$$\na\n\n- b\n$$\n\n$c$', 'a\n- b', 'c'],
  ['text\n$$\r\na\r\n$$\r\nmore', 'a'],
  ['> - $$\n>   a\n>   b\n>   $$\n\n$c$', 'a\nb', 'c'],
  ['```\n$$\na\n$$\n```'],
  ['    $$\n    a\n    $$'],
])('finds the formulas in %j', (doc, ...formulas) => {
  expect(findFormulas(doc)).toEqual(formulas);
});

// The heading ends the open block. Its `a` is still listed, because elements are collected before
// `compile` turns down what isn't closed.
test('a formula that nobody has closed takes no more than its section', () => {
  expect(findFormulas('$$\na\n\n# Next\n\n$b$')).toEqual(['a', 'b']);
});
