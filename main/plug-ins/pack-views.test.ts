/*
 * Tests `startPackViews` against a fake runtime, with a real file in a temporary folder as the
 * document. Each test begins with a new window and new views; `show` activates a session and
 * returns the page of its pack, which then asks, fetches or crashes as a pack could. What the
 * window has heard is read from `told`, and what is still shown from `openViews`. The pack's own
 * files come from the mock `readPackageFile`, which a test can make fail.
 */
import { appendFile, chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ViewerPackContribution } from '#shared/plug-ins/viewer-pack-records.ts';
import type { Projects } from '../projects/projects.ts';
import type { ProjectCompanion } from '../projects/sessions/project-close.ts';
import { createNativeSurfaces } from '../windows/native-surfaces/native-surfaces.ts';
import { startPackViews } from './pack-views.ts';

let fake: FakeRuntime;
let views: ReturnType<typeof startPackViews>;
let window: FakePage;
let rootPath: string;
/**
 * Caught when the views join the project sessions, so that a test can close a project by itself.
 */
let closeProject: ProjectCompanion['closed'];
const readPackageFile = vi.fn<(id: string, hash: string, file: string) => Promise<Uint8Array>>();

/**
 * The runtime `worker` opens `worker-src` in the policy, and `readRange` lets the pack get a
 * handle; tests below rely on both.
 */
const FONTS = {
  pluginId: 'org.example.fonts',
  contentHash: 'a'.repeat(64),
  viewer: { entry: 'index.html', runtime: ['worker'] },
  permissions: { currentDocument: ['metadata', 'readRange'] },
} as unknown as ViewerPackContribution;
/**
 * Has to equal the root that `createPackFiles` builds from the plug-in's id and hash, or the
 * requests for files would be blocked.
 */
const ROOT = `marrovek-plugin://org.example.fonts/${FONTS.contentHash}/`;
const area = { x: 0, y: 28, width: 300, height: 200 };

beforeEach(async () => {
  rootPath = await mkdtemp(path.join(tmpdir(), 'marrovek-packs-'));
  onTestFinished(() => rm(rootPath, { recursive: true }));
  await writeFile(path.join(rootPath, 'a.woff2'), 'abcdef');
  // The mock is shared by all tests, so a rejection that one of them has set must be cleared here.
  readPackageFile.mockReset().mockImplementation(async (_id, _hash, file) => Buffer.from(`the file ${file}`));
  fake = createFakeRuntime();
  const sessions = { join: ({ closed }: ProjectCompanion) => void (closeProject = closed) };
  views = startPackViews({
    runtime: fake.runtime,
    windows: { nativeSurfaces: createNativeSurfaces() },
    projects: { sessions } as unknown as Pick<Projects, 'sessions'>,
    readPackageFile,
  });
  window = await fake.openPage();
});

const openViews = () => fake.outside(fake.runtime.windowOf(window.page)!).views;
const told = () =>
  window.received
    .filter(({ channel }) => channel === 'viewer-pack:session-state')
    .map(({ payload }) => payload);

/**
 * `activate` completes after the pack's page has loaded, so the newest view is the one just made.
 * Each session shows the same file, and differs from the others by its id.
 */
async function show(sessionId: string, contribution = FONTS): Promise<FakePage> {
  const bounds = { area, seen: area };
  const relativePath = 'a.woff2';
  await views.activate(window.page, { sessionId, bounds }, async () => ({
    contribution,
    rootPath,
    relativePath,
  }));
  return fake.inside(openViews().at(-1)!.page);
}
const open = async (pack: FakePage) =>
  (await pack.request('viewer-pack:resource-open')) as { handle: string; sizeBytes: number };
const read = async (pack: FakePage, range: object) =>
  Buffer.from((await pack.request('viewer-pack:resource-read-range', { ...range })) as Uint8Array).toString();

