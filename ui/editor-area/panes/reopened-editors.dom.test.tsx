/*
 * Checks `hideWhatStopsWindow` by playing successive loads of one window: the clock, the timers
 * and `performance.timeOrigin` are faked, while the session storage carries the records from load
 * to load. The steps of the first test build on each other, so their order matters. The second
 * test covers a storage that refuses writes.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { getEditorPanes } from './editor-pane-layout.ts';
import { EMPTY_EDITOR_WORKBENCH, openDocument } from './editor-workbench-state.ts';
import { hideWhatStopsWindow } from './reopened-editors.ts';

test('what has stopped the window while it was shown again is out of sight the next time', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const timeOrigin = vi.spyOn(performance, 'timeOrigin', 'get');
  const stored = openDocument(EMPTY_EDITOR_WORKBENCH, 'a.md', 'a.md');
  // The document has to stay open in the group in either case; only its pane loses it.
  const isShown = (folder = 'garden') => {
    const { group, layout } = hideWhatStopsWindow(stored, folder);
    expect(group.editors).toHaveLength(1);
    return getEditorPanes(layout)[0]!.editorId !== null;
  };
  // Dropping the timers ends the pulses without `pagehide`, so the records of the previous load
  // remain.
  const loadAnewAfter = (ms: number) => {
    const loadedAt = Date.now() + ms;
    vi.clearAllTimers(); // as when the page stands still, or has crashed
    vi.setSystemTime(loadedAt);
    timeOrigin.mockReturnValue(loadedAt);
  };
  loadAnewAfter(0);
  expect([isShown(), isShown()]).toEqual([true, true]);
  vi.advanceTimersByTime(15_000); // a busy computer
  // The last pulse was 15 s after the first load, so the new page begins 30 s later, beyond the
  // limit of 20 s.
  loadAnewAfter(30_000);
  expect([isShown(), isShown(), isShown('kitchen')]).toEqual([false, false, true]);
  vi.advanceTimersByTime(15_000);
  loadAnewAfter(2_000);
  expect(isShown('kitchen')).toBe(true); // the page had only crashed
  vi.advanceTimersByTime(70_000);
  loadAnewAfter(30_000);
  expect(isShown('kitchen')).toBe(true); // it had been shown for long
  // This also removes the record of `garden`, which the page that hid its document had left as it
  // was.
  dispatchEvent(new Event('pagehide'));
  loadAnewAfter(30_000);
  expect([isShown(), isShown('kitchen')]).toEqual([true, true]);
  loadAnewAfter(2_000);
  expect([isShown(), isShown()]).toEqual([true, true]);
  loadAnewAfter(2_000);
  expect([isShown(), isShown()]).toEqual([false, false]); // it crashes the page again and again
});

test('documents show again also when unsaved texts have taken all the room there is', () => {
  const setItem = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  onTestFinished(() => setItem.mockRestore());
  const stored = openDocument(EMPTY_EDITOR_WORKBENCH, 'a.md', 'a.md');
  expect(hideWhatStopsWindow(stored, 'garden')).toBe(stored);
});
