/*
 * Checks creating, renaming, moving and deleting entries on a real folder that is built anew for
 * each test. The workspace root lies one level below the test folder, next to a file that is
 * outside the workspace, so links can lead out of the root or back into it. Refusals are mostly
 * checked twice: by their message, and by a listing which shows that nothing on disk has changed.
 */
import { link, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { normalizeNewEntryName } from './new-entry-name.ts';
import {
  createWorkspaceEntry,
  deleteWorkspaceEntry,
  moveWorkspaceEntry,
  renameWorkspaceEntry,
} from './workspace-entries.ts';

let base: string;
let root: string;
beforeEach(async () => {
  base = makeTestFolder();
  root = path.join(base, 'root');
  await mkdir(path.join(root, 'docs', 'deep'), { recursive: true });
  await writeFile(path.join(root, 'docs', 'a.md'), 'a');
  await writeFile(path.join(root, 'b.md'), 'b');
  await writeFile(path.join(base, 'outside.md'), 'outside');
});

async function list(): Promise<string[]> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true }); // with types, it follows no link
  return entries.map(({ parentPath, name }) => path.relative(root, path.join(parentPath, name))).toSorted();
}
/**
 * This is the listing right after the setup, in the order that list() sorts. Tests append their
 * links to it, which works because "docs/self", "docs/up" and "drive" all sort after "docs/deep".
 */
const BEFORE = ['b.md', 'docs', 'docs/a.md', 'docs/deep'];

test.each([
  [' notes.md\u00a0', 'notes.md'],
  ['..notes', '..notes'],
  ['.', 'Name must be a single file or folder name.'],
  ['a/b', 'Name must be a single file or folder name.'],
  ['a\\b', 'Name must be a single file or folder name.'],
  ['a\0b', 'Name contains an invalid character.'],
  ['\u3000', 'Name is required.'],
  [7, 'Name is required.'],
])('takes or refuses the name %j', (value, outcome) => {
  // Holds either the accepted name or the message of the refusal, so one table can state both
  // kinds of outcome.
  let name: string;
  try {
    name = normalizeNewEntryName(value);
  } catch (error) {
    name = (error as Error).message;
  }
  expect(name).toBe(outcome);
});

test('creates files and folders, never over something', async () => {
  // The content is passed for folders too, where it is ignored.
  const create = (name: string, kind: string, parentPath?: string) =>
    createWorkspaceEntry(root, { parentPath: parentPath ?? null, name, kind, content: 'é' });
  expect(await create(' new.md ', 'file', 'docs/')).toEqual({ path: 'docs/new.md' });
  expect(await create('folder', 'folder')).toEqual({ path: 'folder' });
  expect(await readFile(path.join(root, 'docs', 'new.md'), 'utf8')).toBe('é');
  // Each of these characters takes 3 bytes in UTF-8, so the name has 85 × 3 = 255 bytes, the most
  // that common Linux file systems take. A temporary name made by adding to it would be too long.
  const longName = '題'.repeat(85);
  expect(await create(longName, 'file')).toEqual({ path: longName });

  const after = await list();
  await expect(create('b.md', 'file')).rejects.toThrow(/^Unable to create file: .*already exists/);
  await expect(create('docs', 'folder')).rejects.toThrow(/^Unable to create folder: .*already exists/);
  await expect(create('x', 'file', 'b.md')).rejects.toThrow('Create target is not a folder.');
  // Two things are wrong here, the parent and the kind. The parent is resolved first, so its error
  // is the one reported; the next line has a good parent and reaches the check of the kind.
  await expect(create('x', 'link', 'gone')).rejects.toThrow('Unable to resolve workspace entry: ENOENT');
  await expect(create('x', 'link')).rejects.toThrow('Create kind must be file or folder.');
  expect(await list()).toEqual(after);
});

test('renames and moves', async () => {
  expect(await renameWorkspaceEntry(root, { path: 'docs/', nextName: 'texts' })).toEqual({ path: 'texts' });
  // The same name again succeeds without a change, although the name is taken, by the entry
  // itself.
  expect(await renameWorkspaceEntry(root, { path: 'b.md', nextName: 'b.md' })).toEqual({ path: 'b.md' });
  // Only the letter case differs. The listing after it shows that the disk has really taken the
  // new spelling.
  expect(await renameWorkspaceEntry(root, { path: 'b.md', nextName: 'B.md' })).toEqual({ path: 'B.md' });
  expect(await list()).toContain('B.md');
  expect(await moveWorkspaceEntry(root, { fromPath: 'B.md', toPath: 'texts/deep/c.md' })).toEqual({
    path: 'texts/deep/c.md',
  });
  expect(await list()).toEqual(['texts', 'texts/a.md', 'texts/deep', 'texts/deep/c.md']);
});

