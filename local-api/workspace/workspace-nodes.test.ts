/*
 * Checks how a folder is listed and how a single entry is described, on real files in a fresh
 * folder for each test. The listing tests cover its order, what it leaves out, its limit and the
 * previews of small texts. Several cases need things that only some systems allow, such as pipes
 * or names that are no valid text, and run only there. The last test ties both functions together:
 * an entry resolved alone has to equal the listed one except for its text.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { mkdir, symlink, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { listFolderChildren, resolveWorkspaceNode } from './workspace-nodes.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));

const write = (name: string, content: string | Uint8Array) => writeFile(path.join(root, name), content);

test('folders come first, then names without regard to case; links are left out', async () => {
  await mkdir(path.join(root, 'zoo'));
  // "file10" comes before "file2" in the expected order because digits are compared one by one,
  // not as numbers: 1 is less than 2.
  for (const name of ['cherry.md', 'Banana.md', 'file2', 'file10', '.hidden']) await write(name, '');
  await symlink(path.join(root, 'zoo'), path.join(root, 'link'));

  const nodes = await listFolderChildren(root);
  expect(nodes.map(({ name }) => name)).toEqual([
    'zoo',
    '.hidden',
    'Banana.md',
    'cherry.md',
    'file10',
    'file2',
  ]);
  expect(nodes[0]).toMatchObject({ type: 'folder', mimeType: null, size: null });
});

test('what is half-written is not listed, and goes away when nobody writes it any more', async () => {
  // A number so high that no running process is expected to have it, so its files count as left
  // behind.
  const dead = 999_999_999;
  // Only the first name should be removed. The second belongs to this running process, and the
  // third does not have the form of a temporary name, so it is listed like any other file.
  const names = [`.a.md.marrovek-${dead}-0a.tmp`, `.b.md.marrovek-${process.pid}-0b.tmp`, `.c-${dead}.tmp`];
  for (const name of names) {
    await write(name, '');
    // The age counts as well as the writer. The fresh file below also names a dead process, but
    // was written just now and stays.
    await utimes(path.join(root, name), 0, 0);
  }
  const fresh = `.d.md.marrovek-${dead}-0d.tmp`;
  await write(fresh, '');
  expect(await listFolderChildren(root)).toMatchObject([{ name: names[2] }]);
  // The listing starts the clean-up without waiting for it, so the removal has to be polled for:
  // four files become three.
  await vi.waitUntil(() => readdirSync(root).length === 3);
  expect(new Set(readdirSync(root))).toEqual(new Set([names[1], names[2], fresh]));
});

test.runIf(path.sep === '/')('an entry is left out when its path would name another one', async () => {
  await mkdir(path.join(root, 'docs'));
  await write('docs/a.md', 'the real one');
  // With the backslash read as a separator, this name would give the path docs/a.md, which belongs
  // to the other file.
  await write(String.raw`docs\a.md`, 'left behind by an archive');
  const nodes = await listFolderChildren(root);
  expect(nodes.map((node) => node.path)).toEqual(['docs']);
});

test.runIf(process.platform === 'linux')(
  'names that are no valid text never make two of one entry',
  async () => {
    await write('b\uFFFD.md', 'readable');
    for (const byte of [0xfc, 0xe4]) {
      writeFileSync(Buffer.concat([Buffer.from(`${root}/b`), Buffer.from([byte]), Buffer.from('.md')]), '');
    }
    expect(await listFolderChildren(root)).toMatchObject([{ name: 'b\uFFFD.md', preview: 'readable' }]);
  },
);

// The preview holds the first 8 lines that are not blank, trimmed; the content keeps the text as
// it is, up to 1600 characters. Twenty times the 10 characters of the first case make 200, so its
// content is complete. A file of 4096 bytes still gets both, one of 4097 gets neither.
test.each([
  ['twenty lines', '\n  line \r\n'.repeat(20), 'line\n'.repeat(8).trim(), '\n  line \r\n'.repeat(20)],
  ['blank lines', ' \n\n', null, ' \n\n'],
  ['nothing', '', null, null],
  ['the most bytes', 'a'.repeat(4096), 'a'.repeat(1600), 'a'.repeat(1600)],
  ['a byte more', 'a'.repeat(4097), null, null],
  ['a NUL byte', 'a\0', null, null],
  ['another encoding', Buffer.from('café', 'latin1'), null, null],
])('the preview of a file with %s', async (_case, bytes, preview, content) => {
  await write('notes.txt', bytes);
  expect(await listFolderChildren(root)).toMatchObject([{ name: 'notes.txt', preview, content }]);
});

test('of a large folder, the first 500 entries are listed, and links do not count', async () => {
  await mkdir(path.join(root, 'large'));
  for (let index = 0; index < 501; index += 1) await write(`large/${index}.png`, '');
  await mkdir(path.join(root, 'linked'));
  // There are more links than the limit of 500. If they counted, they could use up the room of the
  // ten files.
  for (let index = 0; index < 600; index += 1) await symlink('nowhere', path.join(root, `linked/${index}`));
  for (let index = 0; index < 10; index += 1) await write(`linked/file ${index}`, '');

  const large = await listFolderChildren(root, 'large');
  // The order is that of text, so the one name left out of 501 is "99.png", not "500.png".
  const first = Array.from({ length: 501 }, (_, index) => `${index}.png`)
    .toSorted()
    .slice(0, 500);
  expect(large.map(({ name }) => name).toSorted()).toEqual(first);
  // Index 499 is the last of the 500 entries, and the first to carry the mark.
  expect(large.findIndex(({ moreFollow }) => moreFollow)).toBe(499);
  const all = await listFolderChildren(root, 'large', 501);
  expect([all.length, all.some(({ moreFollow }) => moreFollow)]).toEqual([501, false]);
  // The slash at the end must not show in the paths: "linked/file 9", not "linked//file 9".
  const nodes = await listFolderChildren(root, 'linked/');
  expect(nodes).toHaveLength(10);
  expect(nodes[9]?.path).toBe('linked/file 9');
});

test.runIf(path.sep === '/')('a pipe is listed, and nobody waits for its writer', async () => {
  // Opening a pipe to read waits until someone opens it to write. A listing that tried to preview
  // this one would hang.
  execFileSync('mkfifo', [path.join(root, 'pipe.txt')]);
  expect(await listFolderChildren(root)).toMatchObject([{ name: 'pipe.txt', preview: null }]);
});

test('one entry is described as in a listing, without its text', async () => {
  await mkdir(path.join(root, 'docs'));
  // 1280 / 1024 is 1.25, which is shown as 1.3 KB.
  await write('docs/a.md', 'x'.repeat(1280));
  const [listed] = await listFolderChildren(root, 'docs');
  expect(listed).toMatchObject({ id: 'docs/a.md', type: 'markdown', size: '1.3 KB' });
  const resolved = await resolveWorkspaceNode(root, './docs/a.md');
  expect(resolved).toEqual({ ...listed, preview: null, content: null });
  // An unknown name, an unknown folder and a path that runs through a file all mean that there is
  // no such entry.
  for (const missing of ['docs/b.md', 'nowhere/a.md', 'docs/a.md/b']) {
    expect(await resolveWorkspaceNode(root, missing)).toBeNull();
  }
  // A missing root is an error and not null, since it tells nothing about whether the entry
  // exists.
  await expect(resolveWorkspaceNode(path.join(root, 'unplugged'), 'a.md')).rejects.toThrow('workspace root');
  await expect(resolveWorkspaceNode(root, '.')).rejects.toThrow('Workspace root is not a document.');
  await expect(listFolderChildren(root, 'docs/a.md')).rejects.toThrow('Selected path is not a folder.');
});
