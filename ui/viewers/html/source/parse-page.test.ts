import { expect, test } from 'vitest';
import { buildHtmlPreviewDocument } from '../preview/preview-document.ts';
import { parseHtmlSource } from './source-index.ts';

test('a few lines that stand for a million elements are shown as they are written', () => {
  const open = Array.from({ length: 1_000 }, (_, index) => `<b a${index}>`).join('');
  const page = `<p>${open}${'<p>x'.repeat(1_000)}`;
  expect(parseHtmlSource(page, 'page.html').editable).toBe(false);
  expect(buildHtmlPreviewDocument(page, null, 'safe')).toContain('&lt;b a999&gt;&lt;p&gt;x');
});
