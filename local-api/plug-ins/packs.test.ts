import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { HOSTILE_PACKS } from './test-hostile-packs.ts';
import { createViewerPackInstaller } from './pack-installer.ts';
import { createViewerPackRegistryService } from './pack-registry.ts';
import { createViewerPackStore, type PackState } from './pack-store.ts';
import { removeTree } from './sealed-tree.ts';
import { createTestSigner, type TestPack } from './test-pack.ts';

const ID = 'org.example.pack';
const PAGE = 'index.html';

/** Called before each step that changes the disk. */
const disk = vi.hoisted(() => ({ beforeChange: () => {} }));
vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof import('node:fs/promises')>();
  const watched = Object.fromEntries(
    (['chmod', 'mkdir', 'open', 'rename', 'rm'] as const).map((name) => {
      const change = real[name] as (...given: unknown[]) => unknown;
      return [name, (...given: unknown[]) => (disk.beforeChange(), change(...given))];
    }),
  );
  return { ...real, ...watched };
});

/** Installed packs are sealed, and would stay. */
function makePackFolder(): string {
  const folder = makeTestFolder();
  onTestFinished(() => removeTree(folder));
  return folder;
}

function openPacks(folder: string, makers: readonly Maker[], hostVersion = '1.2.3') {
  const host = {
    store: createViewerPackStore(folder),
    hostVersion,
    trustedSigners: makers.map(({ signer }) => signer),
  };
  const { disable, uninstall, installFromFiles } = createViewerPackInstaller(host);
  const { getContributionSnapshot, readPackageFile } = createViewerPackRegistryService(host);
  async function install({ archive, signature }: TestPack) {
    const files = ['pack.marroplugin', 'pack.sig'].map((name) => path.join(makeTestFolder(), name));
    writeFileSync(files[0]!, archive);
    writeFileSync(files[1]!, signature);
    return installFromFiles(files[0]!, files[1]!);
  }
  /** Each pack with its version or the reason why it can't be used. */
  async function list() {
    const { contributions, unusable } = await getContributionSnapshot();
    return Object.fromEntries([
      ...contributions.map(({ pluginId, version }) => [pluginId, version]),
      ...unusable.map(({ pluginId, reason }) => [pluginId, reason]),
    ]) as Record<string, string>;
  }
  async function read(name: string) {
    const { contentHash } = (await host.store.readState()).enabled[ID]!;
    return String(await readPackageFile(ID, contentHash, name));
  }
  return { install, disable, uninstall, list, read, getContributionSnapshot };
}

type Maker = ReturnType<typeof createTestSigner>;
type Packs = ReturnType<typeof openPacks>;

const stateFileOf = (folder: string) => path.join(folder, 'viewer-packs/registry-state.json');
const readStored = (folder: string) => JSON.parse(readFileSync(stateFileOf(folder), 'utf8')) as PackState;
const contentFolder = (folder: string) => {
  const { version, contentHash } = readStored(folder).enabled[ID]!;
  return path.join(folder, 'viewer-packs/packages', ID, version, contentHash);
};
const namesIn = (folder: string, place: string) => readdirSync(path.join(folder, 'viewer-packs', place));

test.each(HOSTILE_PACKS)(
  'an archive with this leaves nothing behind: %s',
  async (_what, makeArchive, reason) => {
    const folder = makePackFolder();
    const maker = createTestSigner();
    const packs = openPacks(folder, [maker]);
    await expect(packs.install(maker.signArchive(makeArchive()))).rejects.toMatchObject({
      code: 'VIEWER_PACK_INVALID',
      message: expect.stringMatching(reason),
    });
    expect([...namesIn(folder, 'quarantine'), ...namesIn(folder, 'packages')]).toEqual([]);
    expect(await packs.list()).toEqual({});
  },
);

