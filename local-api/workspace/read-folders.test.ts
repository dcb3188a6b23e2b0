/*
 * Tries the two bulk readers on real folders: how they stop once an answer is full, and how they
 * treat what is missing, unreadable or outside the root.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { listFolders, readTexts } from './read-folders.ts';

test('folders are listed until there are enough entries, and one that can’t be read says so', async () => {
  const root = makeTestFolder();
  for (const folder of ['a', 'b', 'c']) {
    mkdirSync(path.join(root, folder));
    for (const name of ['one.md', 'two.csv']) writeFileSync(path.join(root, folder, name), '');
  }
  // The link is missing from the names expected for "a", so it must not be listed or counted.
  symlinkSync('/etc', path.join(root, 'a/elsewhere'));
  // The root gives 3 entries, the two failures 0 and "a" 2, which makes 5. "b" brings it to 7,
  // past the 6 asked for, so "c" gets no outline.
  const outlines = await listFolders(root, ['', 'gone', '../..', 'a', 'b', 'c'], 6);
  const names = outlines.map(({ entries }) => entries.map(({ name, type }) => `${type} ${name}`).toSorted());
  const files = ['markdown one.md', 'spreadsheet two.csv'];
  expect(names).toEqual([['folder a', 'folder b', 'folder c'], [], [], files, files]);
  expect(outlines[1]!.failure).toMatchObject({ code: 'ENOENT' });
  expect(outlines[2]!.failure?.message).toContain('outside');
});

test('texts come as far as one answer has room for them, and nothing from outside the folder', async () => {
  const root = makeTestFolder();
  writeFileSync(path.join(root, 'one.md'), '[[two]]');
  // UTF-16 with a byte order mark, which must be gone from the text that comes back.
  writeFileSync(path.join(root, 'wide.md'), Buffer.from('\uFEFF[[three]]', 'utf16le'));
  writeFileSync(path.join(root, 'picture.md'), Buffer.from([1, 0, 2]));
  symlinkSync('/etc/passwd', path.join(root, 'link.md'));
  symlinkSync('/etc', path.join(root, 'etc'));
  const given = ['one.md', 'wide.md', 'picture.md', 'link.md', 'etc/passwd', 'gone.md'];
  expect(await readTexts(root, given)).toEqual(['[[two]]', '[[three]]', null, null, null, null]);
  await expect(readTexts(root, ['../passwd'])).rejects.toThrow('outside');

  // Two texts of 200,000 characters already exceed the limit of 262,144, so 40 can't all fit.
  const long = Array.from({ length: 40 }, (_, index) => `long ${index}.md`);
  for (const name of long) writeFileSync(path.join(root, name), name.padEnd(200_000));
  const texts = await readTexts(root, long);
  expect(texts.length).toBeLessThan(long.length);
  // The answer must be an unbroken run from the start, so that a caller can go on from its length.
  expect(texts.map((text) => text?.trim())).toEqual(long.slice(0, texts.length));
});
