/*
 * Holds the queue to its order, its sharing of equal keys and its holds. A helper makes a fresh
 * queue and work that stays pending until the case ends it, so the list of started names shows
 * what has been let through so far.
 */
import { expect, test } from 'vitest';
import { ResourceOperationQueue } from './resource-operation-queue.ts';

function open() {
  const queue = new ResourceOperationQueue();
  const started: string[] = [];
  const run = (name: string, resources: readonly (string | null)[], key?: string) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const scopes = resources.map((resource) => ({ storageIdentity: 'disk', resource }));
    const done = queue.run(scopes, () => (started.push(name), promise), {
      ...(key !== undefined && { coalesceKey: key, heldKey: key }),
      leavesDocuments: name.startsWith('copy'),
    });
    return {
      done,
      end: async () => {
        resolve();
        await done;
        await settle();
      },
    };
  };
  return { queue, started, run };
}
/**
 * Work starts a few promise turns after it is admitted; five turns let that happen before the list
 * is read.
 */
async function settle(): Promise<void> {
  for (let tick = 0; tick < 5; tick += 1) await Promise.resolve();
}

test('operations that touch wait for each other in order, and no others do', async () => {
  const { queue, started, run } = open();
  const move = run('move a', ['a', 'b/a']);
  run('close a/x', ['./a/x']);
  run('close ab', ['ab']);
  run('copy to the top', ['c', null]);
  const late = run('close c', ['c']);
  await settle();
  // a/x lies below a and waits, while ab is a different name and starts. The copy's null stands
  // for the whole storage, so it waits too, and c waits behind it.
  expect(started).toEqual(['move a', 'close ab']);
  const isBlocked = [
    queue.isBlocked('disk', 'a//x/'),
    queue.isBlocked('other', 'a'),
    queue.isBlocked('disk', 'd'),
  ];
  // The waiting copy covers d as well, but it leaves documents open and so does not block them.
  expect(isBlocked).toEqual([true, false, false]);
  await move.end();
  expect(started).toEqual(['move a', 'close ab', 'close a/x']);
  late.done.catch(() => {});
});

test('the same operation is done once', async () => {
  const { started, run } = open();
  const first = run('close', ['a'], 'close:a');
  expect(run('again', ['a'], 'close:a').done).toBe(first.done);
  await first.end();
  run('later', ['a'], 'close:a');
  await settle();
  expect(started).toEqual(['close', 'later']);
});

test('what is not settled keeps everybody else away', async () => {
  const { queue, started, run } = open();
  const release = queue.hold([{ storageIdentity: 'disk', resource: 'a' }], 'move:a');
  // Refused instead of queued, because a/x lies below the held a and the call brings no key.
  await expect(run('delete a/x', ['a/x']).done).rejects.toThrow('must be reconciled first');
  await run('move a', ['a'], 'move:a').end();
  release();
  await run('delete a/x', ['a/x']).end();
  expect(started).toEqual(['move a', 'delete a/x']);
});