test('only what a trusted publisher has signed for this application is installed', async () => {
  const own = createTestSigner();
  const other = createTestSigner('other');
  const packs = openPacks(makePackFolder(), [own, other]);
  const refuses = (pack: TestPack, reason: string) =>
    expect(packs.install(pack)).rejects.toMatchObject({ code: `VIEWER_PACK_${reason}` });
  const sound = own.makePack();
  const changed = Buffer.from(sound.archive);
  changed[40]! ^= 1;

  await refuses({ ...sound, archive: changed }, 'CHANGED');
  await refuses(createTestSigner().makePack(), 'UNTRUSTED'); // under a name that is trusted
  await refuses(createTestSigner('stranger').makePack(), 'UNTRUSTED');
  await refuses(other.signArchive(sound.archive), 'INVALID');
  await refuses({ ...sound, signature: sound.signature.replace('{', '{"more": 1,') }, 'INVALID');
  await refuses({ ...sound, signature: sound.signature + ' '.repeat(16 * 1024) }, 'INVALID');
  await refuses(own.makePack('1.0.0', { engines: { marrovek: '^2.0.0', viewerApi: '1' } }), 'INCOMPATIBLE');
  expect(await packs.list()).toEqual({});

  await packs.install(sound);
  await refuses(other.makePack('9.0.0'), 'OTHER_PUBLISHER');
  expect(await packs.list()).toEqual({ [ID]: '1.0.0' });
});

test('changes at the same time lose nothing, and older files go', async () => {
  const folder = makePackFolder();
  const maker = createTestSigner();
  const packs = openPacks(folder, [maker]);
  await Promise.all([
    packs.install(maker.makePack()),
    packs.install(maker.makePack('1.0.0', { id: 'org.example.second' })),
    packs.install(maker.makePack('2.0.0')),
    packs.install(maker.makePack('3.0.0')),
  ]);
  expect(await packs.list()).toEqual({ [ID]: '3.0.0', 'org.example.second': '1.0.0' });
  const back = await packs.install(maker.makePack('2.0.0')); // from a version that is broken, say
  expect(back).toEqual({ pluginId: ID, version: '2.0.0', previous: '3.0.0' });
  expect(namesIn(folder, `packages/${ID}`)).toEqual(['2.0.0', '3.0.0']);

  expect(await packs.disable(ID)).toEqual({ ok: true });
  expect(await packs.disable(ID)).toEqual({ ok: false, reason: 'not-enabled' });
  expect(await packs.list()).toEqual({ 'org.example.second': '1.0.0' });
  await packs.install(maker.makePack('2.0.0'));
  expect(await packs.list()).toMatchObject({ [ID]: '2.0.0' });

  expect(await packs.uninstall(ID)).toEqual({ ok: true, existed: true });
  expect(await packs.uninstall(ID)).toEqual({ ok: true, existed: false });
  expect(namesIn(folder, 'packages')).toEqual(['org.example.second']);
  await expect(packs.uninstall('../packages')).rejects.toThrow('id is invalid');
});

test('a pack that can’t be used any more says why, and stays until it is removed', async () => {
  const folder = makePackFolder();
  const maker = createTestSigner();
  await openPacks(folder, [maker]).install(maker.makePack());
  expect(await openPacks(folder, []).list()).toEqual({ [ID]: 'revoked' });
  expect(await openPacks(folder, [maker], '2.0.0').list()).toEqual({ [ID]: 'incompatible' });
  expect(await openPacks(folder, [maker]).list()).toEqual({ [ID]: '1.0.0' });
  await expect(openPacks(folder, []).read(PAGE)).rejects.toThrow('no longer trusted');
  await removeTree(path.join(folder, 'viewer-packs/packages'));
  expect(await openPacks(folder, [maker]).list()).toEqual({ [ID]: 'damaged' });
  const removed = openPacks(folder, []);
  await removed.uninstall(ID);
  expect(await removed.list()).toEqual({});
});

test('what changed on the disk is not given out, and comes back with the next install', async () => {
  const folder = makePackFolder();
  const maker = createTestSigner();
  const packs = openPacks(folder, [maker]);
  await packs.install(maker.makePack());
  const page = path.join(contentFolder(folder), PAGE);
  expect(statSync(page).mode & 0o777).toBe(0o400);
  await expect(packs.read('other.html')).rejects.toThrow('not in the signed install inventory');
  await expect(packs.read('../../../../registry-state.json')).rejects.toThrow('Rejected package path');

  chmodSync(path.dirname(page), 0o700);
  chmodSync(page, 0o600);
  writeFileSync(page, '<p>9.9.9');
  await expect(packs.read(PAGE)).rejects.toMatchObject({ code: 'VIEWER_PACK_DAMAGED' });
  rmSync(page);
  symlinkSync('/etc/hostname', page);
  await expect(packs.read(PAGE)).rejects.toThrow();
  await packs.install(maker.makePack());
  expect(await packs.read(PAGE)).toBe('<p>1.0.0');
});

