/*
 * Checks on real folders that work done through an open folder is not led elsewhere by a link. Two
 * sibling folders each hold a `settings` file reading `old`, so a stray write or delete in the
 * outer one shows. The tests run on Linux alone, as the held paths go through `/proc`.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { open, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { inHeldFolder, liesAt, removeHeld } from './held-folder.ts';

const onLinux = test.runIf(process.platform === 'linux');

function makeFolders() {
  const folder = makeTestFolder();
  const [inside, outside] = ['project', 'home'].map((name) => path.join(folder, name));
  for (const place of [inside!, outside!]) {
    mkdirSync(place);
    writeFileSync(path.join(place, 'settings'), 'old');
  }
  // Afterwards the old path is a link to the outer folder, while the real one lives on under a new
  // name.
  const swap = (): void => {
    renameSync(inside!, `${inside}-moved`);
    symlinkSync(outside!, inside!);
  };
  return { inside: inside!, outside: outside!, swap };
}

onLinux('a folder that becomes a link while its file is written leads nowhere else', async () => {
  const { inside, outside, swap } = makeFolders();
  const write = () => inHeldFolder(path.join(inside, 'settings'), (place) => writeFile(place, 'new'));
  await inHeldFolder(path.join(inside, 'settings'), async (place) => {
    // The folder is already open here, so the write lands in the moved one.
    swap();
    await writeFile(place, 'new');
  });
  // Now the parent is a link from the start, which `O_NOFOLLOW` refuses to open.
  await expect(write()).rejects.toThrow(inside);
  const lost = path.join(outside, 'lost');
  // The message must name the real path instead of the `/proc` one that was used.
  await expect(inHeldFolder(lost, (place) => readFile(place))).rejects.toThrow(`open '${lost}'`);
  expect(readFileSync(path.join(`${inside}-moved`, 'settings'), 'utf8')).toBe('new');
  expect(readFileSync(path.join(outside, 'settings'), 'utf8')).toBe('old');
});

onLinux('a name counts in any letter case, as a memory stick has it', async () => {
  const { inside, outside } = makeFolders();
  await using folder = await open(inside);
  expect(await liesAt(folder, inside.replace(/project$/, 'Project'))).toBe(true);
  expect(await liesAt(folder, outside)).toBe(false);
});

onLinux('a folder is deleted with all it holds, but not with what its links lead to', async () => {
  const { inside, outside } = makeFolders();
  mkdirSync(path.join(inside, 'a/b/c'), { recursive: true });
  symlinkSync(outside, path.join(inside, 'a/link'));
  // The byte 0xfc alone is not valid UTF-8: read as text, the name would change and the file could
  // not be found for deletion.
  writeFileSync(Buffer.concat([Buffer.from(`${inside}/b`), Buffer.from([0xfc])]), ''); // a name from an old archive
  await inHeldFolder(inside, removeHeld);
  expect(existsSync(inside)).toBe(false);
  expect(existsSync(path.join(outside, 'settings'))).toBe(true);
});
