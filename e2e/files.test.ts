/*
 * Tests the bridge that the desktop application puts into its page as `marrovekDesktop`: reading,
 * saving, changing, importing, serving and watching files. Most calls are made inside the page
 * with `evaluate`, which passes arguments and results as plain data, while the test looks at the
 * same folder directly from Node or plays another program by writing to it. Projects are made in
 * temporary folders, so the windows of one test can have different ones. The last test checks
 * where the bridge refuses to work.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** A folder of its own for each window, with one document in it. */
function makeProject(name: string): string {
  // The name becomes the last part of the path, which is what the window shows as its heading.
  const folder = path.join(makeTestFolder(), name);
  mkdirSync(path.join(folder, 'drafts'), { recursive: true });
  writeFileSync(path.join(folder, 'plan.md'), '# Plan\n');
  return folder;
}

/** The window of an application that has been started with the folder. */
async function openProject(rootPath: string): Promise<Page> {
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  // The heading with the folder's name appears once the project is open. Calls made earlier could
  // find a window that has no folder yet.
  await window.getByRole('heading', { name: path.basename(rootPath) }).waitFor();
  return window;
}

/** Drops a file of another program on a folder of the explorer. */
async function dropFile(window: Page, folder: string, file: string): Promise<void> {
  // A drag from outside the browser can't be made with the page's mouse, so the events are sent
  // through the DevTools protocol. The point lies a little inside the row: for a row at 0, 100 it
  // is 60, 108. A row that isn't visible has no box, and the test fails here.
  const row = (await window.getByRole('treeitem', { name: folder }).boundingBox())!;
  const devTools = await window.context().newCDPSession(window);
  // The order is that of a real drag: the page must have accepted the drag before a drop means
  // anything.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    await devTools.send('Input.dispatchDragEvent', { type, x: row.x + 60, y: row.y + 8, data });
  }
}

test('a document that the user chose is read and saved, and what others saved is not lost', async () => {
  const rootPath = makeProject('garden');
  const application = await startApplication();
  const window = await application.window();
  // The answer is prepared before the click that asks for it.
  application.answerDialog(rootPath);
  await window.getByRole('button', { name: 'Open folder' }).click();
  await window.getByRole('heading', { name: 'garden' }).waitFor();

  const listed = await window.evaluate(
    (folder) => marrovekDesktop!.listFolderChildren({ rootPath: folder }),
    rootPath,
  );
  expect(listed.map(({ name, type }) => [name, type])).toEqual([
    ['drafts', 'folder'],
    ['plan.md', 'markdown'],
  ]);

  const document = { rootPath, path: 'plan.md' };
  const read = await window.evaluate((file) => marrovekDesktop!.readFile(file), document);
  expect(read.content).toBe('# Plan\n');

  // Saves on condition: `expectedVersion` names the state that the writer has seen, and the file
  // is replaced only if it is still in that state.
  const save = (content: string, expectedVersion: string) =>
    window.evaluate((request) => marrovekDesktop!.writeFile(request), {
      ...document,
      content,
      expectedVersion,
    });
  // Each successful save returns the version to use for the next one; the version from the first
  // read is used up by it.
  const saved = await save('# Our plan\n', read.version);
  expect(saved).toEqual({ ok: true, version: expect.stringContaining('sha256:') });

  const file = path.join(rootPath, 'plan.md');
  expect(readFileSync(file, 'utf8')).toBe('# Our plan\n');
  // Another program changes the file, so the version from the last save no longer describes what
  // is on disk.
  writeFileSync(file, '# Their plan\n');
  // The condition only satisfies the type, as the check above has already established that the
  // save succeeded.
  const conflict = await save('# Our new plan\n', saved.ok ? saved.version : '');
  // The refusal carries the other program's text, so a caller can compare both without another
  // read. The file itself stays as that program left it.
  expect(conflict).toMatchObject({ ok: false, kind: 'conflict', content: '# Their plan\n' });
  expect(readFileSync(file, 'utf8')).toBe('# Their plan\n');
});

test('entries are created, renamed, moved, copied, imported and deleted', async () => {
  const rootPath = makeProject('garden');
  const window = await openProject(rootPath);
  const picture = path.join(makeTestFolder(), 'rose.txt');
  writeFileSync(picture, 'red');

  // The calls form a chain in which each needs the path left by the one before: seeds/a.md becomes
  // seeds/beans.md, then drafts/beans.md, and is then copied within drafts. There its name is
  // taken, so the copy is called "beans copy.md". By the time seeds is deleted it is empty.
  await window.evaluate(async (folder) => {
    const desktop = marrovekDesktop!;
    const inFolder = { rootPath: folder };
    await desktop.createEntry({ ...inFolder, parentPath: null, name: 'seeds', kind: 'folder' });
    await desktop.createEntry({ ...inFolder, parentPath: 'seeds', name: 'a.md', kind: 'file', content: 'a' });
    await desktop.renameEntry({ ...inFolder, path: 'seeds/a.md', nextName: 'beans.md' });
    await desktop.moveEntry({ ...inFolder, fromPath: 'seeds/beans.md', toPath: 'drafts/beans.md' });
    await desktop.copyEntry({ ...inFolder, fromPath: 'drafts/beans.md', targetFolderPath: 'drafts' });
    await desktop.deleteEntry({ ...inFolder, path: 'seeds' });
  }, rootPath);
  await dropFile(window, 'drafts', picture);
  // The row appears after the import, so the folder is complete when it is listed below.
  await window.getByRole('treeitem', { name: 'rose' }).waitFor();
  const forged = await window.evaluate((folder) => {
    // A page can name any file; only those that the user has chosen have a path.
    const passwords = Object.assign(new File([], '/etc/passwd'), { path: '/etc/passwd' });
    // `catch(String)` turns the refusal into text, which can be returned from the page and
    // searched.
    return marrovekDesktop!.importEntries({ rootPath: folder, files: [passwords] }).catch(String);
  }, rootPath);

  expect(forged).toContain('No dropped files could be resolved.');
  // The whole tree is compared: nothing of seeds may remain, and the forged file must not have
  // come in.
  expect(readdirSync(rootPath, { recursive: true, encoding: 'utf8' }).toSorted()).toEqual([
    'drafts',
    'drafts/beans copy.md',
    'drafts/beans.md',
    'drafts/rose.txt',
    'plan.md',
  ]);
  expect(readFileSync(path.join(rootPath, 'drafts/beans copy.md'), 'utf8')).toBe('a');
});

