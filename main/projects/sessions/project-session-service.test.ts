/*
 * Exercises the project session service through its public methods, with one companion that ends
 * tasks and another that hears of closed projects. No page is found, so changes are published to
 * nobody, and a close gives up on a stuck task after 20 milliseconds. The last test works with
 * real folders, because the service itself looks up on disk whether a project still stands at its
 * former place; the others need only paths and made-up identities.
 */
import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { resolveLocalWorkspaceIdentity } from '#local-api/files/workspace-identity.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createProjectSessionService } from './project-session-service.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';

/**
 * The project's id comes from the workspace instance, not from the path, so a given identity lets
 * two paths stand for one project or one path for two.
 */
function folder(path: string, identity = `wsi_${path}`): FolderEntry {
  return { path, workspace: { id: `local:${identity}`, workspaceInstanceId: identity } as Workspace };
}

function setUp(endTasks: (ownerId: number, rootPath: string) => Promise<unknown> = async () => {}) {
  const sessions = createProjectSessionService({ findPage: () => null }, 20);
  const closed = vi.fn();
  sessions.join({ name: 'terminal', endTasks });
  sessions.join({ name: 'workspace', closed });
  return { sessions, closed };
}

test('a folder and a project belong to one window only', () => {
  const { sessions } = setUp();
  const record = sessions.open(1, folder('/a'));
  expect(sessions.open(1, folder('/a'))).toBe(record);
  expect(() => sessions.open(2, folder('/a'))).toThrow('already owned by another context');
  // The path is new but the identity is that of /a, so even the window that owns /a may not open
  // it a second time.
  expect(() => sessions.open(1, folder('/link-to-a', 'wsi_/a'))).toThrow('already owned by another context');
});

test('a window that could not close can save in all of its folders', async () => {
  const { sessions, closed } = setUp(async (_owner, rootPath) => {
    if (rootPath === '/b') throw new Error('still running');
  });
  const context = sessions.open(1, folder('/a'));
  sessions.open(1, folder('/b'));

  expect(await sessions.closeWindow(1)).toEqual({ closed: false });

  // /a had stopped and /b had not, so both were resumed: /a is open again, /b stays in closing
  // with the name of the companion that failed, and both remain among the roots.
  expect(sessions.roots(1)).toEqual(['/a', '/b']);
  expect(sessions.snapshot(1).projects).toMatchObject([
    { rootPath: '/a', state: 'open', failures: [] },
    { rootPath: '/b', state: 'closing', failures: ['terminal'] },
  ]);
  expect(() => sessions.assertWindowOpen(1)).not.toThrow();

  await expect(sessions.closeRoots(1, ['/a', '/b'])).rejects.toMatchObject({ code: 'PROJECT_CLOSE_FAILED' });
  expect(sessions.require(1, context).rootPath).toBe('/a'); // the very same project, with its watches
  expect(closed).not.toHaveBeenCalled();
});

test('an operation that outlives its project fails, and the project waits for it', async () => {
  const { sessions } = setUp();
  const context = sessions.open(1, folder('/a'));
  // Ends only when closing the project aborts its signal. Its result then comes too late, and the
  // caller gets PROJECT_STALE in place of 'done'.
  const operation = sessions.run(1, context, async ({ signal }) => {
    await new Promise((resolve) => signal.addEventListener('abort', resolve));
    return 'done';
  });
  // Attached before the close begins: the rejection arrives while closeRoot is being awaited and
  // would otherwise count as unhandled.
  const late = expect(operation).rejects.toMatchObject({ code: 'PROJECT_STALE' });

  await expect(sessions.closeRoot(1, '/a')).resolves.toEqual({ closed: true });
  await late;
  expect(() => sessions.require(1, context)).toThrow('no longer open');
  expect(sessions.require(1, context, { allowClosed: true }).state).toBe('closed');
  expect(sessions.open(1, folder('/a')).generation).not.toBe(context.generation);
});

test('a task that never ends is named, and a later attempt closes the project', async () => {
  let stuck = true;
  const { sessions } = setUp(() => (stuck ? new Promise(() => {}) : Promise.resolve()));
  sessions.open(1, folder('/a'));
  await expect(sessions.closeRoot(1, '/a')).rejects.toMatchObject({
    code: 'PROJECT_CLOSE_FAILED',
  });
  expect(sessions.snapshot(1).projects[0]?.failures).toEqual(['terminal']);
  expect(sessions.releaseWindow(1)).toBe(false);

  // The companion reads this flag at each call, so the second closeRoot asks it again and gets a
  // promise that resolves.
  stuck = false;
  await sessions.closeRoot(1, '/a');
  expect(sessions.releaseWindow(1)).toBe(true);
});

test('a folder replaced by another one opens anew unless the window still shows the old one', async () => {
  const { sessions } = setUp();
  sessions.open(1, folder('/a', 'before'));
  // Refused before anything is closed, so the call below still finds the project of the old folder
  // and has something to replace.
  await expect(sessions.retainForPresentation(1, folder('/a', 'after'), true)).rejects.toMatchObject({
    code: 'PROJECT_STALE',
  });
  const record = await sessions.retainForPresentation(1, folder('/a', 'after'), false);
  expect(record.projectId).toBe('after');
});

test('a folder that somebody has moved can be opened where it is now', async () => {
  const place = makeTestFolder();
  const before = join(place, 'before');
  const after = join(place, 'after');
  await mkdir(before);
  const { workspaceInstanceId } = await resolveLocalWorkspaceIdentity(before);
  const { sessions } = setUp();
  sessions.open(1, folder(before, workspaceInstanceId));
  const open = (window: number) =>
    sessions.retainForPresentation(window, folder(after, workspaceInstanceId), false);
  // The former place still resolves to the same identity, so window 2 is refused. After the rename
  // it no longer resolves, and window 1 may close its record there and open the new path.
  await expect(open(2)).rejects.toThrow('already owned by another context');

  await rename(before, after);

  await open(1);
  expect(sessions.roots(1)).toEqual([after]);
});
