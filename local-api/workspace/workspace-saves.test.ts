/*
 * Saves over real files in a folder that starts with `a.md` holding `old`, then checks both the
 * outcome and what the folder holds. Listing the folder matters as much as reading the file,
 * because a temporary file left behind would show there. Some tests use the workspace's save
 * functions; others call the atomic write or `replaceFile` directly, with a callback that plays
 * another program in the middle of the save. Expected versions are computed from the bytes.
 */
import { renameSync, writeFileSync } from 'node:fs';
import {
  chmod,
  chown,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
  type FileHandle,
} from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { replaceFile } from '../files/replace-file.ts';
import { getWorkspaceFileVersion, writeWorkspaceFileAtomic } from '../files/versioned-write.ts';
import { makeTestFolder } from '../test-folder.ts';
import { writeWorkspaceBinaryFile, writeWorkspaceTextFile } from './workspace-saves.ts';

const CONFLICT = { code: 'WORKSPACE_VERSION_CONFLICT' };

let root: string;
beforeEach(async () => {
  root = makeTestFolder();
  await writeFile(path.join(root, 'a.md'), 'old');
});
// One test replaces a method on a prototype that all file handles share. Without this, the tests
// after it would get the refusing `chmod` too.
afterEach(() => {
  vi.restoreAllMocks();
});

const save = (text: string, expectedVersion?: string | null, name = 'a.md') =>
  writeWorkspaceTextFile(root, name, text, { expectedVersion });
const read = (name = 'a.md') => readFile(path.join(root, name), 'utf8');
const versionOf = (text: string) => getWorkspaceFileVersion(Buffer.from(text));

test('of two windows that edited the same version, the first wins and the second hears of it', async () => {
  const old = versionOf('old');
  // All three start before any has finished. Look-ups and writes are queued by file, so they run
  // in the order of the calls: `first` replaces `old`, `second` still names the version of `old`
  // and is refused, and `third` names none and replaces whatever is there.
  const outcomes = await Promise.allSettled([save('first', old), save('second', old), save('third', null)]);
  expect(outcomes).toMatchObject([
    { status: 'fulfilled', value: { version: versionOf('first') } },
    { status: 'rejected', reason: expect.objectContaining(CONFLICT) },
    { status: 'fulfilled', value: { version: versionOf('third') } }, // a failed save holds up none behind it
  ]);
  expect(await readdir(root)).toEqual(['a.md']);
  expect(await read()).toBe('third');
});

test('what another program saved while our bytes were being written stays', async () => {
  const file = path.join(root, 'a.md');
  const status = await stat(file);
  // The file holds `old`, but the save names another version, just as if somebody had written in
  // between.
  const late = writeWorkspaceFileAtomic(file, Buffer.from('ours'), status, versionOf('before theirs'));
  await expect(late).rejects.toMatchObject(CONFLICT);
  await rm(file);
  // With the file gone there is nothing to compare, so the save fails with another error than a
  // conflict, and it must not bring the file back.
  const deleted = writeWorkspaceFileAtomic(file, Buffer.from('ours'), status, versionOf('old'));
  await expect(deleted).rejects.toThrow(/^Unable to verify file version: .*no such file/);
  expect(await readdir(root)).toEqual([]);
});

const isLinux = process.platform === 'linux';

test.runIf(isLinux)(
  'a file that another program moves in the moment of saving is not there twice',
  async () => {
    const file = path.join(root, 'a.md');
    // The synchronous call finishes the move before the save can go on.
    const move = () => renameSync(file, path.join(root, 'b.md'));
    // No version is named, so a conflict can't be what stops this save. If it went through, `a.md`
    // would be back beside `b.md`.
    const saved = writeWorkspaceFileAtomic(file, Buffer.from('new'), await stat(file), null, move);
    await expect(saved).rejects.toMatchObject({ code: 'ENOENT' });
    expect(await readdir(root)).toEqual(['b.md']);
    expect(await read('b.md')).toBe('old');
  },
);

test.runIf(isLinux)('what another program puts there in the moment of saving stays', async () => {
  const file = path.join(root, 'a.md');
  await link(file, path.join(root, 'second name.md')); // which keeps the old file from being gone
  // Like many editors, this writes a second file and renames it over the first. The file still
  // holds `old` when the save begins, so the conflict can only come from what is put there now.
  const replace = () => {
    writeFileSync(`${file}~`, 'theirs');
    renameSync(`${file}~`, file);
  };
  const saved = writeWorkspaceFileAtomic(
    file,
    Buffer.from('ours'),
    await stat(file),
    versionOf('old'),
    replace,
  );
  await expect(saved).rejects.toMatchObject(CONFLICT);
  expect(await read()).toBe('theirs');
});

