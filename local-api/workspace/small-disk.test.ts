/*
 * Runs the workspace write operations against a real file system of 1 MB, to see what is left when
 * the disk is full or turns read-only. The disk is a tmpfs mounted inside a temporary folder, so
 * the folder around it belongs to another file system. Both tests share this one mount and run in
 * order: the read-only test has to come last, since nothing makes the disk writable again.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { copyWorkspaceEntry } from './copy-entries.ts';
import { importWorkspaceEntries } from './import-entries.ts';
import { createWorkspaceEntry, moveWorkspaceEntry } from './workspace-entries.ts';
import { writeWorkspaceTextFile } from './workspace-saves.ts';

const run = promisify(execFile);

let root: string;
let disk: string;
let mounted: boolean;
const mount = (options: string) => run('mount', ['-t', 'tmpfs', '-o', options, 'tmpfs', disk]);

beforeAll(async () => {
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'marrovek-disk-')));
  disk = path.join(root, 'disk');
  await mkdir(disk);
  // Mounting usually needs special rights. A failure is kept as false instead of thrown, so that
  // the tests are skipped and do not fail.
  mounted = await mount('size=1m').then(
    () => true,
    () => false,
  );
});
afterAll(async () => {
  // A folder that still has a disk mounted on it cannot be removed, so this has to come before the
  // rm.
  if (mounted) await run('umount', [disk]);
  await rm(root, { recursive: true });
});
beforeEach(({ skip }) => skip(!mounted, 'this user or system may not mount a disk of its own'));

test('a full disk keeps the old bytes and no halves of new ones', async () => {
  await writeFile(path.join(disk, 'a.md'), 'a'.repeat(400_000));
  await mkdir(path.join(root, 'folder'));
  await writeFile(path.join(root, 'folder', 'one'), 'one');
  await writeFile(path.join(root, 'folder', 'big'), Buffer.alloc(2_000_000));

  // The disk holds 1,048,576 bytes. 800,000 would fit alone, but not beside the 400,000 of a.md,
  // so the save fails only if the old bytes are kept until the new ones are written.
  const tooMuch = 'b'.repeat(800_000);
  await expect(writeWorkspaceTextFile(disk, 'a.md', tooMuch)).rejects.toMatchObject({ code: 'ENOSPC' });
  const created = createWorkspaceEntry(disk, { name: 'b.md', kind: 'file', content: tooMuch });
  await expect(created).rejects.toThrow(/^Unable to create file: ENOSPC/);
  const copied = copyWorkspaceEntry(root, { fromPath: 'folder', targetFolderPath: 'disk' });
  await expect(copied).rejects.toThrow(/^Unable to copy entry: ENOSPC/);
  const imported = importWorkspaceEntries(disk, { sourcePaths: [path.join(root, 'folder')] });
  await expect(imported).rejects.toThrow(/^Unable to import folder: ENOSPC/);
  // A rename cannot cross from one file system to another. The move reports that and does not fall
  // back to copying.
  const moved = moveWorkspaceEntry(root, { fromPath: 'folder', toPath: 'disk/folder' });
  await expect(moved).rejects.toThrow(/^Unable to move entry: EXDEV/);

  // Any temporary file or half-copied folder that a failed operation left behind would show up
  // here.
  expect(await readdir(disk)).toEqual(['a.md']);
  expect(await readFile(path.join(disk, 'a.md'), 'utf8')).toBe('a'.repeat(400_000));
  await writeWorkspaceTextFile(disk, 'a.md', 'c'.repeat(500_000)); // there was room for that all the time
});

test('a disk that turns read-only keeps the old bytes', async () => {
  await writeFile(path.join(disk, 'a.md'), 'old');
  // A remount changes the options of the mounted disk and keeps its files, so a.md is still there
  // to be read.
  await mount('remount,ro');
  await expect(writeWorkspaceTextFile(disk, 'a.md', 'new')).rejects.toMatchObject({ code: 'EROFS' });
  expect(await readFile(path.join(disk, 'a.md'), 'utf8')).toBe('old');
});
