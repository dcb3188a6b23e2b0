/*
 * Checks what is read from workspace files: their text, version, status and the reason why a text
 * cannot be edited. Many tests let another writer interfere while a read is under way, so they
 * start the read without awaiting it, change the file, and only then look at the result. Such
 * foreign writes use the synchronous calls of node:fs, so nothing else in this process runs in the
 * middle of one. Other tests hand the version of a read to a save, which shows that the two agree
 * on it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { closeSync, openSync, renameSync, writeFileSync, writeSync } from 'node:fs';
import { mkdtemp, realpath, rm, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { readReviewText } from '../edit-review/review-texts.ts';
import { serializeWorkspaceWrite } from '../files/versioned-write.ts';
import { makeTestFolder } from '../test-folder.ts';
import { listFolderChildren } from './workspace-nodes.ts';
import { readWorkspaceTextFile, statWorkspaceFile } from './workspace-reads.ts';
import { readWorkspaceBinaryFileVersion } from './workspace-file-bytes.ts';
import { writeWorkspaceBinaryFile, writeWorkspaceTextFile } from './workspace-saves.ts';

let root: string;
beforeEach(async () => {
  // The temporary folder can itself be reached through a link, as on macOS. With the real path,
  // the paths built here match the resolved ones.
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'marrovek-reads-')));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * The first character is the byte-order mark, which tells the two byte orders apart. swap16
 * changes a buffer in place, so the table below swaps a copy.
 */
const utf16 = Buffer.from('\uFEFF漢字', 'utf16le');

test.each([
  ['a byte-order mark', '\uFEFFa,b', '\uFEFFa,b', null],
  ['nothing', '', '', null],
  ['a NUL byte', 'a\0b', null, null],
  ['letters of another encoding', Buffer.from('café', 'latin1'), null, 'utf-8'],
  ['UTF-16', utf16, null, 'utf-16le'],
  ['UTF-16, the higher byte first', Buffer.from(utf16).swap16(), null, 'utf-16be'],
])('the text of a file with %s', async (_case, bytes, content, encodingToRead) => {
  await writeFile(path.join(root, 'table.csv'), bytes);
  // readOnly is absent from a text that can be edited. The default turns that into null, to be
  // compared with the last column.
  const { readOnly = null, ...file } = await readWorkspaceTextFile(root, 'table.csv');
  expect(file).toMatchObject({ path: 'table.csv', type: 'spreadsheet', content });
  // A version is given even where the content is null, as for the file with a NUL byte.
  expect(file.version).toMatch(/^sha256:/);
  expect(readOnly).toEqual(encodingToRead && { reason: 'encoding', encoding: encodingToRead });
});

test('a file that another program has just emptied is read when it is full again', async () => {
  const file = path.join(root, 'a.txt');
  await writeFile(file, '');
  // The time lies 60 seconds ahead, so the empty file still looks recent when the read gets to it.
  // An empty file that looks old might be taken as really empty.
  const soon = Date.now() / 1000 + 60;
  await utimes(file, soon, soon); // just written, however long a loaded machine takes to look
  const read = readWorkspaceTextFile(root, 'a.txt');
  // Gives the read time to meet the empty file before the new text arrives.
  await delay(10);
  writeFileSync(file, 'new'); // in one step
  expect((await read).content).toBe('new');
});

test.runIf(process.platform === 'linux')(
  'a file of a network drive that is just being replaced is read when it is there again',
  async ({ skip }) => {
    const [drive, cache] = [makeTestFolder(), makeTestFolder()];
    await writeFile(path.join(root, 'a.txt'), '');
    await utimes(path.join(root, 'a.txt'), 0, 0); // such a drive shows no other time either
    const mounting = spawnSync('rclone', ['mount', '--daemon', `--cache-dir=${cache}`, root, drive]);
    // The status is also not 0 when rclone is not installed, since then there is no exit status at
    // all.
    skip(mounting.status !== 0, 'no program is installed that shows such a drive');
    // A lazy unmount detaches the drive even if something still uses it, so the clean-up does not
    // fail on an open file.
    onTestFinished(() => void execFileSync('umount', ['--lazy', drive]));
    const read = readWorkspaceTextFile(drive, 'a.txt');
    await delay(100);
    writeFileSync(path.join(drive, 'b.txt'), 'new');
    // The new text is written under another name and then takes the place of a.txt, which is how
    // many programs save.
    renameSync(path.join(drive, 'b.txt'), path.join(drive, 'a.txt'));
    expect((await read).content).toBe('new');
  },
);

test.runIf(process.platform === 'linux')(
  'no half of a text is read, whenever another program begins to write it',
  async () => {
    for (let turns = 0; turns < 40; turns += 1) {
      await writeFile(path.join(root, 'a.txt'), 'old');
      // An old time makes the file look untouched for long, so the read has no hint that a writer
      // is near.
      await utimes(path.join(root, 'a.txt'), 1, 1);
      const read = readWorkspaceTextFile(root, 'a.txt');
      // Each round lets the read go on for one more turn of the event loop before the writer
      // starts, from 0 up to 39. The writer thus cuts in at many different stages of the read.
      for (let turn = 0; turn < turns; turn += 1) await nextTurn();
      // Opening with "w" empties the file at once. For the next 5 ms it holds only "new ", so both
      // an empty text and that half would show as a wrong result below.
      const file = openSync(path.join(root, 'a.txt'), 'w');
      writeSync(file, 'new ');
      await delay(5);
      writeSync(file, 'text');
      closeSync(file);
      expect(['old', 'new text']).toContain((await read).content);
    }
  },
);

