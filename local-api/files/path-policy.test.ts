/*
 * Proves the handling of workspace paths in two stages. Tables and a root at the top of the disk
 * come first, where only the text of a path counts; then a small tree on disk is searched through
 * links and look-alike names. There `root` is the workspace and `secret` lies beside it, so a path
 * that leads out has something real to reach.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import {
  isSameOrInsidePath,
  normalizeRelativePath,
  resolveExistingWorkspaceDisplayPath,
  resolveExistingWorkspacePath,
  resolveWorkspacePath,
} from './path-policy.ts';

const OUTSIDE = 'Folder path is outside the selected workspace.';
const RESOURCE_URI = 'Workspace paths must be provider-relative, not Resource URIs.';
const LINK = 'Symbolic links cannot be accessed through workspace file operations.';

// A backslash is an ordinary character to `path.normalize` on POSIX, so "a\.\\b.md" first becomes
// "a/.//b.md", and only the second, POSIX pass makes "a/b.md" of it.
test.each([
  [undefined, ''],
  ['.', ''],
  ['./', ''],
  ['docs//notes/./a.md', 'docs/notes/a.md'],
  ['docs/x/../a.md', 'docs/a.md'],
  ['..notes/a.md', '..notes/a.md'], // two dots begin a name here, not a way out
  ['a\\b.md', 'a/b.md'],
  ['a\\.\\\\b.md', 'a/b.md'],
  ['notes: 2.md', 'notes: 2.md'],
])('reads %j as %j', (value, normalized) => {
  expect(normalizeRelativePath(value)).toBe(normalized);
});

// "a\.." is refused although it would only lead back to the root: the ".." that the backslash
// uncovers is no longer resolved. A leading "./" or a no-break space is taken off before the test
// for a URI, so neither can hide one.
test.each([
  ['../a', OUTSIDE],
  ['a/../../b', OUTSIDE],
  ['/etc/hosts', OUTSIDE],
  ['a\\..', OUTSIDE],
  ['\\etc\\hosts', OUTSIDE],
  ['C:\\Users\\me\\a.md', RESOURCE_URI],
  ['./C:/x', RESOURCE_URI],
  ['\u00a0 file:///tmp/a', RESOURCE_URI],
  [7, 'Folder path must be a string.'],
])('refuses %j', (value, message) => {
  expect(() => normalizeRelativePath(value)).toThrow(message);
});

test('a root that is the top of the disk holds everything', () => {
  // The relative path from "/" is "etc/hosts", which does not climb. From "/notes" to "/notes-2"
  // it is "../notes-2", so a shared beginning of the text does not count as being inside.
  expect(resolveWorkspacePath('/', 'etc/hosts')).toBe(path.resolve('/etc/hosts'));
  expect(isSameOrInsidePath('/', '/etc')).toBe(true);
  expect(isSameOrInsidePath('/notes', '/notes-2')).toBe(false);
});

describe('on disk', () => {
  let base: string;
  let root: string;
  beforeEach(async () => {
    // The expected paths are compared with answers of `realpath`, so the path of this folder must
    // not itself lead through a link.
    base = makeTestFolder();
    root = path.join(base, 'root');
    await mkdir(path.join(root, 'docs'), { recursive: true });
    await writeFile(path.join(root, 'docs', 'a.md'), '');
    await writeFile(path.join(base, 'secret'), '');
  });

  test('a link is never the entry, and on the way it may not lead out', async () => {
    await symlink('docs', path.join(root, 'inside'));
    // `out/secret` is an ordinary file that exists, so only the comparison of its real path with
    // the real root can refuse it.
    await symlink(base, path.join(root, 'out'));
    await symlink('circle', path.join(root, 'circle'));
    await symlink(root, path.join(base, 'link-to-root'));
    const resolve = (entryPath: string) => resolveExistingWorkspacePath(root, entryPath);

    await expect(resolve('inside/a.md')).resolves.toBe(path.join(root, 'docs', 'a.md'));
    await expect(resolve('inside')).rejects.toThrow(LINK);
    await expect(resolve('circle')).rejects.toThrow(LINK);
    // On the way to `a.md` the system has to follow the circle, so `lstat` itself fails. For
    // `circle` alone it looks at the link without following it, and the refusal of links answers.
    await expect(resolve('circle/a.md')).rejects.toThrow('Unable to resolve workspace entry: ELOOP');
    await expect(resolve('out/secret')).rejects.toThrow('resolves outside the selected workspace');
    await expect(resolve('missing.md')).rejects.toThrow(/^Unable to resolve workspace entry: .*no such file/);
    // Only the workspace itself may be a link: its real path is returned before the entry is
    // tested for being one.
    await expect(resolveExistingWorkspacePath(path.join(base, 'link-to-root'))).resolves.toBe(root);
    await expect(resolveExistingWorkspacePath(path.join(base, 'gone'))).rejects.toThrow(
      'Unable to resolve workspace root: ENOENT',
    );
  });

  test('a typed name finds the only one that looks the same', async () => {
    const find = (entryPath: string) => resolveExistingWorkspaceDisplayPath(root, entryPath);
    const create = (name: string) => writeFile(path.join(root, 'docs', name), '');
    const found = (name: string) => path.join(root, 'docs', name);
    await create('Shot 9.41\u202fPM.png');
    await create('re\u0301sume\u0301.md');
    await expect(find('docs/Shot 9.41 PM.png')).resolves.toBe(found('Shot 9.41\u202fPM.png'));
    await expect(find('docs/résumé.md')).resolves.toBe(found('re\u0301sume\u0301.md'));

    // Now two names on disk have the key "Shot 9.41 PM.png" and neither is the typed one, so
    // choosing would be a guess.
    await create('Shot 9.41\u00a0PM.png');
    await expect(find('docs/Shot 9.41 PM.png')).rejects.toThrow('ambiguous after Unicode');
    // With the exact name on disk the first attempt succeeds, and the look-alikes are not searched
    // at all.
    await create('Shot 9.41 PM.png');
    await expect(find('docs/Shot 9.41 PM.png')).resolves.toBe(found('Shot 9.41 PM.png'));

    await symlink('a.md', path.join(root, 'docs', 'a\u00a0link'));
    await expect(find('docs/a link')).rejects.toThrow(LINK);
    // A search without a match throws the failure of the exact attempt again, hence the ENOENT.
    await expect(find('docs/other.md')).rejects.toThrow('Unable to resolve workspace entry: ENOENT');
  });
});
