/*
 * Runs the watch service on real folders with fake pages, and compares what each page was told
 * with what was done on disk. Most tests let pages follow the folder, change files as another
 * program or a window would, and then wait until the messages arrive. Where a test expects
 * silence, it first waits for something that must be told, or for `whenTold`, since an empty list
 * alone could just mean that the news is still under way.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { replaceFile } from '#local-api/files/replace-file.ts';
import { getWorkspaceFileVersion, serializeWorkspaceWrite } from '#local-api/files/versioned-write.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createWorkspaceWatchService, type WorkspaceWatchService } from './workspace-watch-service.ts';

/**
 * The followed folder lies inside this one, so a test can rename the folder itself and still stay
 * within its own place.
 */
let parent: string;
let root: string;
let fake: FakeRuntime;
let watches: WorkspaceWatchService;

beforeEach(async () => {
  parent = makeTestFolder();
  root = path.join(parent, 'garden');
  await mkdir(at('beds'), { recursive: true });
  await writeFile(at('plan.md'), 'old');
  fake = createFakeRuntime();
  watches = createWorkspaceWatchService({ logger: { warn() {} } });
});
afterEach(() => {
  watches.closeAll();
});

const at = (entry: string) => path.join(root, entry);

/**
 * Completes only when the folder is watched, so a change made right afterwards is not missed.
 */
async function follow(): Promise<FakePage> {
  const page = await fake.openPage();
  await watches.start(page.page, root);
  return page;
}
/** Saves the plan as a window does. */
async function save({ page }: FakePage, beforeItEnds: () => Promise<void>): Promise<void> {
  const text = Buffer.from('saved');
  // `beforeItEnds` runs when the new content is in place but the write still holds its turn in the
  // queue. The watch may thus notice the change before `noteInternalWrite` says who made it, and
  // the service has to wait for the end of the write before it tells anybody.
  const mark = await serializeWorkspaceWrite(at('plan.md'), async () => {
    const written = await replaceFile(at('plan.md'), text, 0o644);
    await beforeItEnds();
    return written;
  });
  const version = getWorkspaceFileVersion(text);
  watches.noteInternalWrite({ rootPath: root, path: './plan.md', senderId: page.id, version, mark });
}

/** What the page was told, without the folder's own path. */
const toldTo = ({ received }: FakePage) => received.map(({ payload }) => payload as Record<string, unknown>);

test('a window is told what all others have changed, and not what it has saved', async () => {
  const [saver, other] = [await follow(), await follow()];
  await save(saver, () => delay(400)); // a slow disk
  await vi.waitFor(() =>
    expect(toldTo(other)).toMatchObject([{ rootPath: root, path: 'plan.md', paths: ['plan.md'] }]),
  );
  expect(toldTo(saver)).toEqual([]);

  // The content no longer has the version that was saved, so the saver is told, even if its save
  // has not expired yet.
  await writeFile(at('plan.md'), 'by another program');
  await vi.waitFor(() => expect(toldTo(saver)).toMatchObject([{ path: 'plan.md', paths: ['plan.md'] }]));
});

test('the repository’s own files and half-written ones are no news', async () => {
  const page = await follow();
  await mkdir(at('.git/objects'), { recursive: true });
  await writeFile(at('.plan.md.marrovek-7-0a1b.tmp'), '');
  // Only the `.git` at the top of the folder is left out. This deeper one is told, and as it is
  // made last, its message would also show the two earlier entries if they counted as news.
  await mkdir(at('beds/.git'));
  await vi.waitFor(() => expect(toldTo(page)).toMatchObject([{ paths: ['beds/.git'] }]));
});

test('no message names more changes than a page can take, and none is missed', async () => {
  const page = await follow();
  // 5000 names are more than the 4096 that one message may hold, so the news has to come in
  // several messages or in one without paths, which stands for anything in the folder.
  const names = Array.from({ length: 5000 }, (_, index) => `beds/${index}`);
  await Promise.all(names.map((name) => writeFile(at(name), '')));
  const toldPaths = () => toldTo(page).map(({ paths }) => paths as string[] | undefined);
  await vi.waitFor(() => {
    const named = new Set(toldPaths().flatMap((paths) => paths ?? 'beds')); // without paths, it may be any
    expect(named.has('beds') || names.every((name) => named.has(name))).toBe(true);
  });
  expect(Math.max(...toldPaths().map((paths) => paths?.length ?? 0))).toBeLessThanOrEqual(4096);
});

test('a folder that goes is told by its name, so that whoever reads elsewhere is left alone', async () => {
  const page = await follow();
  await rename(at('beds'), at('fields'));
  await vi.waitFor(() => expect(toldTo(page)).toMatchObject([{ paths: ['beds', 'fields'] }]));
});

