/*
 * Tests the workspace state store against a real file in a temporary folder, with made-up
 * workspace records in place of real project folders. The tests write through the store or put raw
 * text in the file, and then read back through a store, often a new one, to show what survives a
 * restart. They cover the order and id of compositions, older file shapes, renamed and removed
 * folders, and files that are damaged or unreadable.
 */
import { lstat, readdir, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWorkspaceStateStore } from './workspace-state-store.ts';

let folder: string;
let filePath: string;
beforeEach(() => {
  folder = makeTestFolder();
  filePath = path.join(folder, 'desktop-workspace-state.json');
});

/**
 * The identity follows from the path unless one is given. Two paths with the same given identity
 * stand for one folder that has moved.
 */
function workspace(folderPath: string, identity = `wsi_${folderPath}`): Workspace {
  return {
    id: `local:${identity}`,
    name: path.basename(folderPath),
    path: folderPath,
    status: 'protected',
    hydrationState: 'metadata',
    cloudState: 'local',
    workspaceInstanceId: identity,
    fsIdentity: `fs:${identity}`,
  };
}

/**
 * Each call makes a new store on the same file, so calling it again plays a new start of the
 * application.
 */
const openStore = () =>
  createWorkspaceStateStore({
    filePath,
    canonicalizeWorkspacePath: async (folderPath) => path.resolve(folderPath),
    workspaceFromPath: async (folderPath) => {
      // The one path that cannot be opened; the last test relies on it.
      if (folderPath === '/gone') throw new Error('Unable to open folder');
      return workspace(folderPath);
    },
  });

/**
 * Reads through a new store, so the paths come from the file and not from the memory of the store
 * under test.
 */
const recentPaths = async () =>
  (await openStore().getRecentWorkspacesResult()).workspaces.map((record) => record.path);

test('a composition comes back at the next start, with its id and its order', async () => {
  const store = openStore();
  await store.rememberWorkspaceComposition([workspace('/old')]);
  await store.rememberWorkspaceComposition(
    ['/a', '/b', '/c'].map((name) => workspace(name)),
    {
      workbenchWorkspaceId: 'workbench:1',
    },
  );
  const composition = { workspaceId: 'workbench:1', paths: ['/a', '/b', '/c'] };
  expect(await openStore().readLastActiveWorkspaceComposition()).toEqual(composition);
  // The recent list runs the other way round: the last folder of the composition is at the head,
  // and the older one stays behind all three.
  expect(await recentPaths()).toEqual(['/c', '/b', '/a', '/old']);
});

test('a folder of its own is a new composition', async () => {
  const store = openStore();
  await store.rememberWorkspaceComposition([workspace('/a')], { workbenchWorkspaceId: 'workbench:1' });
  expect(await store.rememberRecentWorkspacePath('/b')).toMatchObject({ path: '/b', name: 'b' });
  expect(await store.readLastActiveWorkspacePath()).toBe('/b');
  expect(await store.readLastActiveWorkspacePaths()).toEqual(['/b']);
  // Remembering a single folder does not carry on the composition before it, so the id must change
  // with the folders.
  expect((await store.readLastActiveWorkspaceComposition()).workspaceId).not.toBe('workbench:1');
});

// Each row holds the file's content, the expected recent paths and the expected active paths. In
// the second row the explicit empty list keeps the active paths empty although two folders are
// recent. In the last row the unusable entries vanish, while a bad time costs the record only its
// time.
test.each([
  [{ lastWorkspacePath: '/a' }, ['/a'], ['/a']],
  [{ lastActiveWorkspacePaths: [], recentWorkspacePaths: ['/a', '/b'] }, ['/a', '/b'], []],
  [
    { recentWorkspaces: [{ path: '/a', workspaceInstanceId: 'x' }], recentWorkspacePaths: ['/a'] },
    ['/a'],
    ['/a'],
  ],
  [{ recentWorkspaces: [null, 7, { path: ' ' }, { path: '/a', lastOpenedAt: 'soon' }] }, ['/a'], ['/a']],
])('reads the state %j of an earlier version', async (state, recent, active) => {
  await writeFile(filePath, JSON.stringify(state));
  expect(await recentPaths()).toEqual(recent);
  const { paths } = await openStore().readLastActiveWorkspaceComposition();
  expect(paths).toEqual(active);
});

test('a folder that was renamed by the user keeps its name when it moves', async () => {
  const store = openStore();
  await store.rememberWorkspaceComposition([workspace('/a', 'same')]);
  await store.renameRecentWorkspacePath('/a', ' Letters ');
  // Same identity under another path: the list must hold one record with the new path and the name
  // the user gave, trimmed.
  await store.rememberWorkspaceComposition([workspace('/moved', 'same')]);
  expect((await store.getRecentWorkspacesResult()).workspaces).toMatchObject([
    { path: '/moved', name: 'Letters' },
  ]);
});

test('removing another folder leaves the open composition its id', async () => {
  const store = openStore();
  await store.rememberWorkspaceComposition([workspace('/other')]);
  await store.rememberWorkspaceComposition([workspace('/a')], { workbenchWorkspaceId: 'workbench:1' });
  // The removed folder is recent but not part of the open composition, so neither its folder nor
  // its id may change.
  await store.removeRecentWorkspacePath('/other');
  expect((await store.readLastActiveWorkspaceComposition()).workspaceId).toBe('workbench:1');
  await expect(store.requireRecentWorkspacePath('/other')).rejects.toThrow('not in the main-process recent');
});

test('a damaged file is moved aside once, and reported until the next write', async () => {
  // JSON that breaks off in the middle, as after an interrupted write.
  await writeFile(filePath, '{"version": 7, "recent');
  const store = openStore();
  // This first reading finds the damage and moves the file; the caller gets an empty composition
  // instead of an error.
  expect(await store.readLastActiveWorkspaceComposition()).toEqual({ workspaceId: null, paths: [] });
  expect((await readdir(folder)).filter((name) => name.includes('.corrupt.'))).toHaveLength(1);
  // The second reading finds no file to move, yet still has to report what happened.
  expect((await store.getRecentWorkspacesResult()).errors[0]?.error).toContain('was corrupt and moved to');
  await store.rememberWorkspaceComposition([workspace('/a')]);
  expect((await store.getRecentWorkspacesResult()).errors).toEqual([]);
  // The new state file and the one moved aside: the write has left nothing else in the folder.
  expect(await readdir(folder)).toHaveLength(2);
});

test('a file that cannot be read for now is never replaced', async () => {
  await symlink(filePath, filePath); // a link to itself is there, and every reading of it fails
  await expect(openStore().rememberWorkspaceComposition([workspace('/b')])).rejects.toThrow('ELOOP');
  // Checked with lstat, which looks at the link itself; following it would fail as the reading
  // did.
  expect((await lstat(filePath)).isSymbolicLink()).toBe(true);
});

test('a folder that cannot be opened stays in the list with its reason', async () => {
  const store = openStore();
  await store.rememberWorkspaceComposition([workspace('/gone'), workspace('/a')]);
  const { items, errors, hydrated } = await store.hydrateRecentWorkspacesResult();
  // The recent list reverses the composition, so /a comes first and /gone second, with its error.
  expect(items.map((item) => item.workspace.hydrationState)).toEqual(['metadata', 'error']);
  expect({ errors, hydrated }).toEqual({
    errors: [{ path: '/gone', error: 'Unable to open folder' }],
    hydrated: true,
  });
});
