/*
 * Holds renaming to its promise that a taken name is never replaced, and that a failure leaves the
 * tree as it was. The same tests run through the public function and directly through its
 * fallback, since a machine with the native call would seldom reach the fallback otherwise. A
 * second group repeats the risky cases on a drive that `rclone` mounts over `root`, so that what
 * is done through `drive` can be checked behind it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { renameOntoClaim, renameWithoutReplacing } from './rename-without-replacing.ts';

let root: string;
beforeEach(async () => {
  root = makeTestFolder();
  await mkdir(path.join(root, 'folder'));
  await writeFile(path.join(root, 'folder', 'a.md'), 'a');
  await writeFile(path.join(root, 'file'), 'file');
});

const at = (name: string) => path.join(root, name);

describe.each([renameWithoutReplacing, renameOntoClaim])('%o', (rename) => {
  test('keeps the identity of what it renames', async () => {
    // The same inode number afterwards shows that the folder was moved, not copied and deleted.
    const { ino } = await stat(at('folder'));
    await rename(at('folder'), at('renamed'));
    await rename(at('file'), at('renamed/file'));
    expect(await readdir(root)).toEqual(['renamed']);
    expect((await stat(at('renamed'))).ino).toBe(ino);
    expect(await readFile(at('renamed/file'), 'utf8')).toBe('file');
  });

  test('replaces nothing, not even an empty folder or a link to nowhere', async () => {
    await mkdir(at('empty'));
    await writeFile(at('empty-file'), '');
    await symlink('nowhere', at('link'));
    // Compared again at the end, this also reveals a claim that a failed rename has left behind.
    const before = (await readdir(root, { recursive: true })).toSorted();
    for (const from of ['file', 'folder']) {
      for (const to of ['empty', 'empty-file', 'link', 'folder', 'file']) {
        await expect(rename(at(from), at(to)), `${from} to ${to}`).rejects.toMatchObject({ code: 'EEXIST' });
      }
    }
    // The fallback can make `inside` as its claim and removes it again before the rename, which
    // then fails because a folder cannot move into itself.
    await expect(rename(at('folder'), at('folder/inside'))).rejects.toMatchObject({ code: 'EINVAL' });
    // A native call would take the name to end at the zero character and rename to "free", so this
    // name goes to the fallback, where Node refuses it.
    await expect(rename(at('file'), at('free\0name'))).rejects.toMatchObject({
      code: 'ERR_INVALID_ARG_VALUE',
    });
    await expect(rename(at('missing'), at('free'))).rejects.toMatchObject({ code: 'ENOENT' });
    expect((await readdir(root, { recursive: true })).toSorted()).toEqual(before);
  });

  test('gives a name that many want to one of them', async () => {
    const names = Array.from({ length: 20 }, (_, index) => `from-${index}`);
    await Promise.all(names.map((name) => writeFile(at(name), name)));
    // Each file holds its own name, so the text under `wanted` tells whose rename won. The 19
    // others must still have their source.
    const outcomes = await Promise.allSettled(names.map((name) => rename(at(name), at('wanted'))));
    const winner = outcomes.findIndex(({ status }) => status === 'fulfilled');
    expect(outcomes.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
    expect(await readFile(at('wanted'), 'utf8')).toBe(names[winner]);
    expect((await readdir(root)).filter((name) => name.startsWith('from-'))).toHaveLength(19);
  });
});

describe.runIf(process.platform === 'linux')('on a drive in a cloud', () => {
  let drive: string;
  beforeEach(({ skip }) => {
    const cache = makeTestFolder();
    drive = makeTestFolder();
    const mounting = spawnSync('rclone', ['mount', '--daemon', `--cache-dir=${cache}`, root, drive]);
    // Where the program is missing, `spawnSync` does not throw but gives the status null, which
    // skips the test as well.
    skip(mounting.status !== 0, 'no program is installed that shows such a drive');
    onTestFinished(() => void execFileSync('umount', ['--lazy', drive]));
  });

  test('a folder gets a new name, though none can be renamed onto another', async () => {
    await renameWithoutReplacing(path.join(drive, 'folder'), path.join(drive, 'renamed'));
    expect(await readdir(drive)).toEqual(['file', 'renamed']);
  });

  test('files keep their texts, though empty ones are stored late', async () => {
    const names = Array.from({ length: 100 }, (_, index) => `text-${index}`);
    await Promise.all(names.map((name) => writeFile(at(name), name)));
    for (const name of names) {
      await renameWithoutReplacing(path.join(drive, name), path.join(drive, `renamed-${name}`));
    }
    // Read from `root`, not through the drive, to see what was really stored. A failed read
    // becomes its message, so the comparison shows which file is missing.
    const texts = names.map((name) => readFile(at(`renamed-${name}`), 'utf8').catch(String));
    expect(await Promise.all(texts)).toEqual(names);
  });
});
