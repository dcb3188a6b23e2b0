/*
 * Feeds small HTML sources through the parser and the projection and compares the resulting page.
 * The table looks at the document's own markup; the last test looks at what is put into the head
 * and at the script.
 */
import { expect, test } from 'vitest';
import { parseHtmlSource } from '../source/source-index.ts';
import { buildHtmlEditingProjection } from './editing-projection.ts';

/**
 * Plain http, so "a.mp4" can pass only by sharing this origin, while the http address in the table
 * fails.
 */
const FILE = 'http://files.localhost/site/page.html';

/** The page without what was put into it. */
function project(source: string): string {
  const page = buildHtmlEditingProjection(parseHtmlSource(source, 'page.html'), FILE, 'session');
  // The bridge script runs over many lines, hence the s flag. A nonce of another length would stay
  // in the text and fail the comparison.
  return page.replace(/<head>.*?<\/style>/s, '<head>').replace(/<script nonce="\w{32}">.*<\/script>/s, '');
}

test.each([
  ['<p onclick="run()">a</p>', '<p data-marrovek-html-target="t0" tabindex="0">a</p>'],
  ['<a href="javascript:run()" target=_top>a</a>', '<a data-marrovek-html-target="t0" tabindex="0">a</a>'],
  ['<i data-marrovek-html-target="t7">a</i>', '<i data-marrovek-html-target="t0" tabindex="0">a</i>'],
  ['<button>a</button>', '<button data-marrovek-html-target="t0" tabindex="0">a</button>'],
  ['<input autofocus>', '<input tabindex="-1">'],
  ['<script>run()</script><iframe src="a.html"></iframe><object data="b"></object>', ''],
  ['<video src="a.mp4" poster="data:image/png;base64,AA"></video>', '<video src="a.mp4"></video>'],
  ['<video src="http://192.168.1.1/"></video>', '<video></video>'],
  [
    '<svg><use href="#a"></use><use href="b.svg#a"></use><script></script><a href="#a">b</a></svg>',
    '<svg><use href="#a"></use><use></use></svg>',
  ],
  ['<math><mi>a</mi></math>', ''],
])('%s is shown as %s', (source, expected) => {
  // The parser supplies html, head and body, which the sources leave out.
  expect(project(source)).toBe(`<html><head></head><body>${expected}</body></html>`);
});

test('only our own script may run, and the rest of the head that can act is gone', () => {
  const source =
    '<meta http-equiv=refresh content=0><link rel=icon href=a><link rel=stylesheet href=b.css><p>a';
  const page = buildHtmlEditingProjection(parseHtmlSource(source, 'page.html'), FILE, 'a"b');
  // The nonce differs on each run, so it is read from the policy and must be the one on the sole
  // script.
  const [, allowed] = /script-src 'nonce-(\w{32})'/.exec(page)!;
  expect(page.match(/<script[^>]*>/g)).toEqual([`<script nonce="${allowed}">`]);
  expect(page).toContain('const SESSION = "a\\"b";');
  expect(page).toContain(`<base href="${FILE}">`);
  expect(page.match(/<(?:meta|link)[^>]*>/g)).toEqual([
    expect.stringContaining('Content-Security-Policy'),
    '<link rel="stylesheet" href="b.css">',
  ]);
});
