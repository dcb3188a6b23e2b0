/*
 * Compares the Markdown written for pieces of HTML with the exact text expected, from web pages,
 * chats, code editors and word processors.
 */
import { expect, test } from 'vitest';
import { writeHtmlAsMarkdown } from './html-to-markdown.ts';

// Null is expected where the HTML only colours the source of a document. A cell over two columns
// leaves an empty one behind it, so that the lines below keep their columns. Signs are escaped
// only where they would format something: '*x*' is, '2 * 3' is not. Styles count more than tags: a
// b element with normal weight is not bold, a span with 700 is. Paragraphs with an mso-list style
// become items, and the bullet in their text is dropped.
test.each([
  // pages of the web
  ['See <a href="https://a.b/c d">the <b>page</b></a>.', 'See [the **page**](https://a.b/c%20d).'],
  ['a<sup><a href="https://a.b/#1">[1]</a></sup>', 'a[\\[1\\]](https://a.b/#1)'],
  ['<b>a<i>b</i></b><b> c </b>d', '**a*b* c** d'],
  ['<h2><b>Head</b></h2><p>one<br>two</p><hr>', '## Head\n\none\ntwo\n\n---'],
  ['<ul><li>a<ol><li>b</li></ol></li><li><p>c</p><p>d</p></li></ul>', '- a\n  1. b\n- c\n\n  d'],
  ['<blockquote><p>a</p><p>b</p></blockquote>', '> a\n>\n> b'],
  [
    'x<pre><div>JS <button>Copy</button></div><code class="language-js">a\n  b</code></pre>',
    'x\n\n```js\na\n  b\n```',
  ],
  ['<p>x</p><table><tr><td>a<td>b|c</table>', 'x\n\n| a | b\\|c |\n| --- | --- |'],
  [
    '<table><tr><td colspan=2>a<td>b<tr><td>c<td>d<td>e</table>',
    '| a |  | b |\n| --- | --- | --- |\n| c | d | e |',
  ],
  ['<img src="https://a.b/c.png" alt="d"><img src="data:,">', '![d](https://a.b/c.png)'],
  ['<ul><h3>a</h3><li>b</li>c <b>d</b></ul>', '### a\n\n- b\n\nc **d**'],
  ['<span style="white-space: pre-wrap">a <b>b</b>\nc</span>', 'a **b**\nc'], // a message of a chat
  // what only looks like markdown
  ['<p>1. 2 * 3 *x* _y_ a_b</p>', '1\\. 2 * 3 \\*x\\* \\_y\\_ a_b'],
  ['<a href="javascript:alert(1)">a</a><script>b</script><style>c</style>', 'a'],
  // the source of a document, from an editor that colours it
  ['<meta><div style="white-space: pre;"><div><b># a</b></div></div>', null],
  // word processors
  ['<b style="font-weight:normal"><p><span style="font-weight:700">a</span> b</p></b>', '**a** b'],
  ['<ul><li>a</li><ul><li>b</li></ul></ul>', '- a\n  - b'],
  [
    `<p style="mso-list:l0 level1 lfo1"><span style="mso-list:Ignore">·<span>&nbsp; </span></span>a</p>
     <p style="mso-list:l0 level1 lfo1"><span style="mso-list:Ignore">·</span><b>b</b></p>`,
    '- a\n- **b**',
  ],
])('what other programs show as %j is written as %j', (html, markdown) => {
  expect(writeHtmlAsMarkdown(html)).toBe(markdown);
});
