/*
 * Checks that resources of one document follow each other without overlap and are given back even
 * when they come late or fail to close. The tests share the owner and the module's set of leases,
 * so one left closing would hold up the next test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { acquireEditorHostLease, retireEditorHostLeases } from './editor-host-leases.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const owner = { scope: 'disk', instance: 'garden.sqlite', generation: 1 };
const open = (release: () => Promise<void> = async () => {}) => vi.fn(async () => ({ value: 'db', release }));

test('a document that is opened again waits until what it had before is gone', async () => {
  const released = Promise.withResolvers<void>();
  const first = acquireEditorHostLease(
    owner,
    open(() => released.promise),
  );
  expect(await first.ready).toBe('db');
  void first.close();
  const create = open();
  const second = acquireEditorHostLease(owner, create);
  // Closing gives up after 5000 ms, so at 1000 the second lease still waits and has not failed.
  await vi.advanceTimersByTimeAsync(1000);
  expect(create).not.toHaveBeenCalled();
  released.resolve();
  expect(await second.ready).toBe('db');
  await second.close();
});

test('what comes after its view has left is given back', async () => {
  const view = new AbortController();
  const coming = Promise.withResolvers<void>();
  const release = vi.fn(async () => {});
  const create = async () => {
    await coming.promise;
    return { value: 'db', release };
  };
  const { ready } = acquireEditorHostLease(owner, create, view.signal);
  // Lets the creation start. If the abort came first, `create` would not be called and nothing
  // would need release.
  await vi.advanceTimersByTimeAsync(0);
  view.abort();
  coming.resolve();
  await expect(ready).rejects.toMatchObject({ name: 'AbortError' });
  expect(release).toHaveBeenCalledOnce();
});

test('what cannot be given back keeps its document open, and is tried again', async () => {
  const release = vi.fn(async () => {}).mockRejectedValueOnce(new Error('busy'));
  await acquireEditorHostLease(owner, open(release)).ready;
  const retire = () => retireEditorHostLeases(owner.scope, owner.instance);
  // The failed release leaves the lease in the set but drops its promise, so the next call runs
  // `release` again.
  await expect(retire()).rejects.toThrow('have not confirmed release');
  await retire();
  expect(release).toHaveBeenCalledTimes(2);
});
