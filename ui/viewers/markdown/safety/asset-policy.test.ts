import { expect, test } from 'vitest';
import { evaluateMarkdownAssetHref, isSafeAssetUrl } from './asset-policy.ts';

const pixel = 'data:image/png;base64,iVBORw0KGgo=';

test.each([
  ['../img/a.png?raw#x', 'image', 'file'],
  ['photo', 'image', 'file'],
  ['clip.MP4', 'video', 'file'],
  ['https://example.org/badge?a=1', 'image', 'address'],
  [pixel, 'image', 'address'],
  // Nothing but pictures comes from outside.
  ['https://example.org/clip.mp4', 'video', null],
  ['https://example.org/clip.mp4', 'image', null],
  ['http://example.org/a.png', 'image', null],
  ['https://me:secret@example.org/a.png', 'image', null],
  ['//example.org/a.png', 'image', null],
  ['data:image/svg+xml,<svg/>', 'image', null],
  [`data:image/png;base64,${'A'.repeat(3_000_000)}`, 'image', null],
  // A right to a file that somebody has copied into the text.
  ['marrovek-local://file/token/markdown-asset/a.png', 'image', null],
  ['BLOB:http://localhost/1', 'image', null],
  ['file:///etc/passwd', 'image', null],
  ['javascript:alert(1)', 'image', null],
  ['a%0Ab.png', 'image', null],
  ['clip.mp4', 'image', null],
  ['a.png', 'video', null],
  ['#part', 'image', null],
] as const)('%j as %s', (href, kind, answer) => {
  expect(evaluateMarkdownAssetHref(href, kind)?.kind ?? null).toBe(answer);
});

test('what the host finds is a file of its own, never one of the machine', () => {
  expect(isSafeAssetUrl('marrovek-local://file/token/markdown-asset/a.mp4', 'video')).toBe(true);
  expect(isSafeAssetUrl('file:///etc/passwd', 'image')).toBe(false);
  expect(isSafeAssetUrl('/etc/passwd', 'image')).toBe(false);
});
