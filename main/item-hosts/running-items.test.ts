/*
 * Runs the real lifecycle supervisor beneath the running items, with a start that never yields a
 * host. `starting` ignores the function it is given, so both attempts hang on `ending` until the
 * test rejects it, and `begin` is not reached. Ending an item therefore comes down to calling its
 * `release`.
 */
import { expect, test, vi } from 'vitest';
import type { ProjectOperation } from '../projects/sessions/project-operation-registry.ts';
import { createItemLifecycleSupervisor } from './item-lifecycle-supervisor.ts';
import { createRunningItems } from './running-items.ts';

const operationOf = (ownerId: number) =>
  ({
    context: { ownerId, projectId: 'project', generation: 'one', rootPath: '/garden' },
    assertCurrent() {},
  }) as unknown as ProjectOperation;

test('what two windows ask for at once runs once, and can begin again when nothing of it is left', async () => {
  const { promise: ending, reject: end } = Promise.withResolvers<never>();
  const starting = vi.fn(() => ending);
  const items = createRunningItems({
    kind: 'agent',
    hosts: { lifecycle: createItemLifecycleSupervisor(), startInTurn: starting, budget: {} as never },
    sessionOf: (session: { readonly instanceId: string }) => session,
    onFailure: () => expect.unreachable(),
    runtime: {} as never,
    module: '',
    initialize: {},
  });
  const release = vi.fn();
  const life = { begin: () => expect.unreachable(), release };
  const start = (ownerId: number) =>
    items.start({ id: 'talk', itemId: `tab-${ownerId}`, creationId: 'first' }, operationOf(ownerId), life);
  const first = start(1);
  await expect(start(2)).rejects.toMatchObject({ code: 'SESSION_DUPLICATE' });
  expect(items.find('talk')).toMatchObject({ ownerId: 1 });

  const closing = items.closeProject(1, '/garden');
  // `closeProject` has marked the first as terminated before it returns its promise, so this joins
  // that clean-up instead of being refused as a duplicate.
  start(2).catch(() => {}); // waits for that
  await closing;
  expect(release).toHaveBeenCalledOnce();
  await expect.poll(() => items.find('talk')).toMatchObject({ ownerId: 2 });
  expect(starting).toHaveBeenCalledTimes(2);

  // Rejects both starts. The first was already terminated, so SESSION_STALE replaces this error;
  // the second's rejection is swallowed above.
  end(new Error('Killed.'));
  await expect(first).rejects.toMatchObject({ code: 'SESSION_STALE' });
});
