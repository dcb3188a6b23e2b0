/*
 * Checks in a real iframe which elements of a previewed page let their text be selected, going by
 * the computed style.
 */
import { expect, test } from 'vitest';
import { getHtmlPreviewInteractionCss } from './interaction-css.ts';

test.each([
  ['<p>', 'none'],
  ['<input>', 'text'],
  ['<input type="submit">', 'none'],
  ['<code>', 'text'],
  ['<code><span>', 'none'],
  ['<a contenteditable="true">', 'none'],
  ['<p contenteditable="">', 'text'],
])('text in %s of a previewed page is selected: %s', (markup, expected) => {
  const frame = document.createElement('iframe');
  document.body.append(frame);
  const page = frame.contentDocument!;
  // The page's own rule comes later but lacks `!important`, so it must lose.
  page.head.innerHTML = `<style>${getHtmlPreviewInteractionCss('body')}</style><style>* { user-select: all }</style>`;
  page.body.innerHTML = markup;
  // The last element in document order, thus the span in `<code><span>`.
  const innermost = [...page.body.querySelectorAll('*')].at(-1)!;
  expect(frame.contentWindow!.getComputedStyle(innermost).userSelect).toBe(expected);
  frame.remove();
});
