import letters from '@fontsource-variable/geist/files/geist-latin-wght-normal.woff2?url';
import { expect, test } from 'vitest';
import { applyOfficeCjkFontFallbacks, ensureOfficeFontCompatibilityStyles } from './fonts.ts';

test('families that are there keep their own faces; the others get relatives, once', async () => {
  // A loaded face under this name makes its widths differ from the generic families, so Cambria
  // counts as present.
  document.fonts.add(await new FontFace('Cambria', `url(${letters})`).load());
  ensureOfficeFontCompatibilityStyles();
  ensureOfficeFontCompatibilityStyles();
  const sheets = [...document.querySelectorAll('style')].map((style) => style.textContent);
  expect(sheets.filter((text) => text.includes('font-family: "PMingLiU"'))).toHaveLength(1);
  expect(sheets.filter((text) => text.includes('font-family: "Cambria"'))).toHaveLength(0);
});

// Hangul in the text outweighs a Japanese language mark, and a family that has East Asian letters
// stays alone.
test.each([
  ['<p style="font-family: Times">文字</p>', 'Times, "PingFang SC"'],
  ['<p style="font-family: Times">あ</p>', 'Times, "Hiragino Sans"'],
  ['<div lang="ja"><p style="font-family: Times">한글</p></div>', 'Times, "Apple SD Gothic Neo"'],
  ['<div lang="zh-TW"><p style="font-family: Times">文字</p></div>', 'Times, "PingFang TC"'],
  ['<svg><text font-family="Calibri">한글</text></svg>', 'Calibri, "Apple SD Gothic Neo"'],
  ['<p style="font-family: SimSun">文字</p>', 'SimSun'],
  ['<p style="font-family: Times">letters</p>', 'Times'],
])('%s is written in %s', (html, family) => {
  const root = document.createElement('div');
  root.innerHTML = html;
  applyOfficeCjkFontFallbacks(root);
  const once = root.innerHTML;
  applyOfficeCjkFontFallbacks(root);
  expect(root.innerHTML).toBe(once);
  const element = root.querySelector<HTMLElement>('[style], text')!;
  // The SVG text carries its family in an attribute and has no inline style, so both places are
  // looked at.
  const found = element.style.fontFamily || element.getAttribute('font-family')!;
  expect(found.startsWith(family)).toBe(true);
  // Every fallback stack ends with this font, so it must appear just where a comma in the expected
  // text announces a stack.
  expect(found.includes('Arial Unicode')).toBe(family.includes(','));
});
