/*
 * Checks that short sources which would grow into huge trees are given up by the parser, leaving
 * the page not editable and its preview showing the escaped source.
 */
import { expect, test } from 'vitest';
import { buildHtmlPreviewDocument } from '../preview/preview-document.ts';
import { parseHtmlSource } from './source-index.ts';

// Each `b` has an attribute of its own, because the parser reopens at most three that are alike;
// 1,000 of them in 1,000 paragraphs make the million.
test.each([
  ['a million elements', Array.from({ length: 1_000 }, (_, index) => `<b a${index}>`).join('')],
  ['millions of letters', `<b title="${'a'.repeat(100_000)}">`],
])('a few lines that stand for %s are shown as they are written', (_, open) => {
  const page = `<p>${open}${'<p>x'.repeat(1_000)}`;
  expect(parseHtmlSource(page, 'page.html').editable).toBe(false);
  expect(buildHtmlPreviewDocument(page, null, 'safe')).toContain('&gt;&lt;p&gt;x&lt;p&gt;x');
});