test('a pack reads its document in parts and as a whole, and nobody else can with its handle', async () => {
  const pack = await show('one');
  const document = (await pack.request('viewer-pack:document-get-meta')) as { revision: string };
  expect(document).toMatchObject({
    id: 'a.woff2',
    mimeType: 'font/woff2',
    sizeBytes: 6,
  });
  const { handle, ...opened } = await open(pack);
  expect(opened).toEqual({ sizeBytes: 6, supportsRange: true, revision: document.revision });
  // The document has six bytes, so a part of nine from offset 4 is cut at the end and holds only
  // bytes 4 and 5.
  expect(await read(pack, { handle, offset: 4, length: 9 })).toBe('ef');
  const address = (await pack.request('viewer-pack:resource-create-range-url', { handle })) as string;
  const whole = await pack.fetch(address);
  expect([whole.status, whole.headers.get('content-type'), await whole.text()]).toEqual([
    200,
    'font/woff2',
    'abcdef',
  ]);
  // Both ends of an HTTP range count: 1-2 are the two bytes `bc`, out of six.
  const part = await pack.fetch(address, { headers: { range: 'bytes=1-2' } });
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([
    206,
    'bytes 1-2/6',
    'bc',
  ]);

  // The second session shows the same file, yet has a resource of its own that does not know the
  // first one's handle or address.
  const other = await show('two');
  await expect(read(other, { handle, offset: 0, length: 1 })).rejects.toThrow('Unknown or revoked');
  expect((await other.fetch(address)).status).toBe(403);
  // The page of the window owns the session but is not the page of a pack, and packs are
  // recognised by that alone.
  await expect(window.request('viewer-pack:resource-open')).rejects.toThrow('No active Viewer Pack session');
});

// The third length is 8388609, one byte more than the 8 MiB allowed, and the last offset is one
// past the final byte, 5. A part that merely reaches over the end is not refused but shortened.
test.each([
  [{ offset: -1, length: 1 }, 'Range offset'],
  [{ offset: 0, length: 0 }, 'Range length'],
  [{ offset: 0, length: 8 * 2 ** 20 + 1 }, 'exceeds host maximum'],
  [{ offset: 6, length: 1 }, 'beyond end'],
])('the part %j of a document is refused', async (range, reason) => {
  const pack = await show('one');
  const { handle } = await open(pack);
  await expect(read(pack, { handle, ...range })).rejects.toThrow(reason);
});

test('a document that was saved is read anew, and one that only has other rights goes on', async () => {
  const pack = await show('one');
  const file = path.join(rootPath, 'a.woff2');
  const { handle: before } = await open(pack);
  const loads = vi.fn();
  pack.page.on('loaded', loads);
  await appendFile(file, 'gh');
  const part = { offset: 0, length: 1 };
  await expect(read(pack, { handle: before, ...part })).rejects.toThrow('The document has changed');
  // A change on the disk makes the old handle fail, but loads nothing by itself; that takes a
  // `reload`.
  expect(loads).not.toHaveBeenCalled();
  views.reload(window.page, { sessionId: 'one' });
  await vi.waitFor(() => expect(loads).toHaveBeenCalledOnce());
  // Loading made a new resource for the new revision, so the pack has to ask for another handle.
  const { handle, sizeBytes } = await open(pack);
  expect(sizeBytes).toBe(8);

  // Other rights leave the content and its revision as they were, so the reload has to end without
  // loading the page.
  await chmod(file, 0o600);
  views.reload(window.page, { sessionId: 'one' });
  // A load that must not happen gives nothing to wait for, so the test allows it some time to show
  // itself.
  await delay(100);
  expect(await read(pack, { handle, ...part })).toBe('a');
  expect(loads).toHaveBeenCalledOnce();
});

// Twenty requests are more than are read at the same time; those that wait must be answered as
// well.
test('a pack gets the files of its own version, however many it asks for at once, and nothing of others', async () => {
  const pack = await show('one');
  const answers = await Promise.all(
    Array.from({ length: 20 }, (_, index) => pack.fetch(`${ROOT}parts/${index}.js`)),
  );
  expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([200]));
  expect(answers[0]!.headers.get('content-security-policy')).toContain("worker-src 'self' blob:");
  // `replace` changes the first three letters of the hash only, which is enough to make it the
  // address of another version.
  for (const address of [ROOT.replace('aaa', 'bbb'), 'https://films.example/', 'file:///etc/passwd']) {
    await expect(pack.fetch(address)).rejects.toThrow('Blocked');
  }
  expect(await pack.navigate('https://films.example/')).toBe(false);
  expect(pack.askPermission('camera')).toBe(false);
});

