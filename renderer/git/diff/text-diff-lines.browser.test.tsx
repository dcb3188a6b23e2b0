/*
 * Checks in a real browser what a copy from the changed lines puts on the clipboard, first with a
 * selection and then without one.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '#ui/fixtures/render.tsx';
import { TextDiffLines } from './text-diff-lines.tsx';

test('what is copied from a change is as it was written', async () => {
  // The empty line matters: it is drawn as a space, which must not be copied.
  const texts = ['## Old', '', '- **two** [[words]]'];
  const lines = texts.map((text, index) => ({ kind: 'remove' as const, text, oldLine: index + 1 }));
  render(<TextDiffLines isProse file={{ path: 'a.md', lines, truncated: false, omittedLines: 0 }} />);
  await expect.poll(() => document.querySelectorAll('code')).toHaveLength(3);
  getSelection()!.selectAllChildren(document.querySelector('.text-diff')!);
  // The listener sits on the window, so the event bubbles to it after the component has filled in
  // the data. It has to be added before the copy begins.
  const copied = new Promise<readonly string[]>((resolve) => {
    const read = ({ clipboardData }: ClipboardEvent) =>
      resolve(['text/html', 'text/plain'].map((type) => clipboardData!.getData(type)));
    addEventListener('copy', read, { once: true });
  });
  await userEvent.copy();
  expect(await copied).toEqual(['', texts.join('\n')]);

  // A collapsed selection must leave the event to the browser.
  getSelection()!.collapseToEnd();
  const isTaken = new Promise<boolean>((resolve) => {
    addEventListener('copy', ({ defaultPrevented }) => resolve(defaultPrevented), { once: true });
  });
  await userEvent.copy();
  expect(await isTaken).toBe(false); // nothing was marked, and what was copied before stays
});
