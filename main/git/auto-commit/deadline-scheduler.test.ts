/*
 * Runs the scheduler on fake timers, with a mocked run whose answer decides what the next one
 * waits for. Advancing time asynchronously also lets a run's promise settle, so its end is booked
 * before the next expectation. Some tests move the clock apart from the timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeadlineScheduler, type NextRun } from './deadline-scheduler.ts';

const MINUTE = 60_000;
const run = vi.fn<() => Promise<NextRun>>();
const wait = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE);

beforeEach(() => {
  vi.useFakeTimers();
  run.mockReset().mockResolvedValue('after-activity');
});
afterEach(() => {
  vi.useRealTimers();
});

test('a run waits for the interval and for a quiet minute, and then for new activity', async () => {
  const scheduler = createDeadlineScheduler(run);
  scheduler.markDirty(); // still off
  scheduler.setInterval(5 * MINUTE);
  // Twenty marks half a minute apart last ten minutes, twice the interval, yet each one puts the
  // quiet minute off again.
  for (let half = 0; half < 20; half += 1) {
    await wait(0.5);
    scheduler.markDirty();
  }
  expect(run).not.toHaveBeenCalled();
  await wait(1);
  expect(run).toHaveBeenCalledTimes(1);

  await wait(60);
  expect(run).toHaveBeenCalledTimes(1);
  scheduler.markDirty();
  await wait(1);
  expect(run).toHaveBeenCalledTimes(2);
  scheduler.markDirty();
  // The second run ended at minute 72, so the next is due at 77; this stops at 76.9.
  await wait(4.9);
  expect(run).toHaveBeenCalledTimes(2);
  scheduler.dispose();
  await wait(60);
  expect(run).toHaveBeenCalledTimes(2);
});

test('after a night of sleep a run is due as soon as the computer wakes', async () => {
  const scheduler = createDeadlineScheduler(run);
  scheduler.setInterval(60 * MINUTE);
  scheduler.markDirty();
  await wait(1);
  expect(scheduler.progress).toEqual({ state: 'waiting', nextRunAt: Date.now() + 59 * MINUTE });
  vi.setSystemTime(Date.now() + 8 * 60 * MINUTE); // the timers have stood still
  scheduler.wake();
  expect(run).toHaveBeenCalledTimes(1);
});

test('a clock that is set back delays a run by no more than the interval', async () => {
  const scheduler = createDeadlineScheduler(run);
  scheduler.setInterval(10 * MINUTE);
  scheduler.markDirty();
  await wait(10);
  scheduler.markDirty();
  await wait(5);
  vi.setSystemTime(Date.now() - 8 * 60 * MINUTE);
  // The old timer still fires on time, finds its moments ahead of the clock, pulls them back to
  // now and waits ten minutes more.
  await wait(5);
  expect(run).toHaveBeenCalledTimes(1);
  await wait(10);
  expect(run).toHaveBeenCalledTimes(2);
});

test.each<[next: NextRun, runs: number]>([
  ['later', 3],
  ['after-activity', 3],
  ['after-new-activity', 1], // a hook that writes files must not run for ever
])('%s: with activity during each run, there are %i in 15 minutes', async (next, runs) => {
  const scheduler = createDeadlineScheduler(run);
  // The mark made during a run survives the first two answers, which gives runs at minutes 5, 10
  // and 15; the third answer clears it.
  run.mockImplementation(async () => {
    scheduler.markDirty();
    return next;
  });
  scheduler.setInterval(5 * MINUTE);
  scheduler.markDirty();
  await wait(15);
  expect(run).toHaveBeenCalledTimes(runs);
});