// The method is judged before the path, hence 405 for the empty one. `%2F` would become a slash
// within a single part, which `decodePath` refuses.
test.each([
  ['', { method: 'POST' }, 405],
  ['a%2Fb.js', {}, 404],
  ['gone.js', {}, 404],
  ['worker.js', { headers: { 'sec-fetch-dest': 'serviceworker' } }, 404],
])('%j is refused, and the refusal has the policy too', async (file, options, status) => {
  const pack = await show('one');
  // This error does not carry `VIEWER_PACK_DAMAGED`, so the request fails while the view stays
  // open.
  readPackageFile.mockRejectedValue(new Error('not in the inventory'));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  const answer = await pack.fetch(ROOT + file, options);
  expect([answer.status, answer.headers.get('content-security-policy')]).toEqual([
    status,
    expect.stringContaining("default-src 'none'"),
  ]);
});

test('the window hears why a view has ended, unless it has ended the view itself', async () => {
  (await show('crashed')).crash();
  (await show('greedy')).crash('disturbed the window');
  (await show('hangs')).hang();
  await show('removed');
  views.destroyForPlugin(FONTS.pluginId);
  expect(told()).toMatchObject([
    { sessionId: 'crashed', state: { status: 'error', code: 'PAGE_CRASHED' } },
    { sessionId: 'greedy', state: { status: 'error', code: 'PAGE_DISTURBS' } },
    { sessionId: 'hangs', state: { status: 'error', code: 'PAGE_HANGS' } },
    { sessionId: 'removed', state: { status: 'error', code: 'VIEWER_PACK_REPLACED' } },
  ]);
  // Another window that uses the same id ends nothing; only the owner's call closes the view.
  await show('closed');
  const stranger = await fake.openPage();
  views.destroy(stranger.page, { sessionId: 'closed' });
  expect(openViews()).toHaveLength(1);
  views.destroy(window.page, { sessionId: 'closed' });
  await show('of a closed project');
  closeProject!(window.page.id, rootPath);
  expect(openViews()).toEqual([]);
  // Still the four from above: neither the owner's `destroy` nor the closed project gives a
  // failure to tell.
  expect(told()).toHaveLength(4);
});

test('a pack whose files were changed on the disk is not shown without them', async () => {
  const pack = await show('one');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  readPackageFile.mockRejectedValue(codedError('VIEWER_PACK_DAMAGED', 'changed'));
  // The fetch itself does not reject: the error ends the session on its way, and is then answered
  // with a 404.
  await pack.fetch(`${ROOT}viewer.js`);
  expect(told()).toMatchObject([{ sessionId: 'one', state: { code: 'VIEWER_PACK_DAMAGED' } }]);
  expect(openViews()).toEqual([]);
});

test('what a pack tells of itself is one short line, and nothing but that', async () => {
  const pack = await show('one');
  // `done` is no known status. It is dropped before it can start a pause, so the next state is
  // told at once and needs no waiting.
  pack.send('viewer-pack:ui-set-state', { status: 'done' });
  pack.send('viewer-pack:ui-set-state', {
    status: 'error',
    code: 'PAGE_CRASHED',
    message: `a\n${'b'.repeat(600)}`,
    progress: 1.7,
  });
  // The pack's `code` is gone, the line break is taken out, and `a` with 511 of the 600 letters
  // makes 512. The progress of 1.7 is held at 1.
  expect(told()).toEqual([
    { sessionId: 'one', state: { status: 'error', message: `a${'b'.repeat(511)}`, progress: 1 } },
  ]);
});

test('of thousands of states that a pack tells, its window hears a few, and the last', async () => {
  const pack = await show('one');
  for (let step = 0; step <= 5000; step += 1) {
    pack.send('viewer-pack:ui-set-state', { status: 'loading', progress: step / 5000 });
  }
  // The last state comes with a timer, after the pause that an earlier one has started.
  await vi.waitFor(() =>
    expect(told().at(-1)).toEqual({ sessionId: 'one', state: { status: 'loading', progress: 1 } }),
  );
  expect(told().length).toBeLessThan(100);
});

test('a pack that does not ask for the right to read gets no handle', async () => {
  const permissions = { ...FONTS.permissions, currentDocument: ['metadata'] as const };
  const pack = await show('one', { ...FONTS, permissions });
  await expect(open(pack)).rejects.toThrow('did not declare currentDocument.readRange');
});

test('a window shows eight documents with packs', async () => {
  for (let index = 0; index < 8; index += 1) await show(String(index));
  // The limit is checked before the session exists, so `activate` rejects here instead of telling
  // the window a state.
  await expect(show('one more')).rejects.toMatchObject({ code: 'VIEWER_PACK_LIMIT' });
});
