/*
 * Turns real folders into workspace records and checks identity, markdown dialect and refusals.
 * The configuration and git sources are stubs with fixed answers, so what differs between two
 * records comes from the disk or from the options. A hook sets `root` before each test, and the
 * tests build their folders, links and marker files below it.
 */
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import {
  createFileSystemIdentity,
  createWorkspaceInstanceId,
  inspectFolder,
} from '../files/workspace-identity.ts';
import { createWorkspaceFromPath } from './workspace-record.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));

const workspaceFromPath = createWorkspaceFromPath({
  readConfigError: async () => null,
  getWorkspaceCommitCount: async () => 3,
  readWorkspaceMarrovekRemote: async () => null,
});

test('a folder keeps its identity under another name and behind a link', async () => {
  const notes = path.join(root, 'notes');
  await mkdir(notes);
  await symlink(notes, path.join(root, 'link'));
  const before = await workspaceFromPath(notes);
  expect(await workspaceFromPath(path.join(root, 'link'))).toEqual(before);

  // The identity comes from the file system and not from the path, so the id survives the rename
  // while the name follows it. Without git metadata nothing is spread into the record, and the
  // stub's count of 3 must not turn up.
  await rename(notes, path.join(root, 'letters'));
  const after = await workspaceFromPath(path.join(root, 'letters'), { includeGitMetadata: false });
  expect(after).toMatchObject({ id: before.id, name: 'letters', hydrationState: 'metadata' });
  expect(after).not.toHaveProperty('commitCount');
});

test('folders whose numbers differ only in the last of 64 bits stay apart', () => {
  // As ordinary numbers, 2 ** 63 and 2 ** 63 + 1 round to the same value, so the numbers have to
  // stay bigints. An inode of 0 tells files apart no longer, and the path takes its place.
  const identity = (ino: bigint) => createFileSystemIdentity({ dev: 1n, ino }, '/a');
  expect(identity(2n ** 63n)).not.toBe(identity(2n ** 63n + 1n));
  expect(identity(0n)).toBe('path:/a');
  expect(createWorkspaceInstanceId('fs:16777231:1234567')).toBe('wsi_h-U94tqQmoKA6XSZitA60fsa');
});

test('a drive that keeps silent is not asked again and again', async () => {
  const search = inspectFolder(root);
  // Nothing is awaited between the two calls, so the second gets the promise still pending. Once
  // that has settled, a new call looks again.
  expect(inspectFolder(root)).toBe(search);
  await search;
  const next = inspectFolder(root);
  expect(next).not.toBe(search);
  await next;
});

test('a marker file chooses the markdown dialect, a folder of its name or one that cannot be read does not', async () => {
  const marker = path.join(root, '.dv', 'config.yml');
  // This makes `config.yml` itself a folder: `stat` succeeds, but `isFile()` is false.
  await mkdir(marker, { recursive: true });
  expect(await workspaceFromPath(root)).not.toHaveProperty('markdownDialect');
  await rm(marker, { recursive: true });
  // A link to itself makes `stat` fail, which counts as no marker.
  await symlink(marker, marker);
  expect(await workspaceFromPath(root)).not.toHaveProperty('markdownDialect');
  await rm(marker);
  // An empty file is enough, since only its kind is looked at.
  await writeFile(marker, '');
  expect((await workspaceFromPath(root)).markdownDialect).toBe('dervalin-mdx');
});

test('what is no folder cannot be opened', async () => {
  await writeFile(path.join(root, 'file'), '');
  await expect(workspaceFromPath(path.join(root, 'file'))).rejects.toThrow('Selected path is not a folder.');
  await expect(workspaceFromPath(path.join(root, 'missing'))).rejects.toThrow(
    'Unable to open folder: ENOENT',
  );
});
