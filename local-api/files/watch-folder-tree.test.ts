/*
 * Changes a real folder tree on disk and checks which paths `watchFolderTree` tells its listener.
 * The tree is built and `ready` awaited before each test, which then makes its changes and polls,
 * since events arrive some time after the call that caused them. The hooks and tests share
 * `changes` and `lost`; both are reset before each test.
 */
import { execFile } from 'node:child_process';
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import type { FolderTreeChange, FolderTreeWatch } from './watch-each-folder.ts';
import { watchFolderTree } from './watch-folder-tree.ts';

let parent: string;
let root: string;
let watch: FolderTreeWatch;
let changes: FolderTreeChange[];
const lost = vi.fn();

beforeEach(async () => {
  parent = makeTestFolder();
  // One level below the test folder, so that the test which renames the root to "garden-old" stays
  // inside it.
  root = path.join(parent, 'garden');
  await mkdir(at('beds/roses'), { recursive: true });
  await mkdir(at('skipped'));
  await writeFile(at('beds/plan.md'), 'old');
  changes = [];
  lost.mockClear();
  const isIgnored = (changed: string) => changed.startsWith('skipped');
  const changed = (change: FolderTreeChange) => void changes.push(change);
  watch = watchFolderTree(root, isIgnored, { changed, lost, failed: vi.fn(), limited: vi.fn() });
  await watch.ready;
});
afterEach(() => {
  watch.close();
});

const at = (entry: string) => path.join(root, entry);
/**
 * One write can cause several events, so only distinct paths are compared, not their number or
 * kind.
 */
const told = () => [...new Set(changes.map((change) => change.path))];

async function run(script: string): Promise<void> {
  await promisify(execFile)(process.execPath, ['-e', script], { cwd: root });
}

test.each<[string, () => Promise<unknown>, string[]]>([
  ['an edit', () => writeFile(at('beds/plan.md'), 'new'), ['beds/plan.md']],
  [
    'a file that takes the place of another one',
    async () => {
      await writeFile(at('new.md'), 'new');
      await rename(at('new.md'), at('beds/plan.md'));
    },
    ['new.md', 'beds/plan.md'],
  ],
  [
    'folders that are filled while they are made',
    async () => {
      await mkdir(at('a/b/c'), { recursive: true });
      await writeFile(at('a/b/c/deep.md'), '');
    },
    ['a', 'a/b', 'a/b/c', 'a/b/c/deep.md'],
  ],
  [
    'a folder that has moved, and what changes in it then',
    async () => {
      await rename(at('beds'), at('fields'));
      // On Linux the moved folder is listed only after it has a new watch, so this path shows that
      // the watch is there. Clearing `changes` next leaves the later write as what must be told.
      await vi.waitFor(() => expect(told()).toContain('fields/plan.md'));
      changes = [];
      await writeFile(at('fields/plan.md'), 'new');
    },
    ['fields/plan.md'],
  ],
])('%s is told', async (_, change, paths) => {
  await change();
  await vi.waitFor(() => expect(told()).toEqual(expect.arrayContaining(paths)));
});

test('links that lead in a circle end nowhere', async () => {
  await symlink(root, at('beds/again'));
  await mkdir(at('last'));
  await vi.waitFor(() => expect(told()).toContain('last'));
  // Had the link been followed, this edit would also appear as "beds/again/beds/plan.md".
  await writeFile(at('beds/plan.md'), 'new');
  await vi.waitFor(() => expect(told()).toContain('beds/plan.md'));
  expect(told().filter((changed) => changed.startsWith('beds/again/'))).toEqual([]);
});

test('nothing is missed while programs make and remove folders as fast as they can', async () => {
  // A separate process keeps this one's event loop free to read events meanwhile. On Linux the
  // ignored files add load too: their events are counted before they are filtered out.
  await run(`
    for (let n = 0; n < 200; n++) {
      fs.mkdirSync('quick/' + n, { recursive: true });
      fs.writeFileSync('quick/' + n + '/a.md', '');
      if (n % 2) fs.rmSync('quick/' + n, { recursive: true });
      fs.writeFileSync('skipped/' + n, '');
    }`);
  // Odd numbers are removed again, which leaves 0, 2, up to 198.
  const kept = Array.from({ length: 100 }, (_, index) => `quick/${index * 2}/a.md`);
  // Being told that changes were lost is accepted as well, because a full kernel queue drops
  // events.
  await vi.waitFor(() =>
    expect(lost.mock.calls.length > 0 || kept.every((file) => told().includes(file))).toBe(true),
  );
  // Earlier reports must not satisfy the last check: each kept folder has to report a new write.
  changes = [];
  await Promise.all(kept.map((file) => writeFile(at(file), 'new')));
  await vi.waitFor(() => expect(told()).toEqual(expect.arrayContaining(kept)));
});

test.each<[string, () => Promise<unknown>]>([
  ['moved', () => rename(root, `${root}-old`)],
  ['deleted', () => rm(root, { recursive: true })],
])('a watched folder that is %s is lost', async (_, happens) => {
  // On Linux the event carries the root's own name, which makes the watcher compare the folder's
  // identity; nothing is found at the old path, so it reports the loss.
  await happens();
  await vi.waitFor(() => expect(lost).toHaveBeenCalled());
});
