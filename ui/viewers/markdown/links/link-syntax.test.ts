/*
 * Feeds short texts to the link finders and compares what comes back, in order. The markdown cases
 * name the expected addresses, the wiki cases only the fields that matter to them. Both loops then
 * cut the text at the returned offsets, which ties these to the parsed values. The last test
 * filters a mixed list of addresses.
 */
import { expect, test } from 'vitest';
import { findMarkdownLinkTokens, findWikiLinkTokens, isExternalMarkdownHref } from './link-syntax.ts';

test.each([
  ['[a](b) and [c](d)', ['b', 'd']],
  ['![picture](a.png) [a](b "The (best) title") [c](<my file.md> \'T\')', ['b', 'my file.md']],
  [String.raw`\[no](a) [x\]y](b) [a [b] c](x)`, ['b']],
  ["[a](it's.md) [b](y)", ["it's.md", 'y']],
  ['[a](f(x).md) [b](my notes.md) [c](b"T")', ['f(x).md', 'my notes.md', 'b"T"']],
  ['[a](never closed\n[b](next) [](x) [ ](x) [a]() [a] (b) [a][b]', ['next']],
  ['[a\nb](c)', []],
])('the links in %j', (text, hrefs) => {
  const tokens = findMarkdownLinkTokens(text);
  expect(tokens.map(({ href }) => href)).toEqual(hrefs);
  for (const { from, to, labelFrom, labelTo, hrefFrom, hrefTo } of tokens) {
    // Fails as soon as one of the six offsets is off, since the title and white space stay in the
    // second piece.
    const pieces = [text.slice(labelFrom, labelTo), text.slice(hrefFrom, hrefTo)];
    expect(text.slice(from, to)).toBe(`[${pieces[0]}](${pieces[1]})`);
  }
});

test.each([
  ['[[Note]] ![[a.png]]', [{ label: 'Note' }, { label: 'a.png' }]],
  ['[[ a # b | c | d ]]', [{ target: 'a # b', targetPath: 'a', heading: 'b', label: 'c | d' }]],
  ['[[#Part]] [[Note#]]', [{ targetPath: '', heading: 'Part', label: 'Part' }, { heading: null }]],
  [String.raw`\[[a]] [[a\|b]]`, [{ target: String.raw`a\|b` }]],
  ['[[a\nb]] [[ ]] [[|alias]] [[a|  ]]', [{ label: 'a', aliasFrom: null }]],
])('the wiki links in %j', (text, expected) => {
  const tokens = findWikiLinkTokens(text);
  expect(tokens).toMatchObject(expected);
  expect(tokens).toHaveLength(expected.length);
  for (const { from, to, targetFrom, targetTo, target } of tokens) {
    expect(text.slice(from, from + 2) + text.slice(to - 2, to)).toBe('[[]]');
    expect(text.slice(targetFrom, targetTo)).toBe(target);
  }
});

test('an address with a scheme leads elsewhere', () => {
  // One letter before a colon is enough for a scheme, so `C:\a` counts; `./a:b` and `1a:b` don't
  // begin with a letter.
  const external = [' HTTPS://example.org', 'mailto:a@b', String.raw`C:\a`, '//host/a'];
  expect([...external, 'docs/a.md', './a:b', '/a', '#top', '1a:b'].filter(isExternalMarkdownHref)).toEqual(
    external,
  );
});
