/*
 * Checks how the window's folders respond to a repeated request and to two at once. A fake bridge
 * answers in place of the main process, and each test starts with /garden restored and open.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWindowWorkspaces, type WindowWorkspaces } from './window-workspaces.ts';

/** As the main process answers for a folder. */
function opened(path: string) {
  const name = path.slice(1);
  const workspace = { path, name, id: name, workspaceInstanceId: name } as Workspace;
  return {
    status: 'opened-current',
    workspaceId: `workbench:${path}`,
    path,
    workspace,
    workspaces: [workspace],
  };
}

let workspaces: WindowWorkspaces;
beforeEach(async () => {
  workspaces = createWindowWorkspaces({
    getInitialWorkspace: async () => ({ ...opened('/garden'), error: null }),
    openWorkspaceInCurrentWindow: async (path: string) => opened(path),
    onWorkspaceOpenRequested: () => () => {},
  } as Partial<Parameters<typeof createWindowWorkspaces>[0]> as Parameters<typeof createWindowWorkspaces>[0]);
  // Restoring goes on after the creating call has returned, so a test that did not wait could
  // still meet the phase 'restoring'.
  await vi.waitUntil(() => workspaces.getState().phase === 'open');
});

test('a folder that is asked for while the window shows it keeps its documents', async () => {
  const before = workspaces.getState();
  expect(await workspaces.openRecent('/garden')).toBe(true);
  // Compares identity: opening the folder anew would have built another state object with another
  // context.
  expect(workspaces.getState()).toBe(before);
});

test('the last of two quick choices is shown', async () => {
  // Both requests start before either is shown. Were they shown in the other order, /garden would
  // count as already open and /kitchen would remain.
  await Promise.all(['/kitchen', '/garden'].map(workspaces.openRecent));
  expect(workspaces.getState()).toMatchObject({ workspace: { id: 'workbench:/garden' } });
});
