/*
 * Runs the edits of an HTML page from its source to its source again. A small driver parses a page
 * once, compiles each operation against the current editor state and applies it, so the tables
 * hold only source, operations and expected source. Other tables pin down what is refused and
 * which message says so, which elements become targets, and when a page has none. The rest covers
 * how places survive line breaks and earlier insertions, and how a picture is named relative to a
 * page.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { compileHtmlEdit, readHtmlTarget, type HtmlEditOperation } from './compile-edit.ts';
import { imageSourceReference, isSafeImageReference } from './image-reference.ts';
import { parseHtmlSource } from './source-index.ts';

/** Edits the last element of the page that can be edited. */
function edit(source: string, ...operations: readonly HtmlEditOperation[]): string {
  // Parsed only once: the places in the target stay those of the first source, and `changes`
  // carries them forward. Targets stand in document order, so the last of nested ones is the
  // innermost.
  const target = [...parseHtmlSource(source, 'page.html').targets.values()].at(-1)!;
  let state = EditorState.create({ doc: source });
  // Empty, but as long as the document, so that the first transaction can be composed onto it.
  let changes = state.changes();
  for (const operation of operations) {
    const made = compileHtmlEdit(target, changes, state, operation);
    // Null means that the source already says so; state and changes then stay as they are.
    if (!made) continue;
    // An edit names the text it replaces; a range that has slipped shows here, before it is
    // applied.
    expect(state.sliceDoc(made.from, made.to)).toBe(made.expectedText);
    const transaction = state.update({ changes: made });
    // The earlier changes come first: each set must begin with the document that the one before it
    // ends with.
    changes = changes.compose(transaction.changes);
    state = transaction.state;
  }
  return state.doc.toString();
}
const text = (value: string) => ({ kind: 'text', value }) as const;
const attribute = (name: 'src' | 'alt', value: string) => ({ kind: 'attribute', name, value }) as const;
const color = (value: string) => ({ kind: 'style', property: 'color', value }) as const;
const size = (value: string) => ({ kind: 'style', property: 'font-size', value }) as const;

// What an operation does not touch keeps its spelling: an "s" typed behind `Salt &amp; sea` is
// inserted alone and the reference stays. Taking the "a" from `<pre>a\nb</pre>` leaves a line
// break first, which the parser would drop, so another is put before it; the next edit then counts
// from behind that one. In `<img src=a/>` the slash belongs to the bare value, so `alt` goes
// behind it, while in `<img src="a.png"/>` it goes before the slash. Removing the last declaration
// leaves an empty `style`.
test.each<[string, readonly HtmlEditOperation[], string]>([
  ['<p>\n  Salt &amp; sea\n</p>', [text('Salt & sea')], '<p>\n  Salt &amp; sea\n</p>'],
  ['<p>\n  Salt &amp; sea\n</p>', [text('Salt & seas')], '<p>\n  Salt &amp; seas\n</p>'],
  ['<p></p>', [text('one'), text('one\ntwo'), size('2em')], '<p style="font-size: 2em">one<br>two</p>'],
  ['<pre>a</pre>', [text('a\nb')], '<pre>a\nb</pre>'],
  ['<pre>\na\n b</pre>', [text('ab\n b')], '<pre>\nab\n b</pre>'],
  ['<pre>a\nb</pre>', [text('\nb'), text('\nbc')], '<pre>\n\nbc</pre>'], // the first line break is not seen
  ["<p style='color:red'>", [color('blue')], "<p style='color:blue'>"],
  ["<p style='color:red'>", [size('18px')], "<p style='color:red; font-size: 18px'>"],
  [
    '<p style="color: red /* ours */ ; margin:0">',
    [color('blue')],
    '<p style="color: blue /* ours */ ; margin:0">',
  ],
  ['<p style="color:red; margin:0">', [color('')], '<p style="margin:0">'],
  ['<p style="color:red">', [color('')], '<p style="">'],
  [
    '<table><tr><td STYLE = "color:red">x</table>',
    [color('blue')],
    '<table><tr><td STYLE = "color:blue">x</table>',
  ],
  ['<img src="a.png"/>', [attribute('alt', 'A "b"')], '<img src="a.png" alt="A &quot;b&quot;"/>'],
  ['<img src=a/>', [attribute('alt', 'b')], '<img src=a/ alt="b">'],
  ['<img alt=old src="a.png">', [attribute('alt', 'new')], '<img alt="new" src="a.png">'],
  ['<img src="a.png">', [attribute('alt', '')], '<img src="a.png" alt="">'],
])('%j with %j becomes %j', (source, operations, expected) => {
  expect(edit(source, ...operations)).toBe(expected);
});

