import { beforeEach, expect, test, vi } from 'vitest';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { AppWindow } from '#runtime/port.ts';
import { createNativeSurfaces, type NativeSurfaces } from '../../windows/native-surfaces/native-surfaces.ts';
import { startWebEmbeds } from './web-embeds.ts';

let fake: FakeRuntime;
let surfaces: NativeSurfaces;
let page: FakePage;
let window: AppWindow;
const openDetached = vi.fn<(address: unknown) => boolean>();

const area = { x: 10, y: 20, width: 300, height: 200 };
const capability = {
  purpose: 'web-embed',
  editorViewId: 'md-view:1',
  workspaceId: 'doc:a.md',
  documentPath: 'a.md',
  documentRevision: 'doc-revision:1',
};
const create = async (
  id: string,
  href = 'https://films.example/1',
  scope: Record<string, string | number> = capability,
) => page.request('markdown-web-embed:create', { id, href, place: { area, seen: area }, capability: scope });
const views = () => fake.outside(window).views;
const shown = () => views().map((view) => fake.isShown(view));
const ended = () =>
  page.received.filter(({ channel }) => channel === 'markdown-web-embed:ended').map(({ payload }) => payload);

beforeEach(async () => {
  openDetached.mockClear();
  fake = createFakeRuntime();
  fake.addressesOfHosts.set('films.example', ['93.184.216.34']);
  fake.addressesOfHosts.set('router.example', ['93.184.216.34', '192.168.1.1']);
  surfaces = createNativeSurfaces();
  const { runtime } = fake;
  startWebEmbeds({ runtime, ipc: runtime.requests, surfaces, externalNavigation: { openDetached } });
  page = await fake.openPage();
  window = runtime.windowOf(page.page)!;
});

test('a page lies where the document says, hides below menus, and ends when it is told to', async () => {
  window.act('show');
  await create('a');
  const [view] = views();
  expect(view!.area()).toEqual(area);
  expect(shown()).toEqual([true]);
  expect(fake.inside(view!.page).muted).toBe(false);
  surfaces.occlusion.setOwnerOccluded(page.page.id, true);
  expect(shown()).toEqual([false]);
  expect(fake.inside(view!.page).muted).toBe(true);
  surfaces.occlusion.setOwnerOccluded(page.page.id, false);
  page.send('markdown-web-embed:set-bounds', { id: 'a', place: { area, seen: null } });
  expect(shown()).toEqual([false]);

  const stranger = await fake.openPage();
  stranger.send('markdown-web-embed:destroy', { id: 'a' });
  expect(view!.page.destroyed).toBe(false);
  page.send('markdown-web-embed:destroy', { id: 'a' });
  expect(view!.page.destroyed).toBe(true);
  expect(views()).toEqual([]);
});

test.each([
  'http://films.example/',
  'https://127.0.0.1/',
  'https://router.example/',
  'https://unknown.example/',
])('never shows %s', async (href) => {
  await expect(create('a', href)).rejects.toThrow();
  expect(views()).toEqual([]);
});

test.each([{ purpose: 'link-open' }, { documentPath: ' ' }, { documentRevision: 1 }])(
  'no page is shown for a document that does not say which it is: %j',
  async (change) => {
    await expect(create('a', undefined, { ...capability, ...change })).rejects.toThrow('Markdown web embed');
    expect(views()).toEqual([]);
  },
);

test('a page reaches the web, not this network, and leads outside only by a click', async () => {
  await create('a');
  const inside = fake.inside(views()[0]!.page);
  await expect(inside.fetch('https://films.example/script.js')).rejects.toThrow('Nothing serves');
  await expect(inside.fetch('https://router.example/login')).rejects.toThrow('Blocked');
  await expect(inside.fetch('http://films.example/')).rejects.toThrow('Blocked');
  expect(inside.askPermission('camera')).toBe(false);
  expect(inside.startDownload('https://films.example/a.zip')).toBe(false);

  expect(await inside.navigate('https://films.example/2')).toBe(false);
  inside.activate();
  for (const film of [3, 4]) expect(await inside.navigate(`https://films.example/${film}`)).toBe(false);
  inside.openWindow('https://films.example/5');
  await vi.waitFor(() =>
    expect(openDetached.mock.calls).toEqual([['https://films.example/3'], ['https://films.example/5']]),
  );
});

test('the document hears when a page has crashed, and may show it again', async () => {
  await create('a');
  fake.inside(views()[0]!.page).crash();
  await vi.waitFor(() => expect(ended()).toEqual([{ id: 'a' }]));
  await create('a');
  expect(shown()).toEqual([true]);
});

test('a document shows eight pages at most', async () => {
  for (let index = 0; index < 8; index += 1) await create(String(index));
  await expect(create('one more')).rejects.toThrow('Too many');
});
