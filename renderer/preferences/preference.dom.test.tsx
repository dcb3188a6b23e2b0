/*
 * Runs preferences against the page's real local storage, with a second window played by direct
 * writes and hand-made storage events. The cases cover a shared preference, one that each window
 * has for itself, and a storage that refuses to write.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { parseFields } from '#shared/fields.ts';
import { createPreference } from './preference.ts';

const KEY = 'marrovek.desktop.pane';
const parse = (text: string | null) => {
  const { width, open } = parseFields(text) ?? {};
  return { width: Number(width) || 100, open: open === true };
};

test('a change keeps what another window has stored since', () => {
  const pane = createPreference('pane', parse);
  localStorage.setItem(KEY, '{"open":true}'); // its message has not arrived yet
  pane.set({ width: 200 });
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({ width: 200, open: true });

  localStorage.setItem(KEY, '{"width":300}');
  // The browser sends no storage event to the window that wrote, so the test has to send one.
  dispatchEvent(new StorageEvent('storage', { key: KEY }));
  expect(pane.get()).toEqual({ width: 300, open: false });
});

test('what each window has for itself does not change with another one', () => {
  const pane = createPreference('pane', parse, { isShared: false });
  localStorage.setItem(KEY, '{"open":true}');
  dispatchEvent(new StorageEvent('storage', { key: KEY }));
  pane.set({ width: 200 });
  // The stored `open: true` is not merged in: this window builds on its own state and overwrites
  // the text.
  expect(pane.get()).toEqual({ width: 200, open: false });
  expect(createPreference('pane', parse).get()).toEqual({ width: 200, open: false });
});

test('choices last as long as the window when they cannot be stored', () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full.', 'QuotaExceededError');
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const pane = createPreference('pane', parse);
  pane.set({ width: 200 });
  // After a failed write this change builds on the state in memory, not on the stored text.
  pane.set({ open: true });
  expect(pane.get()).toEqual({ width: 200, open: true });
});
