/*
 * Feeds the tracker titles and output on a fake clock and records each change that it reports.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createTerminalActivityTracker } from './terminal-activity.ts';

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

test('an agent is busy while it writes, or while its title says so', () => {
  const changes: boolean[] = [];
  const tracker = createTerminalActivityTracker((isBusy) => changes.push(isBusy));
  tracker.noteOutput();
  vi.advanceTimersByTime(1_000);
  tracker.noteOutput();
  vi.advanceTimersByTime(1_000);
  // The output at 1,000 ms started the 1,500 ms anew, so at 2,000 ms the agent is still busy, and
  // only one change was told.
  expect(changes).toEqual([true]);
  tracker.noteTitle('⠂ Water the plants');
  vi.advanceTimersByTime(60_000);
  expect(changes).toEqual([true]);
  // This sign is no braille pattern, and the output is long past, so the agent is idle at once.
  tracker.noteTitle('✳ Water the plants');
  expect(changes).toEqual([true, false]);
});

test('an idle agent that only draws its screen again stays idle, and a busy one busy', () => {
  const changes: boolean[] = [];
  const tracker = createTerminalActivityTracker((isBusy) => changes.push(isBusy));
  tracker.beginPresentationRefresh();
  vi.advanceTimersByTime(500);
  tracker.noteOutput();
  // Output at 500 ms falls within the second allowed for drawing again; that at 1,100 ms does not.
  expect(changes).toEqual([]);
  vi.advanceTimersByTime(600);
  tracker.noteOutput();
  // Once the agent is busy, output counts in spite of a refresh.
  for (let n = 0; n < 10; n += 1) {
    vi.advanceTimersByTime(500);
    tracker.beginPresentationRefresh();
    tracker.noteOutput();
  }
  expect(changes).toEqual([true]);
  tracker.reset();
  expect(changes).toEqual([true, false]);
});
