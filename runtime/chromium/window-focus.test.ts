/*
 * Runs the focus polling on fake timers against a controller whose `on` never calls back, so that
 * just the interval can notice a change.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Controller } from './controller.ts';
import { followFocus } from './window-focus.ts';

test('whoever goes to another program and comes back is noticed, although the browser tells nothing', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let focused = true;
  const controller = { on: () => () => {}, call: async () => [{ id: 7, state: 'normal', focused }] };
  const report = vi.fn<(windowId: number | null) => void>();
  const stop = followFocus(controller as unknown as Controller, report);
  for (const [isThere, windowId] of [
    [true, 7],
    [false, null],
    [true, 7],
  ] as const) {
    focused = isThere;
    // Three seconds hold a tick of the 2,000 ms interval and the 50 ms rest after it.
    await vi.advanceTimersByTimeAsync(3_000);
    expect(report).toHaveBeenLastCalledWith(windowId);
  }
  stop();
  // At 9,000 ms the look begun at 8,000 is done.
  expect(vi.getTimerCount()).toBe(0);
});
