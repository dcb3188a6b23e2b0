/*
 * Lets another program interfere at a chosen moment of a replacement and checks that nobody's
 * bytes get lost. The hooks of `replaceFile` serve as that moment: they run after the old file was
 * opened and before the new one takes its name. The tests run on Linux, where `/proc/self/fd`
 * tells where an open file lies.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, readFileSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { replaceFile } from './replace-file.ts';

test.runIf(process.platform === 'linux')(
  'what another program adds in the moment of the replacement is not lost',
  async () => {
    const file = path.join(makeTestFolder(), 'log.txt');
    writeFileSync(file, 'old');
    const replaced = replaceFile(file, Buffer.from('new'), 0o644, {
      notices: 'moves and writes',
      // The old file's state is recorded before this hook runs. After the rename it differs, so
      // "old and more" is read from the file still open and put back, and the save fails.
      beforeReplacing: async () => appendFileSync(file, ' and more'),
    });
    await expect(replaced).rejects.toMatchObject({ code: 'WORKSPACE_VERSION_CONFLICT' });
    expect(readFileSync(file, 'utf8')).toBe('old and more');
    expect(readdirSync(path.dirname(file))).toEqual(['log.txt']);
  },
);

test.runIf(process.platform === 'linux').for(['whileFlushing', 'beforeReplacing'])(
  'a file that a syncing program has put there stays, when it has moved the old one away (%s)',
  async (moment) => {
    const file = path.join(makeTestFolder(), 'plan.txt');
    writeFileSync(file, 'old');
    const replaced = replaceFile(file, Buffer.from('new'), 0o644, {
      notices: 'moves',
      // The open file now lies at `plan.txt.conflict`, which is noticed before the rename at
      // either moment. The work is done without an `await`, because nothing waits for
      // `whileFlushing`.
      async [moment]() {
        renameSync(file, `${file}.conflict`);
        writeFileSync(file, 'theirs');
      },
    });
    await expect(replaced).rejects.toMatchObject({ code: 'ENOENT' });
    expect(readFileSync(file, 'utf8')).toBe('theirs');
    expect(readdirSync(path.dirname(file))).toEqual(['plan.txt', 'plan.txt.conflict']);
  },
);

test.runIf(process.platform === 'linux')(
  'who checks the file before replacing it finds what another one has put there, however slow that was',
  async () => {
    const file = path.join(makeTestFolder(), 'shared.txt');
    writeFileSync(file, 'old');
    const found: string[] = [];
    const replace = (text: string) =>
      replaceFile(file, Buffer.from(text), 0o644, {
        async beforeReplacing() {
          found.push(readFileSync(file, 'utf8'));
          // The pause lies between the look and the rename. If the two replacements did not take
          // turns, the second would look during it and find "old" too.
          await delay(500);
        },
      });
    await Promise.all([replace('new'), replace('new')]);
    expect(found).toEqual(['old', 'new']);
  },
);

test.runIf(process.platform === 'linux')(
  'a drive that knows its files by their names alone takes a save, too',
  async ({ skip }) => {
    const [drive, cloud, cache] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
    const options = ['--daemon', '--vfs-cache-mode=writes', `--cache-dir=${cache}`];
    const mounting = spawnSync('rclone', ['mount', ...options, cloud, drive]);
    skip(mounting.status !== 0, 'no program is installed that shows such a drive');
    onTestFinished(() => void execFileSync('umount', ['--lazy', drive]));
    const file = path.join(drive, 'plan.txt');
    writeFileSync(file, 'old');
    // On such a drive the old file, still open, may show the new bytes, which would look like
    // somebody's writing. The check for writes is therefore left out there, though it is asked
    // for, and the save succeeds.
    await replaceFile(file, Buffer.from('old and new'), 0o644, {
      notices: 'moves and writes',
      beforeReplacing: async () => void readFileSync(file),
    });
    expect(readFileSync(file, 'utf8')).toBe('old and new');
  },
);
