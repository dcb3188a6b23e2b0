import { expect, test } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWindowWorkspaceOperationQueue } from '../projects/navigation/window-operation-queue.ts';
import { WindowWorkspaceState, type FolderEntry } from './window-workspace-state.ts';

function folder(path: string, identity = `wsi_${path}`): FolderEntry {
  // The state reads nothing of a record but its identity.
  return { path, workspace: { id: `local:${identity}`, workspaceInstanceId: identity } as Workspace };
}

test('the same folders bring back their workbench id, in any order', () => {
  const state = new WindowWorkspaceState({ initialWorkspaceId: 'workbench:one' });
  state.replaceFolders([folder('/a'), folder('/b')]);
  state.beginNewWorkspace('workbench:two');
  state.replaceFolders([folder('/c')]);

  expect(state.activationIdentity([folder('/b'), folder('/a')])).toBe('workbench:one');
  expect(state.compositionForPath('/a')?.map((entry) => entry.path)).toEqual(['/a', '/b']);

  state.forgetFolder('/b');
  expect(state.compositionForPath('/a')).toBeNull();
});

test.each([
  ['/p', '/p/q', true],
  ['/p/q', '/p', true],
  ['/p', '/p/..q', true], // two dots begin a name here, not a way out
  ['/p', '/pq', false],
])('%s and %s overlap: %s', (one, other, overlap) => {
  const state = new WindowWorkspaceState();
  const show = () => state.replaceFolders([folder(one), folder(other)]);
  if (overlap) expect(show).toThrow(`are not supported: ${one} and ${other}.`);
  else show();
  expect(state.folderPaths).toEqual(overlap ? [] : [one, other]);
});

test('a refused change leaves the window as it was', () => {
  const state = new WindowWorkspaceState();
  state.replaceFolders([folder('/a')]);
  expect(() => state.replaceFolders([folder('/b', 'same'), folder('/c', 'same')])).toThrow('identity: same');
  expect(state.folderPaths).toEqual(['/a']);
});

test('a window runs one operation at a time, and none after it has closed', async () => {
  let open = true;
  const queue = createWindowWorkspaceOperationQueue<number>(() => {
    if (!open) throw new Error('The window has closed.');
  });
  const steps: string[] = [];
  let second: Promise<void> | undefined;
  const failing = queue.run(1, async () => {
    second = queue.run(1, () => void steps.push('second')); // asked for by the one that runs
    await Promise.resolve();
    steps.push('first');
    throw new Error('no');
  });
  await expect(failing).rejects.toThrow('no');
  await second;
  expect(steps).toEqual(['first', 'second']);

  void queue.run(1, async () => {
    await Promise.resolve();
    open = false;
  });
  const late = queue.run(1, () => void steps.push('late'));
  await expect(late).rejects.toThrow('The window has closed.');
  expect(steps).not.toContain('late');
});