test.runIf(process.platform === 'linux').each([
  ['letter case', 'plan.md', 'Plan.md'],
  ['the ways to write an accent', 'caf\u00e9.md', 'cafe\u0301.md'],
])(
  'a disk that makes no difference between %s lets a file take the other name',
  async (_, name, nextName) => {
    await writeFile(path.join(root, name), '');
    // Renaming one hard link onto another of the same file succeeds and leaves both names in
    // place, so only the returned path is checked here.
    await link(path.join(root, name), path.join(root, nextName)); // there, both names lead to the one file
    expect(await renameWorkspaceEntry(root, { path: name, nextName })).toEqual({ path: nextName });
  },
);

test('a taken name stays with its owner, also when that is a link to a drive that is not there', async () => {
  // The target does not exist, so a check that follows the link would find nothing and take the
  // name for free.
  await symlink('/not/mounted', path.join(root, 'drive'));
  const taken = 'An item with that name already exists.';
  for (const name of ['drive', 'docs']) {
    await expect(renameWorkspaceEntry(root, { path: 'b.md', nextName: name })).rejects.toThrow(taken);
    await expect(moveWorkspaceEntry(root, { fromPath: 'docs/a.md', toPath: name })).rejects.toThrow(taken);
  }
  expect(await list()).toEqual([...BEFORE, 'drive']);
});

// The refusals come from different stages. "docs/" into "docs/deep/x" is seen from the text alone.
// "docs/deep" into "docs/self/deep/x" is not, because the texts differ; only the resolved target
// folder turns out to be docs/deep itself.
test.each([
  ['', 'x', 'Cannot move the workspace root.'],
  ['docs/up/root', 'x', 'Cannot move the workspace root.'], // a link leads back to it
  ['b.md', '.', 'Move target path is required.'],
  ['b.md', 'x\0', 'Path contains an invalid character.'],
  ['docs/', 'docs/deep/x', 'Cannot move a folder into itself.'],
  ['docs', 'docs/up/root/docs/deep/x', 'Cannot move a folder into itself.'],
  ['docs/deep', 'docs/self/deep/x', 'Cannot move a folder into itself.'],
  ['b.md', 'docs/a.md/x', 'Move target parent is not a folder.'],
  ['b.md', 'gone/x', 'Unable to resolve workspace entry: ENOENT'],
  ['docs/up', 'x', 'Symbolic links cannot be accessed through workspace file operations.'],
  ['docs/up/outside.md', 'x', 'Workspace entry resolves outside the selected workspace.'],
])('does not move %j to %j', async (fromPath, toPath, message) => {
  // "docs/up" leads out to the folder that holds the root, so "docs/up/root" is the root again and
  // "docs/up/outside.md" lies outside. "docs/self" leads to docs.
  await symlink(base, path.join(root, 'docs', 'up'));
  await symlink('.', path.join(root, 'docs', 'self'));
  await expect(moveWorkspaceEntry(root, { fromPath, toPath })).rejects.toThrow(message);
  expect(await list()).toEqual([...BEFORE, 'docs/self', 'docs/up']);
});

test('deletes a folder with its links, not what they lead to, and never the root', async () => {
  await symlink(base, path.join(root, 'docs', 'up'));
  // Neither text is empty or looks like the root, yet both end there: one by going up, the other
  // through a link.
  for (const entryPath of ['docs/..', 'docs/up/root']) {
    await expect(deleteWorkspaceEntry(root, { path: entryPath })).rejects.toThrow(
      'Cannot delete the workspace root.',
    );
  }
  expect(await deleteWorkspaceEntry(root, { path: 'docs/' })).toEqual({ path: 'docs' });
  expect(await list()).toEqual(['b.md']);
  // "docs/up" led to this folder. Had the deletion followed the link, outside.md and the root
  // would be gone.
  expect(await readdir(base)).toEqual(['outside.md', 'root']);
});
