/*
 * Checks with fake time that steady touches cannot put the action off for ever, and that after a
 * pause the quiet time counts from the last touch.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createQuietTimer } from './quiet-timer.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a program that is never quiet does not keep the others’ changes back', () => {
  const action = vi.fn();
  const timer = createQuietTimer(action, 200, 2000);
  // A touch every 100 ms leaves no 200 ms of quiet, so only the 2000 ms limit lets the action run:
  // at 2000, 4000, 6000 and so on.
  for (let time = 0; time < 10_000; time += 100) {
    timer.touch();
    vi.advanceTimersByTime(100);
  }
  expect(action.mock.calls.length).toBeGreaterThanOrEqual(4);
  vi.advanceTimersByTime(200);
  action.mockClear();

  timer.touch();
  vi.advanceTimersByTime(150);
  timer.touch();
  // The touch at 150 ms moves the action from 200 to 350 ms, and this ends at 349.
  vi.advanceTimersByTime(199);
  expect(action).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(action).toHaveBeenCalledOnce();
});
