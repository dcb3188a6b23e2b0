import { expect, test } from 'vitest';
import { buildHtmlPreviewDocument } from './preview-document.ts';

test.each([
  ['<a href="#part">', true],
  ['<a href="next.html" target="_top">', true],
  ['<a href="https://a.example/" target="_self">', false],
  ['<a href="ht\ntps://a.example/">', false],
  ['<a href="\\\\a.example/">', false],
  ['<a href="next.html"><base href="https://a.example/">', false],
  ['<noscript><a href="https://a.example/" target="_self">', false],
])('only what leads to the same folder stays in the frame of a page: %s', (link, stays) => {
  // `next.html` resolves to the same protocol and host and stays. The address with a line break
  // inside still parses as one elsewhere.
  const page = buildHtmlPreviewDocument(`<p>${link}x`, 'http://files.example/page.html', 'safe');
  expect(page).toContain('<a ');
  expect(page.includes('target="_self"')).toBe(stays);
  expect(page).not.toContain('_top');
});
