/*
 * Checks without a browser which HTML in a text counts as whole and is drawn, which styles remain,
 * how long awkward input takes, and where named anchors lead. Texts are parsed to their end first,
 * and the plans made from that state are turned back into pieces of source that are easy to
 * compare.
 */
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { markdownLanguageExtension } from '../../editor/language.ts';
import { getMarkdownFeatureComposition } from '../../plans/feature-composition.ts';
import { getMarkdownPlansInRange } from '../../plans/plans-in-range.ts';
import { readSafeStyle } from '../../safety/style-policy.ts';
import { getMarkdownInlineHtmlAnchors } from './html-anchors.ts';

function read(doc: string): EditorState {
  const extensions = markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm'));
  const state = EditorState.create({ doc, extensions });
  ensureSyntaxTree(state, doc.length, Infinity);
  // The parse moved on behind the state, which still holds its earlier tree; an empty update
  // yields a state with the finished one.
  return state.update({}).state;
}

/** The pieces of HTML that are drawn; those that are shown as they were typed stand in brackets. */
function list(doc: string): readonly string[] {
  return getMarkdownPlansInRange(read(doc), 0, doc.length)
    .filter(({ element }) => /html/i.test(element.kind))
    .map(({ element: { from, to }, plan }) => {
      const source = doc.slice(from, to);
      return plan.presentation === 'visibleSource' ? `[${source}]` : source;
    });
}

// Each text comes with the pieces expected from it, in order. Code yields none, whether indented
// by four spaces or put in backticks, and in a quote the piece keeps the ">" of its inner lines,
// since it is cut from the document.
test.each([
  ['<p>a</p>\nb\n\nc', ['<p>a</p>\nb']],
  ['<div>\n\n<p>a</p>\n\n</div>\n\n<p>b</p>', ['<div>\n\n<p>a</p>\n\n</div>', '<p>b</p>']],
  // What nobody closes concerns nothing else.
  ['<div>\n\n<p>a</p>\n\nb\n\n</div>', ['[<div>]', '<p>a</p>', '[</div>]']],
  ['a\n<img src="a.png">\n*b*', ['<img src="a.png">']],
  [
    '<a href="b"><img src="a.png"></a> <img src="c.png" />\n*b*',
    ['<a href="b"><img src="a.png"></a> <img src="c.png" />'],
  ],
  ['a <img src="a.png"> b', ['<img src="a.png">']],
  ['a `<b>x</b>` <b>*c*</b> <i>d <u>e</i>', ['<b>*c*</b>', '<i>d <u>e</i>']],
  ['    <p>a</p>', []],
  ['> <p>\n> a</p>', ['<p>\n> a</p>']],
  // A browser would mend these.
  ['<p>a<p>b</p></p>', ['[<p>a<p>b</p></p>]']],
  ['<table>a<tr><td>b</td></tr></table>', ['[<table>a<tr><td>b</td></tr></table>]']],
  ['<p class="a" CLASS="b">c</p>', ['[<p class="a" CLASS="b">c</p>]']],
  ['<p>a</p\n\nb', ['[<p>a</p]']],
  ['<constructor>a</constructor>\n\n<!-- b -->', ['[<constructor>a</constructor>]', '[<!-- b -->]']],
])('in %j, what is whole is drawn', (doc, pieces) => {
  expect(list(doc)).toEqual(pieces);
});

// Declarations are judged one by one: of a negative margin, a padding and a width of 1025px, the
// padding alone is kept.
test.each([
  ['COLOR: Red; position: fixed', 'color: red'],
  ['color: var(--a, #333); background: var(--a)', 'color: var(--a, #333)'],
  ['border: 1px solid rgb(0, 0, 0)', 'border: 1px solid rgb(0 , 0 , 0)'],
  ['margin: -4px; padding: 4px 8px; width: 1025px', 'padding: 4px 8px'],
  [String.raw`background: \75 rl(//a); width: calc(9px)`, ''],
  ['font-size: larger; line-height: 0', 'font-size: min(1.2em, 4rem); line-height: max(0px, 1.2em)'],
])('of the style %j, what is harmless stays', (style, safe) => {
  expect(readSafeStyle(style, true).text).toBe(safe);
});

// Mostly beginnings that never end. Were each of them to search the rest of the text again, the
// time would grow with the square of the length.
test.each([
  ' ',
  'a ',
  'a = ',
  'a\n',
  '<',
  '<a ',
  '<a b="',
  "<a b='",
  '<a b=',
  '<!--',
  '<?',
  '<p>',
  '</p>',
  '<img ',
  '<table>a',
  '/ ',
])('a text that goes on with %j holds up nobody', (piece) => {
  const start = performance.now();
  // Every text is about 100,000 characters long, whatever the piece: "<table>a" has 8 and is
  // repeated 12,500 times.
  list(`<p ${piece.repeat(100_000 / piece.length)}`);
  expect(performance.now() - start).toBeLessThan(10_000); // on a busy machine, where it takes some milliseconds otherwise
});

test('a name leads to the first tag that has it', () => {
  // The second "x" is passed over and "y" is code, not a tag. The tag with "z" starts at offset
  // 58, counted from the beginning of the document and not of its heading.
  const state = read('a <a id="x"></a> b\n\n`<a id="y"></a>`\n\n# c <b id="x">d</b> <b id="z">e</b>');
  expect([...getMarkdownInlineHtmlAnchors(state)]).toEqual([
    ['x', 2],
    ['z', 58],
  ]);
});
