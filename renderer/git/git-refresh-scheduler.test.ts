/*
 * Drives the scheduler with fake timers and with reads that the test answers by hand, so that
 * every overlap of reads, changes and focus can be played out in a fixed order. `reads` collects
 * the calls to `readStatus`, and `shown` collects what was published together with its reason. The
 * tests cover debouncing, overtaken answers, focus, a visible window in the background, and
 * retries.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createGitRefreshScheduler } from './git-refresh-scheduler.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start({ isVisible = false } = {}) {
  const reads: { answer: (status: string) => void; fail: () => void; signal: AbortSignal }[] = [];
  const shown: string[] = [];
  const scheduler = createGitRefreshScheduler<string>({
    readStatus: (_generation, _rootPath, signal) =>
      new Promise((resolve, reject) => {
        reads.push({ answer: resolve, fail: () => reject(new Error('failed')), signal });
      }),
    isVisible: () => isVisible,
    onSnapshot: (snapshot, { reason }) => void shown.push(`${snapshot}: ${reason.detail}`),
  });
  scheduler.setRootPath('/project');
  // Answering a promise runs its handlers only later. Advancing by 0 ms lets them run, so that the
  // scheduler has dropped the read and started a following one before the next check.
  const settle = async (act: () => void) => {
    act();
    await vi.advanceTimersByTimeAsync(0);
  };
  return { scheduler, reads, shown, settle };
}

test('a burst of changes is read once, and what changes during a read once more', async () => {
  const { scheduler, reads, shown, settle } = start();
  for (let count = 0; count < 10; count += 1) {
    scheduler.invalidate();
    await vi.advanceTimersByTimeAsync(100);
  }
  // The last of the ten changes came at 900 ms and the clock stands at 1000, so the read is due at
  // 1150.
  await vi.advanceTimersByTimeAsync(149);
  expect(reads).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(reads).toHaveLength(1);
  scheduler.invalidate();
  // Both requests fall into the running read and lead to one more. The later one gives it its
  // reason, hence 'manual' below.
  scheduler.refreshNow();
  expect(reads).toHaveLength(1);
  await settle(() => reads[0]!.answer('first'));
  expect(reads).toHaveLength(2);
  await settle(() => reads[1]!.answer('second'));
  expect(shown).toEqual(['first: unspecified-invalidation', 'second: manual']);
  expect(scheduler.getState()).toMatchObject({ dirty: false, physicalInFlight: 0 });
});

test('a late answer replaces neither the status after a change nor that of another folder', async () => {
  const { scheduler, reads, shown, settle } = start();
  scheduler.refreshNow();
  const token = scheduler.getState();
  expect(scheduler.applyMutationSnapshot('staged', token)).toBe(true);
  expect(reads[0]!.signal.aborted).toBe(true);
  // The change was applied while this read ran, so its end starts the second read, although its
  // own answer is dropped.
  await settle(() => reads[0]!.answer('too late'));
  // Starts nothing itself, because the second read is running. Three reads in all are expected
  // below for that reason.
  scheduler.refreshNow();
  scheduler.setRootPath('/other');
  scheduler.refreshNow(); // does not wait for the read of the first folder
  expect(reads).toHaveLength(3);
  await settle(() => reads[1]!.answer('of the first folder'));
  await settle(() => reads[2]!.answer('other'));
  expect(scheduler.applyMutationSnapshot('of the first folder', token)).toBe(false);
  expect(shown).toEqual(['staged: mutation', 'other: manual']);
});

test('what is told while a change is on its way to its answer is read all the same', async () => {
  const { scheduler, reads, shown, settle } = start();
  const token = scheduler.getState();
  scheduler.invalidate();
  scheduler.applyMutationSnapshot('committed', token);
  // The pending timer at the time of the answer makes the scheduler read once more, 250 ms after
  // it.
  await vi.advanceTimersByTimeAsync(250);
  await settle(() => reads[0]!.answer('committed, and written since'));
  // Nothing is pending this time, so the answer stands without another read.
  scheduler.applyMutationSnapshot('staged', token);
  await vi.advanceTimersByTimeAsync(1000);
  expect(reads).toHaveLength(1);
  expect(shown).toEqual([
    'committed: mutation',
    'committed, and written since: mutation',
    'staged: mutation',
  ]);
});

test('a window in the background reads nothing until it is looked at', async () => {
  const { scheduler, reads, settle } = start();
  scheduler.refreshNow();
  await settle(() => reads[0]!.answer('first'));
  scheduler.setFocused(false);
  scheduler.invalidate();
  await vi.advanceTimersByTimeAsync(4000);
  expect(reads).toHaveLength(1);
  scheduler.setFocused(true);
  expect(reads).toHaveLength(2);
  await settle(() => reads[1]!.answer('second'));
  // The age counts from the last successful read, not from the loss of focus: 4999 ms is still
  // fresh, and 1 ms more makes it 5000 and stale.
  for (const [away, expected] of [
    [4999, 2],
    [1, 3],
  ] as const) {
    scheduler.setFocused(false);
    await vi.advanceTimersByTimeAsync(away);
    scheduler.setFocused(true);
    expect(reads).toHaveLength(expected);
  }
});

test('a window beside another one is read as well, if not after every letter', async () => {
  const { scheduler, reads, settle } = start({ isVisible: true });
  scheduler.refreshNow();
  await settle(() => reads[0]!.answer('first'));
  scheduler.setFocused(false);
  // The first letter starts the timer of 3000 ms and later ones do not restart it. After 29
  // letters the clock is at 2900, so the read comes 100 ms later.
  for (let letter = 0; letter < 29; letter += 1) {
    scheduler.invalidate();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(reads).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(100);
  expect(reads).toHaveLength(2);
  await settle(() => reads[1]!.answer('second'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reads).toHaveLength(2);
});

test('a failed read is tried again, each time later, up to half a minute', async () => {
  const { scheduler, reads, settle } = start();
  scheduler.refreshNow();
  // The delay doubles from 250. After 16,000 it would be 32,000, which the limit cuts to 30,000.
  for (const delay of [250, 500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    const count = reads.length;
    await settle(() => reads.at(-1)!.fail());
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(reads).toHaveLength(count);
    await vi.advanceTimersByTimeAsync(1);
    expect(reads).toHaveLength(count + 1);
  }
  expect(scheduler.getState().lastReason).toMatchObject({ source: 'retry', attempt: 9 });
  await settle(() => reads.at(-1)!.answer('back'));
  scheduler.refreshNow();
  await settle(() => reads.at(-1)!.fail());
  await vi.advanceTimersByTimeAsync(250);
  // One first read, nine retries, one manual read and its retry after 250 ms make twelve. The
  // short delay shows that a success resets the waiting time.
  expect(reads).toHaveLength(12);
  scheduler.dispose();
  await settle(() => reads.at(-1)!.fail());
  await vi.runAllTimersAsync();
  expect(reads).toHaveLength(12);
});
