/*
 * Checks the counting of changes and the waiting for them. The changes are promises that the tests
 * settle by hand, so the states in between can be looked at.
 */
import { expect, test } from 'vitest';
import { createWorkspaceMutationTracker } from './workspace-mutation-tracker.ts';

test('a reader waits for the last change, and notices any that comes after', async () => {
  const tracker = createWorkspaceMutationTracker();
  const [first, second] = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  // `/a` and `/a/` are one folder, so two changes are pending in it. `allSettled` also handles the
  // rejection to come.
  const results = Promise.allSettled([
    tracker.run('/a', () => first.promise),
    tracker.run('/a/', () => second.promise),
  ]);
  let idle = false;
  const waiting = tracker.whenIdle('/a').then(() => (idle = true));
  first.reject(new Error('Disk full'));
  // Lets the promise callbacks run first, so that `idle` is false because the wait goes on, not
  // because its callback is late.
  await new Promise(setImmediate);
  // The failed change has raised the epoch from 0 to 1, and one change is left.
  expect([idle, tracker.capture('/a')]).toEqual([false, { epoch: 1, idle: false }]);
  expect(tracker.capture('/b')).toEqual({ epoch: 0, idle: true });

  second.resolve('saved');
  await waiting;
  expect(await results).toMatchObject([{ reason: new Error('Disk full') }, { value: 'saved' }]);
  const { epoch } = tracker.capture('/a');
  expect(tracker.isCurrentAndIdle('/a', epoch)).toBe(true);
  // The epoch goes from 2 to 3 without any change of the application's own.
  expect(tracker.noteActivity('/a')).toBe(epoch + 1);
  expect(tracker.isCurrentAndIdle('/a', epoch)).toBe(false);
});

test('who quits waits for the changes of all folders', async () => {
  const tracker = createWorkspaceMutationTracker();
  await tracker.whenAllIdle();
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const changes = [tracker.run('/a', () => first.promise), tracker.run('/b', () => second.promise)];
  let idle = false;
  const waiting = tracker.whenAllIdle().then(() => (idle = true));
  first.resolve();
  await new Promise(setImmediate);
  expect(idle).toBe(false);
  second.resolve();
  await Promise.all([...changes, waiting]);
});

test('a wait can be cancelled, and a folder is not forgotten during a change', async () => {
  const tracker = createWorkspaceMutationTracker();
  const change = Promise.withResolvers<void>();
  const running = tracker.run('/a', () => change.promise);
  const cancelled = { name: 'AbortError', code: 'ABORT_ERR' };
  await expect(tracker.whenIdle('/a', AbortSignal.abort())).rejects.toMatchObject(cancelled);
  const controller = new AbortController();
  const waiting = expect(tracker.whenIdle('/a', controller.signal)).rejects.toMatchObject(cancelled);
  controller.abort();
  await waiting;

  // Has no effect while the change runs; otherwise the epoch below would be 0.
  tracker.release('/a');
  change.resolve();
  await running;
  expect(tracker.capture('/a').epoch).toBe(1);
  // An aborted signal does not matter where there is nothing to wait for.
  await tracker.whenIdle('/a', controller.signal);
  tracker.release('/a');
  expect(tracker.capture('/a').epoch).toBe(0);
});
