/*
 * Checks that what is written into a file around a save is not lost, even when the save has put a
 * new file in its place. In all but one test a child program holds the file open and writes what
 * it gets through its stdin. Late text is brought over in the background by repeated looks at the
 * old file, so results are polled with `vi.waitFor`, and fixed delays let some of those looks
 * pass.
 */
import {
  appendFileSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { getWorkspaceFileVersion, writeWorkspaceFileAtomic } from './versioned-write.ts';

const read = (file: string) => readFileSync(file, 'utf8');

/**
 * Takes the version from the content on disk right before saving, so a conflict arises only if
 * something writes in between. `meanwhile` lets a test do just that.
 */
async function save(file: string, text: string, meanwhile?: () => void): Promise<void> {
  const before = getWorkspaceFileVersion(readFileSync(file));
  await writeWorkspaceFileAtomic(file, Buffer.from(text), statSync(file), before, meanwhile);
}

/** Keeps the file open, and adds to it what it is given. */
const LOGGER = `
  const file = require('fs').openSync(process.argv[1], 'a');
  process.stdin.on('data', (text) => require('fs').writeSync(file, text));
  console.log('ready');`;

/** Keeps the file open, and writes all of it anew. */
const REWRITER = `
  const fs = require('fs');
  const file = fs.openSync(process.argv[1], 'r+');
  process.stdin.on('data', (text) => (fs.ftruncateSync(file), fs.writeSync(file, text, 0, text.length, 0)));
  console.log('ready');`;

async function startLogger(folder = makeTestFolder(), program = LOGGER) {
  const file = path.join(folder, 'server.log');
  writeFileSync(file, 'one\n');
  const logger = spawn(process.execPath, ['-e', program, file], { stdio: ['pipe', 'pipe', 'inherit'] });
  // The child reports only after opening the file. Without this wait, a save could come first and
  // the child would open the new file, leaving nothing to bring over.
  await once(logger.stdout, 'data');
  return { file, logger };
}

test.runIf(process.platform === 'linux')(
  'what a program adds to a file that it has kept open stays, however often others save, and when it is renamed',
  async () => {
    const { file, logger } = await startLogger();
    await save(file, 'One\n');
    // The child still writes into the first file, so whoever follows that one must now be pointed
    // at the newest file, not at the one this save replaces.
    await save(file, 'ONE\n');
    logger.stdin.write('two\n');
    await vi.waitFor(() => expect(read(file)).toBe('ONE\ntwo\n'));
    await save(file, 'ONE\nTWO\n');
    // The successor is held as an open file, not by its path, so `three` must follow it to the new
    // name.
    renameSync(file, `${file}.1`);
    logger.stdin.end('three\n');
    await vi.waitFor(() => expect(read(`${file}.1`)).toBe('ONE\nTWO\nthree\n'));
  },
);

test.runIf(process.platform === 'linux')(
  'what a program writes just after a save stays, also when it closes the file then',
  async () => {
    const { file, logger } = await startLogger();
    await save(file, 'ONE\n');
    // Writes and closes at once, so there may be no writer left at the next look. The old file
    // must still be read that one last time.
    logger.stdin.end('two\n');
    await vi.waitFor(() => expect(read(file)).toBe('ONE\ntwo\n'));
  },
);

test.runIf(process.platform === 'linux')(
  'what a program writes anew in a file that it has kept open stays, beside what others save, once it is all there',
  async () => {
    const { file, logger } = await startLogger(makeTestFolder(), REWRITER);
    await save(file, 'one\nmine\n');
    logger.stdin.write('1\nmo');
    // Pauses between looks start at 10 ms and double, so several of them see the half-written
    // text. While the writer has the file open, none may bring it over.
    await delay(300);
    expect(read(file)).toBe('one\nmine\n');
    logger.stdin.end('1\nmore\n');
    // A merge from the common start `one`: the child made it `1` and `more`, the save added
    // `mine`, and both changes stay.
    await vi.waitFor(() => expect(read(file)).toBe('1\nmore\nmine\n'));
  },
);

test.runIf(process.platform === 'linux')(
  'a program that dies while it writes a file anew takes nothing out of what was saved',
  async () => {
    const { file, logger } = await startLogger(makeTestFolder(), REWRITER);
    await save(file, 'one\nmine\n');
    // The file is left with `o`, a mere beginning of the known `one`, which counts as cut off
    // rather than as a new text.
    logger.stdin.end('o');
    await once(logger, 'exit');
    // Longer than the longest pause of 300 ms, so the last look after the exit has had its time.
    await delay(500);
    expect(read(file)).toBe('one\nmine\n');
  },
);

test.runIf(process.platform === 'linux')(
  'a program that writes during a save, which then fails, goes on in the file',
  async () => {
    const { file, logger } = await startLogger();
    // The append changes the content after its version was taken, so the save must fail and leave
    // `two` in place.
    const saving = save(file, 'ONE\n', () => appendFileSync(file, 'two\n'));
    await expect(saving).rejects.toMatchObject({ code: 'WORKSPACE_VERSION_CONFLICT' });
    logger.stdin.write('three\n');
    await vi.waitFor(() => expect(read(file)).toBe('one\ntwo\nthree\n'));
    logger.stdin.end();
  },
);

test.runIf(process.platform === 'linux')('what others go on adding while a save fails stays', async () => {
  const file = path.join(makeTestFolder(), 'server.log');
  writeFileSync(file, '0\n');
  let count = 1;
  const add = () => appendFileSync(file, `${count++}\n`);
  let adding: NodeJS.Timeout | undefined;
  const saving = save(file, '0\n', () => {
    // One line at once makes the conflict certain; the timer then keeps adding while the save
    // gives up.
    add();
    adding = setInterval(add);
  });
  await expect(saving).rejects.toMatchObject({ code: 'WORKSPACE_VERSION_CONFLICT' });
  clearInterval(adding);
  // The set ignores repeated lines, and the 1 taken off is the empty piece after the last line
  // break: `0`, `1`, `2` give 4 pieces, so 3 lines, equal to `count`.
  const countLines = () => new Set(read(file).split('\n')).size - 1;
  await vi.waitFor(() => expect(countLines()).toBe(count));
});

test.runIf(process.platform === 'linux')('what had no room on a full disk comes later', async ({ skip }) => {
  const disk = makeTestFolder();
  const mounting = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', disk]);
  skip(mounting.status !== 0, 'this user or system may not mount a disk of its own');
  // A lazy unmount works even while files on the disk are still open.
  onTestFinished(() => void execFileSync('umount', ['--lazy', disk]));
  const { file, logger } = await startLogger(disk);
  await save(file, 'ONE\n');
  const { bavail, bsize } = statfsSync(disk);
  const film = path.join(disk, 'film');
  writeFileSync(film, Buffer.alloc((bavail - 1) * bsize)); // room for one of the two files to grow
  // One byte more than a block, so neither the old nor the new file can take it without growing.
  const long = `${'x'.repeat(bsize)}\n`;
  logger.stdin.write(long);
  // The old file has now taken the last free block, and the new one has no room for the whole
  // line.
  await vi.waitFor(() => expect(statfsSync(disk).bavail).toBe(0));
  // Leaves time for at least one attempt on the full disk before the film makes room; the rest
  // must then arrive once and in order.
  await delay(500);
  rmSync(film);
  logger.stdin.end('two\n');
  await vi.waitFor(() => expect(read(file)).toBe(`ONE\n${long}two\n`));
});