test('a list of packs that somebody has changed leads to no other file', async () => {
  const folder = makePackFolder();
  const maker = createTestSigner();
  await openPacks(folder, [maker]).install(maker.makePack());
  const state = readStored(folder);
  const outside = { path: '../../../../registry-state.json', sha256: 'a'.repeat(64), sizeBytes: 1 };
  const { [ID]: pack } = state.enabled;
  const enabled = { [ID]: { ...pack, inventory: [...pack!.inventory, outside] } };
  writeFileSync(stateFileOf(folder), JSON.stringify({ ...state, enabled }));
  expect(await openPacks(folder, [maker]).list()).toMatchObject({ [ID]: 'damaged' });

  writeFileSync(stateFileOf(folder), '{"enabled": {');
  const packs = openPacks(folder, [maker]);
  expect(await packs.list()).toEqual({});
  await packs.install(maker.makePack());
  expect(await packs.list()).toEqual({ [ID]: '1.0.0' });
});

test('the files of a pack have one sum in every language', () => {
  const script = `
    import { describePackFile, hashInventory, sortInventory } from './pack-inventory.ts';
    const names = ['cz.js', 'ch.js', 'd.js'];
    const sorted = names.toSorted(new Intl.Collator().compare);
    console.log(sorted.at(-1), hashInventory(sortInventory(names.map((name) => describePackFile(name, Buffer.of())))));`;
  const answers = ['en_US.UTF-8', 'cs_CZ.UTF-8'].map((language) =>
    execFileSync(process.execPath, ['--input-type=module', '--eval', script], {
      cwd: import.meta.dirname,
      env: { ...process.env, LC_ALL: language },
      encoding: 'utf8',
    })
      .trim()
      .split(' '),
  );
  expect(answers).toEqual([
    ['d.js', expect.any(String)],
    ['ch.js', answers[0]![1]], // Czech sorts it behind all of "c" and "h"
  ]);
});

test.each<
  [
    string,
    readonly string[],
    (packs: Packs, maker: Maker) => Promise<unknown>,
    readonly (string | undefined)[],
  ]
>([
  ['a first install', [], (packs, maker) => packs.install(maker.makePack('1.0.0')), [undefined, '1.0.0']],
  [
    'an update',
    ['1.0.0', '2.0.0'],
    (packs, maker) => packs.install(maker.makePack('3.0.0')),
    ['2.0.0', '3.0.0'],
  ],
  ['a removal', ['1.0.0'], (packs) => packs.uninstall(ID), ['1.0.0', undefined]],
])('%s that is killed at any step is done or not', async (_, installed, change, expected) => {
  const folder = makePackFolder();
  const maker = createTestSigner();
  const packs = openPacks(folder, [maker]);
  await packs.install(maker.makePack('1.0.0', { id: 'org.example.other' }));
  for (const version of installed) await packs.install(maker.makePack(version));
  const pictures: string[] = [];
  disk.beforeChange = () => {
    const picture = makePackFolder();
    cpSync(folder, picture, { recursive: true });
    pictures.push(picture);
  };
  await change(packs, maker).finally(() => (disk.beforeChange = () => {}));

  const versions = new Set<string | undefined>();
  for (const picture of pictures) {
    const survivor = openPacks(picture, [maker]);
    const list = await survivor.list();
    versions.add(list[ID]);
    if (list[ID]) expect(await survivor.read(PAGE)).toBe(`<p>${list[ID]}`);
    expect(namesIn(picture, 'quarantine')).toEqual([]);
    expect(namesIn(picture, 'packages')).toEqual(Object.keys(list));
  }
  expect([...versions]).toEqual(expected);
});
