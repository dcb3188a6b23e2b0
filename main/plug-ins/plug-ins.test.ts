/*
 * Drives the plug-in requests through a fake runtime: a page asks, the installer and registry work
 * in a temporary folder, and the tests look at the reply, at the snapshots both pages receive and
 * at the documents handed to the views. A stub takes the place of the views and records what it is
 * asked to show. The setup puts the test signer's key into the environment before it calls
 * startPlugIns, because the signers are listed during that call.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { removeTree } from '#local-api/plug-ins/sealed-tree.ts';
import { createTestSigner } from '#local-api/plug-ins/test-pack.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { startPlugIns } from './plug-ins.ts';

/**
 * Vitest lifts vi.mock above the imports, so its factory can use these values only because
 * vi.hoisted makes them even earlier.
 */
const { shown, views } = vi.hoisted(() => {
  const documents: unknown[] = [];
  // Runs the callback at once, so a refusal inside it rejects the page's request and adds nothing
  // to the list.
  const activate = async (_owner: unknown, _session: unknown, findDocument: () => Promise<unknown>) =>
    void documents.push(await findDocument());
  return { shown: documents, views: { activate, destroyForPlugin: vi.fn<() => void>() } };
});
vi.mock('./pack-views.ts', () => ({ startPackViews: () => views }));

const ID = 'org.example.pack';
/**
 * The locale of these tests returns the id it is given, so the ids are also the labels of the
 * buttons.
 */
const [CONFIRM, CANCEL] = ['native.viewerPack.uninstall.confirm', 'native.viewerPack.uninstall.cancel'];
let folder: string;
let fake: FakeRuntime;
let page: FakePage;
let otherPage: FakePage;
const maker = createTestSigner();

beforeEach(async () => {
  // Emptied in place, because the stub goes on pushing to this same array in each test.
  shown.length = 0;
  vi.stubEnv('MARROVEK_VIEWER_PACK_ALLOW_TEST_KEYS', '1');
  vi.stubEnv('MARROVEK_VIEWER_PACK_TEST_KEY_ID', maker.signer.keyId);
  vi.stubEnv('MARROVEK_VIEWER_PACK_TEST_PUBLIC_KEY', maker.signer.publicKeyPem);
  folder = makeTestFolder();
  onTestFinished(() => removeTree(path.join(folder, 'viewer-packs')));
  fake = createFakeRuntime({ folder });
  const { runtime } = fake;
  startPlugIns({
    runtime,
    ipc: runtime.requests,
    userDataPath: folder,
    version: '1.2.3',
    locale: { t: (id) => id },
    windows: {} as never,
    projects: { authorizeWorkspaceRoot: async () => folder, sessions: {} as never },
  });
  // The first page makes the requests; the second shows that a change also reaches a window that
  // did not ask.
  [page, otherPage] = [await fake.openPage(), await fake.openPage()];
});

/** The files of a pack, as somebody has downloaded them. */
function download(
  name: string,
  ...[version, changes]: Parameters<typeof maker.makePack>
): readonly [string, string] {
  const { archive, signature } = maker.makePack(version, changes);
  // The mixed case of both endings makes each install depend on a match that ignores case.
  const files = [path.join(folder, `${name}.marroPlugin`), path.join(folder, `${name}.SIG`)] as const;
  writeFileSync(files[0], archive);
  writeFileSync(files[1], signature);
  return files;
}
async function install(...paths: readonly string[]) {
  fake.user.pickNext(paths);
  return page.request('viewer-pack:install-local');
}
/** The packs that each window knows of. */
const told = () =>
  [page, otherPage].map(({ received }) => {
    // Gives undefined while a page has received nothing, but an empty list after a snapshot
    // without packs, so the two can be told apart.
    const snapshot = received.at(-1)?.payload as { contributions: { version: string }[] } | undefined;
    return snapshot?.contributions.map(({ version }) => version);
  });

test('every window learns of a pack that somebody installs, updates or removes', async () => {
  const [archive, signature] = download('pack');
  expect(await install()).toEqual({ canceled: true });
  // One file lacks a signature, two archives do too, and the three files hold both kinds but are
  // one too many.
  for (const picked of [[archive], [archive, archive], [archive, signature, signature]]) {
    await expect(install(...picked)).rejects.toThrow('Select exactly one .marroplugin file');
  }
  expect(told()).toEqual([undefined, undefined]);
  // The signature comes first here: the files are told apart by their endings, not by their order.
  expect(await install(signature, archive)).toEqual({
    canceled: false,
    pluginId: ID,
    version: '1.0.0',
    previous: null,
  });
  expect(told()).toEqual([['1.0.0'], ['1.0.0']]);
  await install(...download('newer', '2.0.0'));
  expect(told()).toEqual([['2.0.0'], ['2.0.0']]);

  // The installs above have ended views as well, so those calls are forgotten before the test
  // expects none after a cancelled question.
  views.destroyForPlugin.mockClear();
  fake.user.answerNext(CANCEL);
  expect(await page.request('viewer-pack:uninstall', { pluginId: ID })).toEqual({
    ok: false,
    canceled: true,
  });
  expect(views.destroyForPlugin).not.toHaveBeenCalled();
  fake.user.answerNext(CONFIRM);
  expect(await page.request('viewer-pack:uninstall', { pluginId: ID })).toMatchObject({ ok: true });
  expect(views.destroyForPlugin).toHaveBeenCalledWith(ID);
  expect(told()).toEqual([[], []]);
});

test('a pack shows only what no built-in viewer does, and what it knows best', async () => {
  await install(...download('models'));
  // This pack names .md, .x and a MIME type but not .glb. It may therefore show some.x, is refused
  // for boat.glb, and loses notes.md to the built-in viewer.
  const formats = [{ id: 'all', label: 'All', extensions: ['.md', '.x'], mimeTypes: ['model/gltf-binary'] }];
  const format = { category: 'binary', defaultViewer: 'plugin:org.example.other', editable: false };
  await install(
    ...download('other', '1.0.0', {
      id: 'org.example.other',
      formats: [{ ...formats[0], ...format }],
      activationEvents: ['onFileExtension:.md', 'onFileExtension:.x'],
    }),
  );
  for (const name of ['boat.glb', 'notes.md', 'some.x']) writeFileSync(path.join(folder, name), '');
  const show = async (relativePath: string, pluginId: string) =>
    page.request('viewer-pack:activate', { sessionId: 'a', pluginId, rootPath: folder, relativePath });
  await show('./boat.glb', ID);
  // The request said "./boat.glb"; the views get the path in its normal form.
  expect(shown).toMatchObject([
    { rootPath: folder, relativePath: 'boat.glb', contribution: { pluginId: ID } },
  ]);
  await show('some.x', 'org.example.other');
  await expect(show('boat.glb', 'org.example.other')).rejects.toThrow('not an enabled match');
  await expect(show('notes.md', 'org.example.other')).rejects.toThrow('The built-in markdown');
  await expect(show('../boat.glb', ID)).rejects.toThrow('outside');
  // Two activations went through and three were refused, so a third entry would mean that a
  // refusal came too late.
  expect(shown).toHaveLength(2);
});
