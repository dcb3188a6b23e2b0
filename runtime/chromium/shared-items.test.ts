/*
 * Checks when changed items come back from the profile folder and when they are dropped. A second
 * store opened on the same folder stands for the next start of the application, while the first is
 * still in memory. The state of the browser is played by a hand-written Preferences file, and a
 * full disk by a tiny mounted one.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openSharedItems } from './shared-items.ts';

function makeProfile() {
  const folder = mkdtempSync(path.join(tmpdir(), 'shared-items-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // `browserBegins` marks everything read from the disk as missing, so the list shows exactly what
  // a new start would restore.
  const restored = () => {
    const items = openSharedItems(folder);
    items.browserBegins();
    return items.listMissing();
  };
  return { folder, restored };
}

test('what windows have shared outlives application and browser, until that has ended well', async () => {
  const { folder, restored } = makeProfile();
  const endBrowser = (type: string) => {
    mkdirSync(path.join(folder, 'Default'), { recursive: true });
    writeFileSync(path.join(folder, 'Default/Preferences'), JSON.stringify({ profile: { exit_type: type } }));
  };
  endBrowser('Normal');
  const items = openSharedItems(folder);
  items.change('draft', 'Sow the beans');
  expect(items.listMissing()).toEqual([]); // another window has the latest from the browser itself
  // The write comes a second after the change. Preferences say "Normal" here, but they are older
  // than the file, so its items count.
  await expect.poll(restored).toEqual([['draft', 'Sow the beans']]);
  endBrowser('Crashed');
  expect(restored()).toEqual([['draft', 'Sow the beans']]);

  items.change('draft', 'Sow the peas');
  // Closing writes the waiting change at once, so nothing has to be polled.
  await items.close();
  expect(restored()).toEqual([['draft', 'Sow the peas']]);
  endBrowser('Normal');
  expect(restored()).toEqual([]);

  endBrowser('Crashed'); // as one says for ever that has died once
  items.forget();
  expect(restored()).toEqual([]);
});

test('a browser that ends on a full disk may not have written what windows have shared', async ({ skip }) => {
  const { folder, restored } = makeProfile();
  const mounting = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', folder]);
  skip(mounting.status !== 0, 'this user or system may not mount a disk of its own');
  onTestFinished(() => void execFileSync('umount', [folder]));
  const items = openSharedItems(folder);
  items.change('draft', 'Sow the beans');
  await expect.poll(restored).toEqual([['draft', 'Sow the beans']]);
  // With 1 MiB in all, less than the 16 MiB wanted, `forget` keeps a file that is current.
  items.forget();
  expect(restored()).toEqual([['draft', 'Sow the beans']]);

  const { bavail, bsize } = statfsSync(folder);
  writeFileSync(path.join(folder, 'film'), Buffer.alloc(bavail * bsize));
  items.change('draft', 'Sow the peas'); // the browser may have had room for that
  // This write fails for want of room, so the file still holds the beans. `forget` then deletes it
  // in spite of the full disk, since it would undo the newer peas.
  await items.close();
  items.forget();
  expect(restored()).toEqual([]);
});
