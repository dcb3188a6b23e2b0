/*
 * Drives project icons end to end through the requests that a page sends, with a fake runtime in
 * place of the real one. The setUp helper builds store, protocol handler and service over one
 * temporary folder and returns helpers that play the page, the user and someone looking at the
 * disk. Each test calls it for itself, sends requests, and compares the answer with what the page
 * received, what the icon address serves or what the folder holds.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import type { ProjectAssetIcon } from '#shared/appearance/project-appearance.ts';
import { registerProjectAppearanceIpcHandlers } from './project-appearance-ipc.ts';
import { createProjectAppearanceService } from './project-appearance-service.ts';
import { createProjectAppearanceStore } from './project-appearance-store.ts';
import { registerProjectIconProtocol } from './project-icon-protocol.ts';

/**
 * The given files are written before the store is created, so a test can begin with an index that
 * is already on disk. Keys are file names within the project-appearance folder, values become
 * their JSON.
 */
async function setUp(files: Readonly<Record<string, object>> = {}) {
  const folder = makeTestFolder();
  const root = path.join(folder, 'project-appearance');
  for (const [name, record] of Object.entries(files)) {
    mkdirSync(root, { recursive: true });
    writeFileSync(path.join(root, name), JSON.stringify(record));
  }
  // Each reading of the clock is one second later than the last, so records get different, rising
  // times without any waiting.
  let seconds = 0;
  const store = createProjectAppearanceStore({
    userDataPath: folder,
    now: () => new Date(Date.UTC(2026, 0, 1, 0, 0, (seconds += 1))),
  });
  const fake = createFakeRuntime({ started: true });
  const { runtime } = fake;
  const applicationUrl = runtime.pageAddress('index.html');
  // The handler and the service share this one store, so a picture chosen by request is the one
  // that the address serves.
  registerProjectIconProtocol({ session: runtime.session('default'), store, applicationUrl });
  const service = createProjectAppearanceService({
    store,
    runtime,
    t: (id) => id,
    getDialogOwnerWindow: () => null,
  });
  registerProjectAppearanceIpcHandlers(runtime.requests, runtime, service);
  const page = await fake.openPage();
  const published = () => page.received.map(({ payload }) => payload);
  // Promise<never> fits whatever type the caller gives the answer, so tests need no cast; the
  // shape is then checked only by their expectations.
  const request = (action: string, payload: Wire) =>
    page.request(`project-appearance:${action}`, payload) as Promise<never>;
  const stored = () => ({
    index: JSON.parse(readFileSync(path.join(root, 'index.json'), 'utf8')),
    assets: readdirSync(path.join(root, 'assets')),
  });
  const picture = async (name: string, width: number, height: number) => {
    const file = path.join(folder, name);
    // A flat field with one red pixel at the top left. The same name and size give the same bytes
    // again, on which the test of shared files relies.
    await sharp({ create: { width, height, channels: 3, background: '#336699' } })
      .composite([
        { input: { create: { width: 1, height: 1, channels: 3, background: '#ff0000' } }, top: 0, left: 0 },
      ])
      .toFile(file);
    return file;
  };
  return { fake, page, request, published, stored, picture, folder };
}

test('a project gets the middle of a picture as its icon, which only the application sees', async () => {
  const { fake, page, request, published, stored, picture } = await setUp();
  // The pick is queued before the request that opens the dialog, since the request takes its
  // answer from there.
  fake.user.pickNext([await picture('wide.png', 1000, 600)]);
  const choice: { appearance: { icon: ProjectAssetIcon } } = await request('choose-icon', {
    projectIdentity: 'garden',
  });
  const { icon } = choice.appearance;
  expect(published()).toEqual([choice.appearance]);
  // A repeated identity is answered once, at its first place, and a project without an icon gets
  // null instead of being left out.
  expect(await request('list', { projectIdentities: ['garden', 'sea', 'garden'] })).toEqual([
    choice.appearance,
    { projectIdentity: 'sea', icon: null },
  ]);

  const answer = await page.fetch(icon.url);
  const { width, height } = await sharp(await answer.arrayBuffer()).metadata();
  expect([width, height, answer.headers.get('cache-control')]).toEqual([
    256,
    256,
    'private, max-age=31536000, immutable',
  ]);
  const status = async (address: string, options?: Parameters<typeof page.fetch>[1]) =>
    (await page.fetch(address, options)).status;
  // The handler checks method, then origin, then address, hence 405, 403 and 404. The query fails
  // because the address pattern allows nothing behind .png.
  expect(await status(icon.url, { method: 'POST' })).toBe(405);
  expect(await status(icon.url, { headers: { origin: 'https://example.test' } })).toBe(403);
  expect(await status(`${icon.url}?size=1`)).toBe(404);

  // Two projects share the file; it goes with the last of them.
  fake.user.pickNext([await picture('wide.png', 1000, 600)]);
  await request('choose-icon', { projectIdentity: 'sea' });
  expect(stored().assets).toEqual([`${icon.assetId}.png`]);
  await request('set-emoji', { projectIdentity: 'garden', emoji: '🇫🇷' });
  await request('reset-icon', { projectIdentity: 'sea' });
  // Four changes make revision 4: two choices, one emoji and one reset. The list request did not
  // count.
  expect([stored().assets, stored().index.revision]).toEqual([[], 4]);
  expect(await status(icon.url)).toBe(404);
});

