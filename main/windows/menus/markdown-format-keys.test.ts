/*
 * Drives the format key handler with a fake page, window and IPC, whose registered listeners the
 * test captures and calls itself. It follows one window from a rejected activation through claimed
 * keys and their messages to the release when its document goes.
 */
import { expect, test } from 'vitest';
import type { AppWindow, KeyPress } from '#runtime/port.ts';
import { answerMarkdownFormatKeys } from './markdown-format-keys.ts';

test('on macOS the window takes its format keys while a markdown editor has the focus', () => {
  const claimed = new Map<KeyPress, () => void>();
  const sent: unknown[] = [];
  const page = {
    id: 1,
    claimKeys([key]: [KeyPress], listener: () => void) {
      claimed.set(key, listener);
      return () => claimed.delete(key);
    },
    send: (_: string, payload: unknown) => void sent.push(payload),
  };
  let setActive!: (event: unknown, given: object) => void;
  let documentGone!: (window: AppWindow) => void;
  const window = { page } as unknown as AppWindow;
  answerMarkdownFormatKeys(
    { on: (_: string, listener: typeof setActive) => void (setActive = listener) } as never,
    { find: () => window, join: (companion) => void (documentGone = companion.documentGone!) },
    'macos',
  );

  // The flag must be the boolean true, so this string claims nothing.
  setActive({ page }, { active: 'true' });
  expect(claimed.size).toBe(0);
  setActive({ page }, { active: true });
  // Each claim creates new KeyPress objects, and the map compares them by identity. Without a
  // release before the second claim it would hold ten entries instead of five.
  setActive({ page }, { active: true });
  expect([...claimed.keys()].map(({ key }) => key).join('')).toBe('biudx');
  for (const [key, listener] of claimed) {
    expect(key).toMatchObject({ meta: true, control: false, alt: false, shift: key.key === 'x' });
    listener();
  }
  expect(sent).toEqual(['strong', 'emphasis', 'underline', 'strike', 'strike'].map((type) => ({ type })));
  documentGone(window);
  expect(claimed.size).toBe(0);
});
