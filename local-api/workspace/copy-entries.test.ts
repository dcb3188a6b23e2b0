/*
 * Copies and imports real files in a throwaway folder, and looks at what then lies on the disk.
 * `base` holds the workspace `root` and, beside it, whatever a test needs from outside; both are
 * made anew before each test. A copy refuses links and pipes and keeps permissions, while an
 * import leaves such entries out and gives the owner the right to write. Several cases that fail
 * also check that no half copy stays in `root`.
 */
import { execFile } from 'node:child_process';
import { appendFileSync, renameSync } from 'node:fs';
import { chmod, lstat, mkdir, open, readdir, readFile, symlink, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, test } from 'vitest';
import { copyWorkspaceTree, listWorkspaceTree } from '../files/copy-tree.ts';
import { makeTestFolder } from '../test-folder.ts';
import { copyWorkspaceEntry, copyWorkspaceEntryBetweenRoots } from './copy-entries.ts';
import { importWorkspaceEntries } from './import-entries.ts';
import { createKeepBothCopyName } from './keep-both-copy-name.ts';

const run = promisify(execFile);

let base: string;
let root: string;
beforeEach(async () => {
  base = makeTestFolder();
  root = path.join(base, 'root');
  await mkdir(path.join(root, 'docs', 'deep'), { recursive: true });
  await writeFile(path.join(root, 'docs', 'deep', 'a.md'), 'a');
  await writeFile(path.join(root, 'notes.md'), 'notes');
});

const at = (name: string) => path.join(root, name);
const copy = (fromPath: string, targetFolderPath = '', more = {}) =>
  copyWorkspaceEntry(root, { fromPath, targetFolderPath, ...more });

// Number 0 is the name itself. A name that is a copy already counts on, so "COPY 7" becomes "copy
// 8", but "copy 0" is no such number and gets a new " copy". A name that starts with its only dot
// has no extension to keep at the end. The last one has 84 × 3 + 3 = 255 bytes; with " copy" only
// 82 of its characters fit: 246 + 5 + 3 = 254.
test.each([
  ['notes.md', 0, 'notes.md'],
  ['notes.md', 1, 'notes copy.md'],
  ['notes.md', 2, 'notes copy 2.md'],
  ['notes copy.md', 1, 'notes copy 2.md'],
  ['Report COPY 7.pdf', 1, 'Report copy 8.pdf'],
  ['x copy 0.md', 1, 'x copy 0 copy.md'],
  [' copy.md', 1, ' copy copy.md'],
  ['.gitignore', 1, '.gitignore copy'],
  [`${'題'.repeat(84)}.md`, 1, `${'題'.repeat(82)} copy.md`], // 255 bytes: it has to make room
])('names copy %#: of %j, number %i', (name, index, copyName) => {
  expect(createKeepBothCopyName(name, index, false)).toBe(copyName);
  expect(Buffer.byteLength(copyName)).toBeLessThanOrEqual(255);
});

test('copies get names of their own, also when they are made at the same time', async () => {
  const copies = await Promise.all([copy('notes.md'), copy('notes.md'), copy('notes.md')]);
  const names = copies.map((result) => result.path).toSorted();
  // Which call gets which name is open, so they are sorted; a blank comes before a dot, which puts
  // "copy 2" first.
  expect(names).toEqual(['notes copy 2.md', 'notes copy 3.md', 'notes copy.md']);
  for (const name of names) expect(await readFile(at(name), 'utf8')).toBe('notes');

  // In `docs` the name is still free and stays; the second copy has to give way, and
  // `forceDuplicateName` adds " copy" even where nothing is in the way.
  expect(await copy('notes.md', 'docs/')).toEqual({ path: 'docs/notes.md' });
  expect(await copy('notes.md', 'docs')).toEqual({ path: 'docs/notes copy.md' });
  expect(await copy('notes.md', 'docs/deep', { forceDuplicateName: true })).toEqual({
    path: 'docs/deep/notes copy.md',
  });
  expect(await copy('docs', '', { preferredName: ' texts ' })).toEqual({ path: 'texts copy' });
  const other = path.join(base, 'other');
  await mkdir(other);
  expect(await copyWorkspaceEntryBetweenRoots(root, other, { fromPath: 'docs' })).toEqual({ path: 'docs' });
  expect(await readFile(path.join(other, 'docs', 'deep', 'a.md'), 'utf8')).toBe('a');
});

