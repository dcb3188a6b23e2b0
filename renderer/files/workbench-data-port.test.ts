/*
 * Tests the data port that puts several folders behind one set of addresses. Each test opens a
 * window over fake storages and a fake desktop, calls the port with full addresses, and checks
 * both what comes back and what the fakes were given: paths inside a folder, decoded.
 */
import { expect, test, vi } from 'vitest';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataPort } from '#ui/core/data-port.ts';
import type { DatabasePreviewPort } from '#ui/core/preview-services.ts';
import { createWorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { createWorkbenchDataPort } from './workbench-data-port.ts';

/**
 * Without a path this is the address of the folder itself, with no slash at the end. The path is
 * not encoded here, so callers write %20 themselves.
 */
const inFolder = (folder: string, path = '') => `marrovek-local://workspace/${folder}${path && `/${path}`}`;

/** A window with these folders, each with a storage that answers every copy and move. */
function open(...names: readonly string[]) {
  const workspaces = names.map(
    (name) => ({ id: name, workspaceInstanceId: name, path: `/home/${name}`, name }) as Workspace,
  );
  // Made anew by each call of open, so no test sees the calls of another.
  const storage = {
    listChildren: vi.fn<DataPort['listChildren']>(async () => [
      { id: 'a b.md', path: 'a b.md', name: 'a b.md', type: 'markdown' },
    ]),
    moveNode: vi.fn<NonNullable<DataPort['moveNode']>>(async () => {}),
    copyNode: vi.fn<NonNullable<DataPort['copyNode']>>(async () => ({ path: 'copied.md' })),
    previewServices: { database: { open: vi.fn<DatabasePreviewPort['open']>() } },
  };
  const desktop = {
    copyEntryBetweenRoots: vi.fn(async () => ({ path: 'docs/copied.md' })),
    revokeFileUrl: async () => ({ revoked: true }),
  };
  // All folders share one storage, so its calls show the path but not which folder was meant.
  const ports = new Map<string, DataPort>(names.map((name) => [name, storage]));
  const port = createWorkbenchDataPort(createWorkbenchWorkspace(workspaces), ports, desktop);
  return { port, storage, desktop };
}

test('every folder has a row, and its entries are named by the folder and their path', async () => {
  const { port, storage } = open('garden', 'kitchen');
  expect(await port.listChildren(null)).toMatchObject([
    { path: inFolder('garden'), name: 'garden', workspaceFolderRoot: true },
    { path: inFolder('kitchen'), name: 'kitchen', workspaceFolderRoot: true },
  ]);
  // The address is decoded on the way in, and the name with a space is encoded on the way out. The
  // 900 is handed on unchanged.
  const [entry] = await port.listChildren(inFolder('garden', 'my%20plans'), 900);
  expect(storage.listChildren).toHaveBeenCalledWith('my plans', 900);
  expect(entry).toMatchObject({ path: inFolder('garden', 'a%20b.md'), workspaceFolderId: 'garden' });
});

test('a plain path is enough only where there is one folder', async () => {
  const { port, storage } = open('garden');
  await port.moveNode('a.md', 'b.md');
  expect(storage.moveNode).toHaveBeenCalledWith('a.md', 'b.md');
  // With two folders a.md could be in either, so the move is refused instead of falling to the
  // first.
  await expect(open('garden', 'kitchen').port.moveNode('a.md', 'b.md')).rejects.toThrow('ambiguous');
});

// The source of the first row is a whole folder too, yet the message is about crossing folders:
// that is looked at first.
test.each([
  ['moved across folders', 'moveNode', inFolder('garden'), inFolder('kitchen', 'a'), 'Move across Projects'],
  ['moved as a folder', 'moveNode', inFolder('garden'), inFolder('garden', 'a'), 'cannot be moved'],
  ['copied as a folder', 'copyNode', inFolder('garden'), inFolder('kitchen'), 'cannot be copied'],
  ['taken from elsewhere', 'copyNode', inFolder('attic', 'a'), inFolder('kitchen'), 'outside the current'],
  ['named by a damaged address', 'copyNode', 'marrovek-local:/a', null, 'Malformed Resource URI'],
] as const)('nothing is %s', async (_case, operation, from, to, message) => {
  const { port, storage, desktop } = open('garden', 'kitchen');
  // The refusal has to be a rejected promise; an error thrown right away would end the test here.
  const action = operation === 'moveNode' ? port.moveNode(from, to) : port.copyNode(from, to, {});
  await expect(action).rejects.toThrow(message);
  // Refused before anything is touched, whichever of the three ways the operation would have
  // taken.
  for (const call of [storage.moveNode, storage.copyNode, desktop.copyEntryBetweenRoots]) {
    expect(call).not.toHaveBeenCalled();
  }
});

test('an entry is copied into another folder by the main process', async () => {
  const { port, desktop } = open('garden', 'kitchen');
  // The target is the folder itself, which the desktop is told as null.
  const copy = await port.copyNode(inFolder('garden', 'a%20b.md'), inFolder('kitchen'), {
    forceDuplicateName: true,
  });
  // The desktop answers with a path inside the target folder, and the port makes a full address of
  // it.
  expect(copy).toEqual({ path: inFolder('kitchen', 'docs/copied.md') });
  expect(desktop.copyEntryBetweenRoots).toHaveBeenCalledWith({
    sourceRootPath: '/home/garden',
    targetRootPath: '/home/kitchen',
    fromPath: 'a b.md',
    targetFolderPath: null,
    forceDuplicateName: true,
  });
});

test('viewers get the services that the folders have, and no others', async () => {
  const { port, storage } = open('garden', 'kitchen');
  // The fake storage has a database service only, so no other key may appear.
  expect(Object.keys(port.previewServices)).toEqual(['database']);
  const { signal } = new AbortController();
  // The service gets the decoded path inside its folder and the very signal of the caller, so that
  // aborting reaches it.
  await port.previewServices.database!.open(inFolder('kitchen', 'my%20recipes.db'), signal);
  expect(storage.previewServices.database.open).toHaveBeenCalledWith('my recipes.db', signal);
});
