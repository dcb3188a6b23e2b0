import { mkdir, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { createWorkspaceResourceResolver } from './workspace-resource-resolver.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';
import { registerResourceTransferIpcHandlers } from './resource-transfer-ipc.ts';

let parent: string;
let garden: string;
let page: FakePage;
let folders: readonly FolderEntry[];
/** What happens while the folder is being looked up. */
let meanwhile: () => void;

beforeEach(async () => {
  parent = makeTestFolder();
  garden = path.join(parent, 'garden');
  await mkdir(garden);
  await writeFile(path.join(parent, 'secret.txt'), '');
  await writeFile(path.join(garden, 'read me.md'), '');
  // One link stays inside the garden and one leads out of it; the first must resolve to its
  // target, the second must be refused.
  await symlink('read me.md', path.join(garden, 'link.md'));
  await symlink('../secret.txt', path.join(garden, 'out.txt'));
  const workspace = { id: 'w1', workspaceInstanceId: 'i1', name: 'Garden' } as Workspace;
  folders = [{ path: garden, workspace }];
  meanwhile = () => {};
  const fake = createFakeRuntime();
  registerResourceTransferIpcHandlers(fake.runtime.requests, {
    resolveWorkspaceResource: createWorkspaceResourceResolver({
      // Read anew at each call, so a test that reassigns the list affects a request already under
      // way.
      getWindowFolders: () => folders,
      async authorizeWorkspaceRoot(_, rootPath) {
        // Runs after the resolver has found the folder and before it checks that the folder is
        // still attached.
        meanwhile();
        return String(rootPath);
      },
    }),
    requireRecentWorkspacePath: async () => garden,
  });
  page = await fake.openPage();
});

const ask = (action: string, request: Wire) => page.request(`resource-transfer:${action}`, request);
const resolve = (request: Wire) => ask('resolve', request);
const reference = (name: string) => `marrovek-local://workspace/i1/${name}`;
/**
 * The older form: a plain relative path, with its folder and workspace id sent beside it. Here w1
 * is the id of the workspace record, while references carry the instance id i1.
 */
const legacy = (name: string) => ({ resources: [name], rootPath: garden, sourceWorkspaceId: 'w1' });

test('an entry is named by what it really is', async () => {
  const readMe = {
    resourceUri: reference('read%20me.md'),
    folderId: 'i1',
    workspaceRoot: garden,
    workspaceName: 'Garden',
    relativePath: 'read me.md',
    absolutePath: path.join(garden, 'read me.md'),
    entryType: 'file',
  };
  // The link and its target give equal entries, because the resolver reports the real path;
  // duplicates are not merged either.
  expect(await resolve({ resources: [reference('link.md'), reference('read%20me.md')] })).toEqual([
    readMe,
    readMe,
  ]);
  expect(await resolve(legacy('read me.md'))).toEqual([readMe]);
  // A reference without a path means the folder itself, whose relative path is reported as a dot.
  expect(await resolve({ resources: ['marrovek-local://workspace/i1'] })).toMatchObject([
    { relativePath: '.', absolutePath: garden, entryType: 'directory' },
  ]);
  // A project root takes another route: it needs no attached folder, only the lookup of recent
  // workspaces, and the answer has no reference.
  expect(await resolve({ projectRootPath: garden })).toEqual([
    { absolutePath: garden, entryType: 'directory' },
  ]);
});

test('entries that may be dragged into other programs lie in the page as real files, if they are the window’s own', async () => {
  await ask('hold', { resources: [reference('read%20me.md')] });
  const held = { 'marrovek-held-files': [path.join(garden, 'read me.md')] };
  expect(page.heldFiles).toEqual(held);
  // The refusal comes before anything is handed to the page, so the files held earlier stay as
  // they were.
  await expect(ask('hold', { resources: [reference('out.txt')] })).rejects.toThrow('outside its owning');
  expect(page.heldFiles).toEqual(held);
});

/**
 * The message for plain paths that are turned down by their text alone, before any folder is
 * looked up.
 */
const UNQUALIFIED = 'A root-qualified resource reference is required.';

test.each<[string, () => Wire, string]>([
  ['a link out of the folder', () => ({ resources: [reference('out.txt')] }), 'outside its owning project'],
  ['a folder of another window', () => ({ resources: ['marrovek-local://workspace/i2/a'] }), 'no longer'],
  ['a path without its owner', () => ({ resources: ['read me.md'] }), 'explicit source project identity'],
  ['a path out of the folder', () => legacy('a/../../secret.txt'), UNQUALIFIED],
  ['a path of the machine', () => legacy(path.join(parent, 'secret.txt')), UNQUALIFIED],
  ['a path of another platform', () => legacy('..\\secret.txt'), UNQUALIFIED],
  ['too many', () => ({ resources: Array<Wire>(33).fill(reference('a')) }), 'Between 1 and 32'],
])('refuses %s', async (_, request, message) => {
  // The requests are built inside the test, since garden and parent have no value yet when the
  // table is made.
  await expect(resolve(request())).rejects.toThrow(message);
});

test('a folder that is closed meanwhile gives nothing away', async () => {
  // The first lookup still finds the garden; the list is emptied during authorization, so the
  // second lookup fails although the link itself is fine.
  meanwhile = () => void (folders = []);
  await expect(resolve({ resources: [reference('link.md')] })).rejects.toThrow('detached while resolving');
});

test('where the system has no drags of its own, a drop is one from elsewhere', async () => {
  expect(await ask('start-drag', { resources: [reference('link.md')] })).toBe(false);
  expect(await ask('claim-drop', { intent: 'editor-open', paths: [garden] })).toBeNull();
  expect(await ask('inspect-drop', { paths: [garden] })).toEqual({
    entries: [{ path: garden, name: 'garden', entryType: 'directory' }],
  });
  await expect(ask('inspect-drop', { paths: ['garden'] })).rejects.toThrow('must be absolute');
});