// `invalid` is about the value, such as the semicolon in `1;x` that would end the declaration;
// `unsupported` is about the source, such as two declarations of one color. The stray `<body>`
// leaves no element within the paragraph, yet rewriting the text would lose its tag.
test.each<[string, HtmlEditOperation, string]>([
  ['<p>one<body class="dark"> two</p>', text('one two'), 'unsupported'],
  ['<p><b>one</b><!-- mine --></p>', size('1;x'), 'invalid'],
  ['<p style="color:red !important">', color('blue'), 'unsupported'],
  ['<p style="color:red; color:blue">', color('green'), 'unsupported'],
  ['<p>', color('url(x)'), 'invalid'],
  ['<picture><img src="a.png"></picture>', attribute('alt', 'b'), 'unsupported'],
  ['<img src="a.png">', attribute('src', 'https://example.com/a.png'), 'invalid'],
])('%j refuses %j', (source, operation, message) => {
  expect(() => edit(source, operation)).toThrow(message);
});

// The link within `svg` and the `option` within `select` get no id, and ids are counted over
// accepted elements only, so they leave no gap. The picture is a target that can be styled, but
// its `srcset` keeps its source from being exchanged.
test('what can be edited is found in its order, and nothing in what the page does not show', () => {
  const { targets, editable, baseHref } = parseHtmlSource(
    '<base href="sub/"><p>a<br>b<p><span>c</span> d<svg><a>e</a></svg><select><option>f</select><img src=g srcset=h>',
    'page.htm',
  );
  expect({ editable, baseHref }).toEqual({ editable: true, baseHref: 'sub/' });
  expect(
    [...targets.values()].map(({ id, tag, textEditable, image }) => [id, tag, textEditable, image]),
  ).toEqual([
    ['t0', 'p', false, false], // it has no end of its own
    ['t1', 'p', false, false],
    ['t2', 'span', true, false],
    ['t3', 'img', false, false],
  ]);
});

// The limits are 256 levels and 12,000 nodes. The document, `html`, `head` and `body` count as
// nodes too, so 12,000 empty elements are already four too many.
test.each([
  ['an ending of another kind', 'page.xhtml', '<p>a</p>'],
  ['marks of a template', 'page.html', '<p>{{ a }}</p>'],
  ['another encoding', 'page.html', '<meta content="text/html; charset=iso-8859-1"><p>a</p>'],
  ['elements too deep', 'page.html', `${'<i>'.repeat(300)}a`],
  ['too many elements', 'page.html', '<i></i>'.repeat(12_000)],
])('a page with %s is edited as source', (_, path, source) => {
  expect(parseHtmlSource(source, path)).toMatchObject({ editable: false, targets: new Map() });
});

// The editor counts any line break as one place, so the paragraph begins at 20 in both texts,
// though the CR would make it 21 in the plain string.
test('a page in UTF-8 that a text has CR LF in keeps its places', () => {
  const [target] = parseHtmlSource('<meta charset=UTF8>\n<p>a</p>', 'a.html').targets.values();
  expect(
    readHtmlTarget(target!, null, EditorState.create({ doc: '<meta charset=UTF8>\r\n<p>a</p>' })).text,
  ).toBe('a');
});

// The start moves from 0 to 2 with the spaces put before it; if it stayed at 0, the opening would
// read as spaces and tag together.
test('an element that a program indents is found again', () => {
  const [target] = parseHtmlSource('<p>a</p>', 'a.html').targets.values();
  const { changes, state } = EditorState.create({ doc: '<p>a</p>' }).update({
    changes: { from: 0, insert: '  ' },
  });
  expect(readHtmlTarget(target!, changes, state).opening).toBe('<p>');
});

// With the base `sub/` the way starts in `site/sub`, shares `site` with the picture and needs one
// step up. The bases `/` and `../` both lead above the folder of the page and are refused, as is
// another origin.
test.each([
  ['site/page.html', 'site/image-1.png', null, 'image-1.png'],
  ['site/page.html', 'site/image-1.png', 'sub/', '../image-1.png'],
  ['a b/page.html', 'a b/100 %.png', null, '100%20%25.png'],
  ['site/page.html', 'site/image-1.png', 'https://example.com/', null],
  ['site/page.html', 'site/image-1.png', '/', null],
  ['site/page.html', 'site/image-1.png', '../', null],
])('in %s with the base %j, %s is %j', (page, picture, base, expected) => {
  if (expected === null) expect(() => imageSourceReference(page, picture, base)).toThrow('unsupported-base');
  else expect(imageSourceReference(page, picture, base)).toBe(expected);
});

// Plain `..` is allowed, since references to a folder above are written so; its encoded form is
// refused, because browsers read `%2e%2E` as the same step.
test.each([
  ['../img/a.png', true],
  ['a b.png', false],
  ['/a.png', false],
  ['data:a', false],
  ['%2e%2E/a.png', false],
  ['a.png?b', false],
])('%j may be the source of a picture: %j', (value, isSafe) => {
  expect(isSafeImageReference(value)).toBe(isSafe);
});