test.each([
  ['a document', 'plan.md', 'beds/plans.md', [{ from: 'plan.md', to: 'beds/plans.md' }]],
  ['the folder of a document', 'beds', 'fields', [{ from: 'beds', to: 'fields' }]],
  ['what nobody has opened', 'other.md', 'another.md', undefined],
  ['a document that is thrown away', 'plan.md', '.bin/plan.md', undefined],
  ['a document whose new name no path can hold', 'plan.md', String.raw`beds\plan.md`, undefined],
])('a window hears where another program has moved %s', async (_, from, to, moves) => {
  await writeFile(at('beds/beans.md'), '');
  await writeFile(at('other.md'), '');
  await mkdir(at('.bin'));
  const page = await follow();
  // Only documents that a page has read are followed. Renaming `beds` is therefore told as a move,
  // because `beds/beans.md` is in it, while `other.md` just changes its name.
  for (const document of ['plan.md', 'beds/beans.md']) await watches.noteRead(root, document);
  await rename(at(from), at(to));
  await vi.waitFor(() => expect(toldTo(page)).toHaveLength(1));
  expect(toldTo(page)[0]!['moves']).toEqual(moves);
});

test('a document that is moved as soon as it was saved is found, too', async () => {
  const page = await follow();
  await watches.noteRead(root, 'plan.md');
  // The file leaves after it was replaced and before the service knows of the save.
  // `noteInternalWrite` then brings the new file's mark under the old path, and by that mark the
  // document has to be found as `plans.md`.
  await save(page, () => rename(at('plan.md'), at('plans.md')));
  await watches.whenTold(root);
  expect(toldTo(page)[0]!['moves']).toEqual([{ from: 'plan.md', to: 'plans.md' }]);
});

test('a folder takes its documents along, but not the one that has just left it', async () => {
  const names = ['peas.md', 'beans.md', 'plan.md'].map((name) => `beds/${name}`);
  for (const name of names) await writeFile(at(name), name);
  const page = await follow();
  for (const name of names) await watches.noteRead(root, name);
  await rename(at('beds/plan.md'), at('plans.md'));
  // Before and after the folder gets its new name, `beans.md` goes away and comes back. That must
  // not appear as a move of its own.
  for (const folder of ['beds', 'fields']) {
    if (folder === 'fields') await rename(at('beds'), at(folder));
    await rename(at(`${folder}/beans.md`), at(`${folder}/beans.md~`)); // as a save does
    await rename(at(`${folder}/beans.md~`), at(`${folder}/beans.md`));
    await delay(20); // until the new folder is watched
  }
  await vi.waitFor(() => expect(toldTo(page)).toHaveLength(1));
  // `plan.md` had left before `beds` became `fields`, so it has its own entry. One entry for the
  // folder stands for both `peas.md` and `beans.md`.
  expect(toldTo(page)[0]!['moves']).toEqual([
    { from: 'beds/plan.md', to: 'plans.md' },
    { from: 'beds', to: 'fields' },
  ]);
});

test('a document is found in a folder that was renamed as soon as it had it', async () => {
  const page = await follow();
  await watches.noteRead(root, 'plan.md');
  await rename(at('plan.md'), at('beds/plan.md'));
  // `beds/plan.md` exists only between the two renames, so both have to be told as one move, from
  // where the document was read to where it is now.
  await rename(at('beds'), at('fields'));
  await watches.whenTold(root);
  expect(toldTo(page)[0]!['moves']).toEqual([{ from: 'plan.md', to: 'fields/plan.md' }]);
});

test('a folder that goes into a new one of its own name takes its documents along', async () => {
  const page = await follow();
  await writeFile(at('beds/beans.md'), '');
  await watches.noteRead(root, 'beds/beans.md');
  // A folder cannot be moved into itself, so it takes a detour by `old`. In the end there is a
  // `beds` again, and the service must not conclude from the name that the old folder has stayed.
  await rename(at('beds'), at('old'));
  await mkdir(at('beds'));
  await rename(at('old'), at('beds/old'));
  await vi.waitFor(() =>
    expect(toldTo(page).flatMap(({ moves }) => moves ?? [])).toEqual([{ from: 'beds', to: 'beds/old' }]),
  );
});

test('a file that is made in the place of a deleted one is another one', async () => {
  const page = await follow();
  await watches.noteRead(root, 'plan.md');
  await rm(at('plan.md'));
  await writeFile(at('new.md'), 'new'); // the disk may give it the number of the old one
  await vi.waitFor(() => expect(toldTo(page)).toHaveLength(1));
  // If the number alone identified a file, `new.md` could pass for `plan.md` under another name.
  expect(toldTo(page)[0]).not.toHaveProperty('moves');
});