test('nobody opens a text while a save replaces it', async () => {
  const file = path.join(root, 'a.txt');
  await writeFile(file, 'old');
  // The reads begin while this callback still holds the queue for the file. They are returned in
  // an array and not awaited here: they wait for the callback to end, so awaiting them inside
  // would block forever.
  const reads = await serializeWorkspaceWrite(file, async () => {
    const begun = [
      readWorkspaceTextFile(root, 'a.txt').then(({ content }) => content),
      listFolderChildren(root, '').then(([node]) => node?.content),
      readReviewText(root, 'a.txt'),
    ];
    // Long enough for a read that ignores the queue to get "old".
    await delay(50);
    writeFileSync(file, 'new');
    return begun;
  });
  expect(await Promise.all(reads)).toEqual(['new', 'new', 'new']);
});

test('hundreds of texts are read at once', async () => {
  // Each file holds its own name, so a text that came back for the wrong file would be noticed.
  const names = Array.from({ length: 300 }, (_, index) => `${index}.md`);
  await Promise.all(names.map((name) => writeFile(path.join(root, name), name)));
  const texts = await Promise.all(names.map((name) => readWorkspaceTextFile(root, name)));
  expect(texts.map(({ content }) => content)).toEqual(names);
});

test('a save follows the version that was read', async () => {
  await writeFile(path.join(root, 'unknown.kind'), 'one');
  const { version, mimeType } = await readWorkspaceTextFile(root, 'unknown.kind');
  // An unknown ending does not keep a file from being read and saved as text.
  expect(mimeType).toBe('text/plain; charset=utf-8');
  await writeWorkspaceTextFile(root, 'unknown.kind', 'two', { expectedVersion: version });
  expect((await readWorkspaceTextFile(root, 'unknown.kind')).content).toBe('two');
});

test('text is edited up to 1 MB and read up to 32; the status of a file has no limit', async () => {
  const file = path.join(root, 'large.txt');
  await writeFile(file, 'a'.repeat(2 ** 20));
  expect(await readWorkspaceTextFile(root, 'large.txt')).toMatchObject({
    size: '1.0 MB',
    content: expect.any(String),
  });
  // One byte above 2^20 = 1,048,576. The text can still be shown, but has no content to edit and
  // says why.
  await writeFile(file, 'a'.repeat(2 ** 20 + 1));
  const { version, ...long } = await readWorkspaceTextFile(root, 'large.txt');
  expect(long).toMatchObject({ content: null, readOnly: { reason: 'size', encoding: 'utf-8' } });
  // The version of such a long text is of no use for a save and is refused as invalid. With null
  // in its place, the save gets as far as the check of the size.
  for (const [expectedVersion, failure] of [
    [version, 'version is invalid'],
    [null, 'File is too large to edit'],
  ]) {
    const save = writeWorkspaceTextFile(root, 'large.txt', 'a', { expectedVersion });
    await expect(save).rejects.toThrow(failure);
  }
  // truncate makes the file longer without writing data: 2^25 + 1 is one byte above 32 MB.
  await truncate(file, 2 ** 25 + 1);
  await expect(readWorkspaceTextFile(root, 'large.txt')).rejects.toThrow('File is too large to be shown');

  await truncate(file, 5 * 2 ** 30);
  // The revision joins the time of the last change in milliseconds and the size: 1.5 seconds give
  // 1500, and 5 × 2^30 bytes give 5368709120.
  await utimes(file, 1, 1.5);
  expect(await statWorkspaceFile(root, 'large.txt')).toMatchObject({ revision: '1500:5368709120' });
});

test('an office document is saved over the version that was read', async () => {
  await writeFile(path.join(root, 'a.docx'), 'one');
  const { version: expectedVersion } = await readWorkspaceBinaryFileVersion(root, 'a.docx');
  await writeWorkspaceBinaryFile(root, 'a.docx', Buffer.from('two'), { expectedVersion });
  // The first save has changed the bytes, so the version read before it no longer fits and the
  // second save must not overwrite "two".
  const late = writeWorkspaceBinaryFile(root, 'a.docx', Buffer.from('three'), { expectedVersion });
  await expect(late).rejects.toMatchObject({ code: 'WORKSPACE_VERSION_CONFLICT' });
});

test('only regular files are read', async () => {
  // The empty path is the root, which is a folder.
  await expect(readWorkspaceTextFile(root, '')).rejects.toThrow('Selected path is a folder.');
  if (path.sep !== '/') return;
  execFileSync('mkfifo', [path.join(root, 'pipe')]);
  // The pipe has no writer, so a plain attempt to open and read it would wait and not fail.
  await expect(readWorkspaceTextFile(root, 'pipe')).rejects.toThrow('Selected path is not a regular file.');
});
