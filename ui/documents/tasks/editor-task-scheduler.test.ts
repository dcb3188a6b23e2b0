/*
 * Checks when the scheduler starts, queues, refuses and ends tasks, with fake timers in place of
 * real waiting. Each test makes its own scheduler, so no places or queued tasks carry over. Most
 * go through `run`, which notes each start in `started`; those that need a special `stop` or a
 * late allocation call `acquire` themselves.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EditorTaskScheduler, type Allocation, type EditorTaskRequest } from './editor-task-scheduler.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `own` is spread last, so a test can override any default, such as the budget of 10 bytes.
 */
const request = (
  scope: string,
  instance: string,
  own: Partial<EditorTaskRequest> = {},
): EditorTaskRequest => ({
  owner: { scope, instance, generation: 1 },
  kind: 'test',
  inputBytes: 1,
  maxInputBytes: 10,
  ...own,
});

/** A scheduler whose tasks note their start and end only when told to. */
function setUp() {
  const scheduler = new EditorTaskScheduler();
  const started: string[] = [];
  const run = (scope: string, instance: string, own: Partial<EditorTaskRequest> = {}) => {
    const lease = scheduler.acquire(request(scope, instance, own), () => {
      started.push(`${scope}/${instance}`);
      return { value: null, stop: () => {} };
    });
    // Many tests drop leases that stay queued or are refused; this keeps their rejections from
    // counting as unhandled. Whoever awaits the returned lease still gets the error.
    lease.catch(() => {});
    return lease;
  };
  return { scheduler, started, run };
}

test('four tasks run, one for each document and two for each storage', async () => {
  const { started, run } = setUp();
  const first = run('a', '1');
  for (const [scope, instance] of [
    ['a', '1'],
    ['a', '2'],
    ['a', '3'],
    ['b', '1'],
    ['c', '1'],
    ['d', '1'],
  ] as const) {
    void run(scope, instance);
  }
  // The second a/1 waits for its document, a/3 because storage a already has two, and d/1 because
  // four are running.
  expect(started).toEqual(['a/1', 'a/2', 'b/1', 'c/1']);
  await (await first).close();
  expect(started.at(-1)).toBe('a/1'); // the oldest of those that may
});

test('background work waits longer, but not for ever', async () => {
  const { started, run } = setUp();
  const leases = ['a', 'b', 'c', 'd'].map((scope) => run(scope, '1'));
  void run('late', 'background', { priority: 'background' });
  await vi.advanceTimersByTimeAsync(10_000);
  void run('late', 'interactive');
  // One place is free for two tasks of different documents. The background one has waited 10
  // seconds longer and goes first.
  await (await leases[0]!).close();
  expect(started.at(-1)).toBe('late/background');
});

test.each([
  ['too big', { inputBytes: 11 }, 'exceeds its budget'],
  ['no budget', { maxInputBytes: 0, inputBytes: 0 }, 'exceeds its budget'],
  ['cancelled before', { signal: AbortSignal.abort() }, 'Editor task cancelled.'],
])('refuses what is %s', async (_, own, message) => {
  await expect(setUp().run('a', '1', own)).rejects.toThrow(message);
});

test('the queue has an end, in number and in time', async () => {
  const { run } = setUp();
  // The first of the 33 runs and the other 32 fill the queue. That is why b/1 is refused although
  // its own document and storage are idle.
  const waiting = Array.from({ length: 33 }, () => run('a', '1')).slice(1);
  await expect(run('b', '1')).rejects.toThrow('queue is full');
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const outcome = expect(waiting[0]).rejects.toMatchObject({ name: 'TimeoutError' });
  await vi.advanceTimersByTimeAsync(30_000);
  await outcome;
});

test('a task keeps its place until what it allocated is gone', async () => {
  const { scheduler, started, run } = setUp();
  let confirm = () => {};
  const stop = vi.fn(() => new Promise<void>((resolve) => void (confirm = resolve)));
  const lease = await scheduler.acquire(request('a', '1'), () => ({ value: null, stop }));
  void run('a', '1');
  const closing = expect(lease.close()).rejects.toThrow('could not be confirmed');
  await vi.advanceTimersByTimeAsync(2_000);
  // Closing has given up after two seconds, yet `stop` is still pending, so the queued a/1 must
  // not start.
  await closing;
  expect(started).toEqual([]);
  confirm();
  await vi.advanceTimersByTimeAsync(0);
  expect(started).toEqual(['a/1']);
});

test('an allocation that comes after its cancellation is stopped at once', async () => {
  const { scheduler } = setUp();
  let finish: (allocation: Allocation<null>) => void = () => {};
  const controller = new AbortController();
  const lease = scheduler.acquire(
    request('a', '1', { signal: controller.signal }),
    () => new Promise<Allocation<null>>((resolve) => void (finish = resolve)),
  );
  controller.abort();
  await expect(lease).rejects.toMatchObject({ name: 'AbortError' });
  // The caller has its answer at once, but the task stays listed, since its allocation may still
  // arrive and need stopping.
  expect(scheduler.snapshot()).toMatchObject([{ state: 'exit-unconfirmed' }]);
  const stop = vi.fn();
  finish({ value: null, stop });
  await vi.advanceTimersByTimeAsync(0);
  expect(stop).toHaveBeenCalledOnce();
  expect(scheduler.snapshot()).toEqual([]);
});

test('retiring an owner ends its tasks and reports what stays', async () => {
  const { scheduler, run } = setUp();
  const stop = () => Promise.reject(new Error('stuck'));
  await scheduler.acquire(request('a', '1'), () => ({ value: null, stop }));
  void run('a', '2');
  void run('b', '1');
  await expect(scheduler.retire({ scope: 'a' })).rejects.toThrow('have not confirmed exit');
  // a/2 stopped and is gone, a/1 stays because its `stop` failed, and b/1 belongs to another
  // storage.
  expect(scheduler.snapshot().map(({ owner }) => `${owner.scope}/${owner.instance}`)).toEqual(['a/1', 'b/1']);
});