test('a copy keeps bytes, permissions and times; an import can be changed by its owner', async () => {
  const time = new Date('2001-02-03T04:05:06.789Z');
  const bytes = Buffer.alloc(3_000_001, 'some bytes');
  await writeFile(at('docs/deep/big'), bytes);
  await chmod(at('docs/deep/big'), 0o444);
  await utimes(at('docs/deep/big'), time, time);
  // The folder's turn comes after its files: a new file in it would change its time, and 0555
  // would forbid one to all but root.
  await chmod(at('docs/deep'), 0o555);
  await utimes(at('docs/deep'), time, time);

  await copy('docs', '', { preferredName: 'copied' });
  await importWorkspaceEntries(root, { sourcePaths: [at('docs')], preferredName: 'imported' });
  const facts = async (name: string) => {
    const { mode, mtime } = await lstat(at(name));
    return [(mode & 0o777).toString(8), mtime];
  };
  expect(bytes.equals(await readFile(at('copied copy/deep/big')))).toBe(true);
  expect(await facts('copied copy/deep/big')).toEqual(['444', time]);
  expect(await facts('copied copy/deep')).toEqual(['555', time]);
  // 0444 becomes 0644 and 0555 becomes 0755: without the right to write, the owner could not
  // change what was imported.
  expect(await facts('imported/deep/big')).toEqual(['644', time]);
  expect(await facts('imported/deep')).toEqual(['755', time]);
  for (const name of ['docs/deep', 'copied copy/deep']) await chmod(at(name), 0o755); // so that its owner can delete it
});

test('a file that is mostly a hole takes no more room as a copy', async () => {
  const size = 16 * 1024 * 1024;
  const file = await open(at('disk.img'), 'w');
  // Two words, at 0 and at 8 MiB, in a file of 16 MiB; the rest was never written and reads as
  // zeros.
  await file.write('start', 0);
  await file.write('middle', size / 2);
  await file.truncate(size);
  await file.close();
  await copy('disk.img');
  const [original, copied] = await Promise.all([readFile(at('disk.img')), readFile(at('disk copy.img'))]);
  expect(copied.equals(original)).toBe(true);
  // `blocks` counts units of 512 bytes, whatever the disk uses. Below 4 MiB, the holes cannot have
  // been filled.
  expect((await lstat(at('disk copy.img'))).blocks * 512).toBeLessThan(size / 4);
});

test('a folder with links or pipes is not copied at all, and imported without them', async () => {
  await symlink(base, at('docs/deep/up'));
  await run('mkfifo', [at('docs/pipe')]);
  // 0xE9 alone is not UTF-8, so the path has to be given as bytes: as a string, the name could not
  // be written.
  await writeFile(Buffer.concat([Buffer.from(at('docs/caf')), Buffer.from([0xe9])]), 'no valid text');
  await expect(copy('docs')).rejects.toThrow(/^(Symbolic links|Only files and folders) can/);
  expect((await readdir(root)).toSorted()).toEqual(['docs', 'notes.md']);

  await importWorkspaceEntries(root, { sourcePaths: [at('docs')], preferredName: 'imported' });
  expect(await readdir(at('imported/deep'))).toEqual(['a.md']);
  // Latin-1 gives each byte a character of its own, so 0xE9 is read as "é"; UTF-8 would show a
  // replacement character.
  const names = await readdir(at('imported'), { encoding: 'latin1' });
  expect(names.toSorted()).toEqual(['café', 'deep']);
});

