/*
 * Checks how a workspace context queues, announces, delays and refuses changes to its folders.
 * `contextOf` builds a context from bare names, and its `names` reads the current folders back as
 * one string. Changes start in a later microtask, so a test can line up several calls, or settle a
 * barrier, before the first one runs.
 */
import { expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import {
  createWorkbenchWorkspace,
  createWorkspaceFolder,
  WorkbenchWorkspaceContext,
  type WillChangeWorkspaceFoldersEvent,
} from './workbench-workspace.ts';

function workspace(name: string): Workspace {
  // The instance id takes precedence over `id` as the folder's id, so tests can address a folder
  // by its bare name.
  return {
    id: `local:${name}`,
    name,
    path: `/${name}`,
    status: 'protected',
    cloudState: 'local',
    hydrationState: 'ready',
    workspaceInstanceId: name,
    fsIdentity: name,
  };
}

const folder = (name: string) => createWorkspaceFolder(workspace(name));

function contextOf(...names: string[]) {
  const context = new WorkbenchWorkspaceContext(createWorkbenchWorkspace(names.map(workspace), { id: 'w' }));
  return {
    context,
    names: () =>
      context
        .getWorkspace()
        .folders.map(({ name }) => name)
        .join(' '),
  };
}

test('changes run one after another, each on what the one before left', async () => {
  const { context, names } = contextOf('a', 'b');
  const before = context.getWorkspace();
  const events: string[] = [];
  context.onDidChangeWorkspaceFolders(({ revision, added, removed, changed }) =>
    events.push(
      [revision, ...[added, removed, changed].map((list) => list.map(({ id }) => id).join())].join('|'),
    ),
  );

  const attached = context.attachFolder(folder('c'));
  const refused = context.attachFolder(folder('a'));
  const reordered = context.reorderFolder('c', 0);
  const detached = context.detachFolder('a');
  expect(context.getWorkspace()).toBe(before);
  await expect(refused).rejects.toThrow('Workspace Folder a is already attached.');
  await Promise.all([attached, reordered, detached]);

  expect(names()).toBe('c b');
  expect(context.getWorkspace()).toMatchObject({ id: 'w', revision: 3 });
  // The fields are revision, added, removed and changed. Moving c to the front shifts all three
  // places; detaching a then moves only b, from 2 to 1, as c stays at 0. The refused change uses
  // up no revision.
  expect(events).toEqual(['1|c||', '2|||c,a,b', '3||a|b']);
});

test('a change that changes nothing is none', async () => {
  const { context } = contextOf('a', 'b');
  const listener = vi.fn();
  context.onWillChangeWorkspaceFolders(listener);
  const current = context.getWorkspace();
  // Both new folders carry index 0, but they get their places before they are compared, so they
  // match the known ones and no new record is made.
  expect(await context.replaceFolders([folder('a'), folder('b')])).toBe(current);
  expect(await context.detachFolder('unknown')).toBe(current);
  expect(listener).not.toHaveBeenCalled();
});

test('a change waits for everything that joined it, and fails with it', async () => {
  const { context, names } = contextOf('a');
  const save = Promise.withResolvers<void>();
  const slowSave = Promise.withResolvers<void>();
  const stop = context.onWillChangeWorkspaceFolders((event) => {
    event.join(save.promise);
    event.join(slowSave.promise);
  });

  const change = context.attachFolder(folder('b'));
  const settled = vi.fn();
  change.catch(settled);
  save.reject(new Error('The disk is full.'));
  // The timer fires after the pending microtasks, so a change that did not wait for `slowSave`
  // would have failed by then.
  await new Promise((resolve) => setTimeout(resolve));
  expect(settled).not.toHaveBeenCalled(); // the next change must not begin while a save still runs
  slowSave.resolve();
  await expect(change).rejects.toThrow('The disk is full.');
  expect(names()).toBe('a');

  // Left in place, the listener would join the rejected `save` again and fail this change too.
  stop();
  await context.attachFolder(folder('b'));
  expect(context.getWorkspace().revision).toBe(1);
});

test('a change can be vetoed, but only at once', async () => {
  const { context, names } = contextOf('a');
  let event: WillChangeWorkspaceFoldersEvent | undefined;
  const stop = context.onWillChangeWorkspaceFolders((asked) => {
    event = asked;
    // The veto throws before any barrier is awaited, but `join` has already attached a rejection
    // handler, so this error does not surface as unhandled.
    asked.join(Promise.reject(new Error('nobody waits for this')));
    asked.veto('Agents are running.');
  });
  await expect(context.detachFolder('a')).rejects.toThrow('Agents are running.');
  expect(names()).toBe('a');
  expect(() => event?.join(Promise.resolve())).toThrow('joined synchronously');
  expect(() => event?.veto()).toThrow('vetoed synchronously');
  stop();
  // Only creating a workspace requires a folder; detaching may leave none.
  expect((await context.detachFolder('a')).folders).toEqual([]);
});

test('refuses two folders of one identity', async () => {
  // The context's constructor throws at once, whereas a queued change reports the duplicate by
  // rejecting, before the revision moves.
  expect(() => contextOf('a', 'a')).toThrow('Duplicate Workspace Folder identity: a.');
  const { context } = contextOf('a');
  await expect(context.replaceFolders([folder('b'), folder('b')])).rejects.toThrow('Duplicate');
  expect(context.getWorkspace().revision).toBe(0);
});