test('a file can be loaded from its address until the address is returned', async () => {
  const rootPath = makeProject('garden');
  const window = await openProject(rootPath);
  const { url } = await window.evaluate((file) => marrovekDesktop!.getFileUrl(file), {
    rootPath,
    path: 'plan.md',
  });
  // Gives null both for a request that fails and for an answer that reports an error, so the test
  // doesn't depend on how a returned address is turned down.
  const load = () =>
    window.evaluate(async (address) => {
      const answer = await fetch(address).catch(() => null);
      return answer?.ok ? answer.text() : null;
    }, url);
  // The same address is loaded before and after it is returned, which shows that returning it is
  // what ends its use.
  expect(await load()).toBe('# Plan\n');
  const range = await window.evaluate(async (address) => {
    const answer = await fetch(address, { headers: { range: 'bytes=0-0' } });
    return answer.headers.get('content-range');
  }, url);
  expect(range).toBe('bytes 0-0/7'); // one byte is enough to learn the size
  expect(await window.evaluate((address) => marrovekDesktop!.revokeFileUrl({ url: address }), url)).toEqual({
    revoked: true,
  });
  expect(await load()).toBeNull();
});

test('a window hears what other programs change in its folder, and is shown what they have edited', async () => {
  const rootPath = makeProject('garden');
  const window = await openProject(rootPath);
  // A handle keeps pointing at the live object in the page. A plain `evaluate` would return a copy
  // made now, without the events that arrive later.
  const heard = await window.evaluateHandle(async (folder) => {
    const desktop = marrovekDesktop!;
    const events: { changes: unknown[]; reviews: unknown[] } = { changes: [], reviews: [] };
    desktop.onAiEditReviewUpdated((review) => events.reviews.push(review));
    // Waits until the watcher is running, as a change made before that could go unnoticed.
    await desktop.watchWorkspace(folder, (change) => events.changes.push(change)).ready;
    await desktop.getLatestAiEditReviewRequest({ rootPath: folder });
    const { version } = await desktop.readFile({ rootPath: folder, path: 'plan.md' });
    const typed = { rootPath: folder, path: 'plan.md', content: '# My plan\n', expectedVersion: version };
    // This is the window's own save. The expected list below has exactly one review with one file,
    // so plan.md must not be presented as somebody else's edit.
    await desktop.writeFile(typed);
    return events;
  }, rootPath);
  writeFileSync(path.join(rootPath, 'drafts/idea.md'), 'An idea');

  await expect
    .poll(() => heard.jsonValue())
    .toMatchObject({
      changes: [{ rootPath, paths: expect.arrayContaining(['drafts/idea.md']) }],
      reviews: [{ rootPath, request: { files: [{ path: 'drafts/idea.md', status: 'created' }] } }],
    });
});

test('a window reaches its own folder only, and a page in it reaches none', async () => {
  const [garden, kitchen] = [makeProject('garden'), makeProject('kitchen')];
  const application = await startApplication();
  const empty = await application.window();
  // Returns the text of the file or the text of the error, so that allowed and refused reads can
  // be checked in the same way.
  const read = (window: Page, rootPath: string) =>
    window.evaluate((file) => marrovekDesktop!.readFile(file).then(({ content }) => content, String), {
      rootPath,
      path: 'plan.md',
    });
  // This window was started without a folder, so even an existing path is refused.
  expect(await read(empty, garden)).toContain('No local workspace is assigned to this window.');

  // A second start hands its folder to the running application and ends, and the window then opens
  // there. Waiting for the end keeps the count of windows predictable.
  await application.launchAgain(garden).ended;
  const gardenWindow = await application.window(2);
  await gardenWindow.getByRole('heading', { name: 'garden' }).waitFor();
  await application.launchAgain(kitchen).ended;
  const kitchenWindow = await application.window(3);
  await kitchenWindow.getByRole('heading', { name: 'kitchen' }).waitFor();

  expect(await read(kitchenWindow, kitchen)).toBe('# Plan\n');
  // Only the folder differs from the read before, so the refusal comes from the window's
  // assignment and not from a missing file.
  expect(await read(kitchenWindow, garden)).toContain('does not match the workspace assigned to this window');

  // An empty frame has the same origin as the page around it, so the page can look into its window
  // and see whether the bridge was put there too.
  const inFrame = await kitchenWindow.evaluate(() => {
    const frame = document.createElement('iframe');
    document.body.append(frame);
    return 'marrovekDesktop' in frame.contentWindow!;
  });
  expect(inFrame).toBe(false);
});