test('text is saved over text only', async () => {
  // In Latin-1 the accented letters are single bytes that are not valid UTF-8 here. An editor
  // would show replacement marks for them, as in the text saved below.
  const latin1 = Buffer.from('na\u00efve caf\u00e9', 'latin1');
  await writeFile(path.join(root, 'old.csv'), latin1);
  // The second round names the right version, which shows that the refusal is about the encoding
  // and not about a conflict.
  for (const expected of [null, getWorkspaceFileVersion(latin1)]) {
    await expect(save('na\ufffdve caf\ufffd!', expected, 'old.csv')).rejects.toThrow('not UTF-8 text');
  }
  expect(await readFile(path.join(root, 'old.csv'))).toEqual(latin1);
  // The binary save hands over no check of the old bytes, so their encoding doesn't matter.
  await writeWorkspaceBinaryFile(root, 'old.csv', Buffer.from('bytes replace anything'));
  expect(await read('old.csv')).toBe('bytes replace anything');
});

// The limit counts bytes and includes its last one: `é` takes two in UTF-8, so 524,288 of them
// make 1,048,576 and pass, while the added full stop makes 1,048,577 and fails.
test.each([
  ['é'.repeat(524_288), 'a.md', null, null],
  [`${'é'.repeat(524_288)}.`, 'a.md', null, 'File is too large to edit in MarroVek Desktop.'],
  ['', 'missing.md', null, 'Unable to resolve workspace entry: ENOENT: no such file'],
  ['', 'folder', null, 'Selected path is a folder.'],
  ['', 'a.md', versionOf('old').toUpperCase(), 'Expected file version is invalid.'],
])('a save checks size, target and version (%#)', async (text, name, expected, failure) => {
  await mkdir(path.join(root, 'folder'));
  const saved = save(text, expected, name);
  if (failure) await expect(saved).rejects.toThrow(failure);
  else await expect(saved).resolves.toMatchObject({ version: versionOf(text) });
  expect(await read()).toBe(failure ? 'old' : text);
  expect((await readdir(root)).toSorted()).toEqual(['a.md', 'folder']);
});

// Putting a new file in the place of an old one takes rights to the folder, not to the file. The
// system alone would therefore not stop such a save, and the protection has to be checked first.
test('a write-protected file stays as it is', async () => {
  await chmod(path.join(root, 'a.md'), 0o444);
  await expect(save('new')).rejects.toThrow('The file is write-protected.');
  expect(await read()).toBe('old');
});

test.runIf(process.platform === 'linux')(
  'nothing half-written moves along with a renamed folder',
  async () => {
    const docs = path.join(root, 'docs');
    await mkdir(docs);
    const renameFolder = () => rename(docs, path.join(root, 'texts'));
    // The folder moves away after the call has begun, so the target path no longer exists. The
    // moved folder must be empty: neither `b.md` nor a temporary file may have gone with it.
    const saved = replaceFile(path.join(docs, 'b.md'), Buffer.from('new'), 0o644, {
      beforeReplacing: renameFolder,
    });
    await expect(saved).rejects.toMatchObject({ code: 'ENOENT' });
    expect(await readdir(path.join(root, 'texts'))).toEqual([]);
  },
);

test('owner and permissions stay as they are, whatever the mask of the process', async () => {
  const file = path.join(root, 'a.md');
  // Only the superuser may give a file to another user; anybody may give it to a group of theirs.
  const isSuperuser = process.getuid!() === 0;
  const [user, group] = isSuperuser ? [1234, 4] : [process.getuid!(), process.getgroups!().at(-1)!];
  await chown(file, user, group);
  // This follows `chown`, which may clear the set-user-ID bit, the leading 4.
  await chmod(file, 0o4757);
  // Under this mask a new file asked to have 0o757 would get only 0o700, so the save has to set
  // the permissions itself.
  const mask = process.umask(0o077);
  try {
    await save('new');
  } finally {
    // The mask belongs to the whole process and has to be put back even when the save fails.
    process.umask(mask);
  }
  const { mode, uid, gid } = await stat(file);
  // Read, write and execute rights are kept, but the set-user-ID bit is not carried over to the
  // new content.
  expect([mode & 0o7777, uid, gid]).toEqual([0o757, user, group]);
});

test('a drive that refuses to change permissions can be saved to', async () => {
  const handle = await open(path.join(root, 'a.md'));
  // The class of file handles is reached through an open one. A spy on its prototype also catches
  // the handles that the save opens itself.
  const fileHandle = Object.getPrototypeOf(handle) as FileHandle;
  await handle.close();
  const chmodRefused = vi.spyOn(fileHandle, 'chmod').mockRejectedValue(new Error('EPERM'));
  await save('new');
  expect(chmodRefused).toHaveBeenCalled();
  expect(await read()).toBe('new');
});

test('a name may be as long as the disk allows', async () => {
  // Each character takes three bytes: 84 × 3 + 3 for `.md` is 255, the limit for a name on many
  // file systems. A temporary name made by adding to this one would be too long.
  const name = `${'題'.repeat(84)}.md`;
  expect(Buffer.byteLength(name)).toBe(255);
  await writeFile(path.join(root, name), 'old');
  await save('new', versionOf('old'), name);
  expect(await read(name)).toBe('new');
});