test.runIf(process.platform === 'linux')(
  'a folder that becomes a link for a moment lets in no file from elsewhere',
  async () => {
    // The tree is listed while `docs` is a folder. Then the same file still answers at the same
    // path, but through a link, and the copy has to notice that.
    const tree = await listWorkspaceTree('copy', at('docs/deep/a.md'));
    renameSync(at('docs'), path.join(base, 'elsewhere'));
    await symlink(path.join(base, 'elsewhere'), at('docs'));
    const copying = copyWorkspaceTree(tree, at('a.md'), async () => {});
    await expect(copying).rejects.toThrow('Copy source changed while it was being copied.');
  },
);

test('a file that is being written to all the time is not copied half old, half new', async () => {
  await writeFile(at('docs/log'), Buffer.alloc(8_000_000));
  // Runs in this process, so it can write only while the copy waits for the disk.
  const writer = setInterval(() => appendFileSync(at('docs/log'), 'more'), 1);
  try {
    await expect(copy('docs')).rejects.toThrow('Copy source changed while it was being copied.');
  } finally {
    clearInterval(writer);
  }
  expect((await readdir(root)).toSorted()).toEqual(['docs', 'notes.md']);
});

test.each([
  ['docs', 'docs', 'Cannot copy a folder into itself.'],
  ['docs', 'docs/up/docs/deep', 'Cannot copy a folder into itself.'],
  ['', 'docs', 'Cannot copy the workspace root.'],
  ['notes.md', 'notes.md', 'Copy target parent is not a folder.'],
  ['gone.md', '', 'Unable to resolve workspace entry: ENOENT'],
])('does not copy %j into %j', async (fromPath, targetFolderPath, message) => {
  await symlink(root, at('docs/up'));
  await expect(copy(fromPath, targetFolderPath)).rejects.toThrow(message);
});

test('an import checks every source before it copies the first', async () => {
  await mkdir(path.join(base, 'a'));
  await mkdir(path.join(base, 'b'));
  for (const folder of ['a', 'b']) await writeFile(path.join(base, folder, 'same.md'), folder);
  await symlink('a', path.join(base, 'link'));
  await writeFile(path.join(base, 'notes.md'), 'other notes');
  const outside = (name: string) => path.join(base, name);
  const before = await readdir(root);

  // Where a good source stands before the bad one, it would be in `root` if checking and copying
  // went hand in hand; `before` shows that it is not.
  const refused: [unknown[], string][] = [
    [[], 'At least one source path is required.'],
    [[outside('a'), ' '], 'Source path is required.'],
    [[outside('a'), 'b'], 'Source path must be absolute.'],
    [[outside('a'), outside('gone')], 'Unable to read import source: ENOENT'],
    [[outside('a'), outside('link')], 'Symbolic links cannot be imported.'],
    [[outside('a/same.md'), outside('b/same.md')], 'Dropped items include duplicate names.'],
    [[outside('a'), outside('notes.md')], 'An item with that name already exists.'],
    [[outside('a'), root], 'Cannot import a folder into itself.'],
  ];
  for (const [sourcePaths, message] of refused) {
    await expect(importWorkspaceEntries(root, { sourcePaths })).rejects.toThrow(message);
  }
  const renamed = { sourcePaths: [outside('a'), outside('b')], preferredName: 'c' };
  await expect(importWorkspaceEntries(root, renamed)).rejects.toThrow('requires exactly one source');
  expect(await readdir(root)).toEqual(before);

  // `b` brings its own `same.md` inside its folder, so it does not meet the one from `a`: only the
  // names at the top count.
  const sourcePaths = [outside('b'), outside('a/same.md')];
  const { paths } = await importWorkspaceEntries(root, { sourcePaths, targetFolderPath: 'docs' });
  expect(paths).toEqual(['docs/b', 'docs/same.md']);
});