test('what is no picture stays out', async () => {
  const { fake, request, published, picture, folder } = await setUp();
  const choose = () => request('choose-icon', { projectIdentity: 'garden' });
  fake.user.pickNext([]);
  expect(await choose()).toEqual({ status: 'cancelled' });
  // The name promises a picture but the content is text, so the refusal has to come from decoding
  // and not from the extension.
  const text = path.join(folder, 'text.png');
  writeFileSync(text, 'text');
  fake.user.pickNext([text]);
  await expect(choose()).rejects.toThrow('could not be decoded');
  fake.user.pickNext([await picture('long.png', 8193, 1)]);
  await expect(choose()).rejects.toThrow('dimensions are unsupported');
  // That is 10,485,761 bytes, one above the limit. These bytes are no picture either, so the
  // message shows that size is checked before decoding.
  writeFileSync(text, new Uint8Array(10 * 1024 * 1024 + 1));
  fake.user.pickNext([text]);
  await expect(choose()).rejects.toThrow('no larger than 10 MB');
  expect(published()).toEqual([]);
});

// Each of these is several code points but one visible character: a skin tone, a pair of regional
// indicators, a keycap and a joined family. Counting code points or UTF-16 units would refuse
// them.
test.each(['👍🏽', '🇫🇷', '1️⃣', '👩‍👩‍👧'])('%s is one emoji', async (emoji) => {
  const { request } = await setUp();
  expect(await request('set-emoji', { projectIdentity: 'a:b.c_d-e', emoji })).toMatchObject({
    icon: { value: emoji },
  });
});

// The first four rows fail for the emoji and the last three for the identity, which may not hold a
// slash, be empty or reach 129 characters.
test.each([
  ['garden', '👍👍'],
  ['garden', 'a'],
  ['garden', '👍 '],
  ['garden', ''],
  ['a/b', '👍'],
  ['', '👍'],
  ['a'.repeat(129), '👍'],
])('the project %j cannot have %j', async (projectIdentity, emoji) => {
  const { request } = await setUp();
  await expect(request('set-emoji', { projectIdentity, emoji })).rejects.toThrow('is invalid');
});

/**
 * Builds an index of schema 1. Project number n is dated n milliseconds after the start of 1970,
 * so p0 is the oldest.
 */
const earlier = (icon: object, count = 1) => ({
  schemaVersion: 1,
  revision: 7,
  projects: Object.fromEntries(
    Array.from({ length: count }, (_, index) => [
      `p${index}`,
      { icon, updatedAt: new Date(index).toISOString() },
    ]),
  ),
});
const asset = { kind: 'asset', assetId: 'a'.repeat(64), mediaType: 'image/png' };

test('the icons of an earlier release are taken over, the oldest give way to new ones', async () => {
  // With 512 records the index is full: adding one would make 513, so p0 is dropped and 512
  // remain. The revision goes on from 7 to 8 while the schema moves from 1 to 2.
  const { request, stored } = await setUp({ 'index.v1.json': earlier(asset, 512) });
  expect(await request('list', { projectIdentities: ['p0'] })).toMatchObject([{ icon: asset }]);
  await request('set-emoji', { projectIdentity: 'new', emoji: '👍' });
  const { schemaVersion, revision, projects } = stored().index;
  expect([schemaVersion, revision, Object.keys(projects).length]).toEqual([2, 8, 512]);
  expect([projects.p0, projects.new.icon.value]).toEqual([undefined, '👍']);
});

// Each content is valid JSON and fails for a different reason: its shape, its version, or a kind
// of icon that schema 1 does not accept.
test.each<[string, object, string]>([
  ['index.json', [], 'index is corrupt'],
  ['index.json', { ...earlier(asset), schemaVersion: 3 }, 'version is unsupported'],
  ['index.v1.json', earlier({ kind: 'emoji', value: '👍' }), 'icon record is invalid'],
])('a damaged %s is never overwritten', async (name, content, message) => {
  const { request, folder } = await setUp({ [name]: content });
  const file = path.join(folder, 'project-appearance', name);
  await expect(request('set-emoji', { projectIdentity: 'garden', emoji: '👍' })).rejects.toThrow(message);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(content);
});