test('a move that one window makes is told to all others whose folder holds both places', async () => {
  const [mover, other, inner] = [await follow(), await follow(), await fake.openPage()];
  await watches.start(inner.page, at('beds'));
  // The first move lies within both followed folders, and `inner`, which follows `beds`, hears it
  // as `a` to `b`. The second one leaves `beds`, so `inner` hears nothing of it. The files need
  // not exist, since `noteMove` tells the pages at once without looking at the disk.
  watches.noteMove(mover.page.id, root, { from: 'beds/a', to: 'beds/b' });
  watches.noteMove(mover.page.id, root, { from: 'beds/b', to: 'b' });
  const movesTo = (page: FakePage) => toldTo(page).map(({ moves }) => moves);
  expect([mover, other, inner].map(movesTo)).toEqual([
    [],
    [[{ from: 'beds/a', to: 'beds/b' }], [{ from: 'beds/b', to: 'b' }]],
    [[{ from: 'a', to: 'b' }]],
  ]);
});

test('a folder that has gone is followed again when it is back', async () => {
  const page = await follow();
  await rename(root, `${root}-away`);
  await vi.waitFor(() =>
    expect(toldTo(page)).toContainEqual(expect.objectContaining({ eventType: 'error' })),
  );
  await rename(`${root}-away`, root);
  await vi.waitFor(() => expect(toldTo(page).at(-1)).toMatchObject({ recovered: true, path: null }));
  // After the recovery, a change has to be told by its path again, which shows that the folder is
  // really being watched and was not just found.
  await writeFile(at('plan.md'), 'new');
  await vi.waitFor(() => expect(toldTo(page).at(-1)).toMatchObject({ paths: ['plan.md'] }));
});

test.runIf(process.platform === 'linux')(
  'who comes back to the window is shown what others have changed on a drive that tells nothing of them',
  async ({ skip }) => {
    const [drive, cache] = [makeTestFolder(), makeTestFolder()];
    const mounting = spawnSync('rclone', ['mount', '--daemon', `--cache-dir=${cache}`, root, drive]);
    skip(mounting.status !== 0, 'no program is installed that shows such a drive');
    onTestFinished(() => void execFileSync('umount', ['--lazy', drive]));
    const page = await fake.openPage();
    // The page now has two subscriptions for the same folder, and `focused` asks the folder to
    // look again for each of them.
    for (let parts = 0; parts < 2; parts += 1) await watches.start(page.page, drive);
    // This writes to the folder behind the mount, so the drive itself reports nothing. Only the
    // `focused` call below can bring the change to light.
    await writeFile(at('plan.md'), 'by a colleague');
    watches.focused?.(fake.runtime.windowOf(page.page)!);
    await vi.waitFor(() => expect(toldTo(page)).toMatchObject([{ rootPath: drive, path: null }]));
    expect(toldTo(page)[0]).not.toHaveProperty('paths');
    await delay(100);
    expect(toldTo(page)).toHaveLength(1); // although two parts of the page follow the drive
  },
);

test('a page hears nothing more once it has stopped, and cannot stop another one', async () => {
  const [stopped, gone, staying] = [await follow(), await follow(), await follow()];
  const activity = vi.fn();
  const stopActivity = watches.subscribeActivity(root, activity);
  // `staying` has a second subscription from here on. The `stop` below names it with the id of
  // another page and so must do nothing.
  const { subscriptionId } = await watches.start(staying.page, root);
  watches.stop(subscriptionId, stopped.page.id);
  watches.stopForWorkspaceRoot(stopped.page.id, root);
  watches.documentGone?.(fake.runtime.windowOf(gone.page)!);
  await writeFile(at('plan.md'), 'new');
  await vi.waitFor(() => expect(toldTo(staying)).toHaveLength(1));
  // One pass tells all followers of a change, so once `staying` has heard, the other two would
  // have heard as well.
  expect([toldTo(stopped), toldTo(gone)]).toEqual([[], []]);
  expect(activity).toHaveBeenCalledWith({ rootPath: root, eventType: 'change', path: 'plan.md' });

  // This ends both subscriptions of `staying`, but the activity listener still needs the folder,
  // so one watch is left until `stopActivity` is called.
  watches.stopForWindow(staying.page.id);
  expect(watches.getWatcherCount()).toBe(1);
  stopActivity();
  expect(watches.getWatcherCount()).toBe(0);
});
