import { readFile, writeFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createDesktopLocaleService } from './desktop-locale-service.ts';

let folder: string;
let preferenceFilePath: string;

beforeEach(async () => {
  folder = makeTestFolder();
  preferenceFilePath = path.join(folder, 'data', 'desktop-locale-preference.json');
  await mkdir(path.dirname(preferenceFilePath));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  vi.restoreAllMocks();
});

function createService({ languages = ['en-US'], localesRoot = 'locales' } = {}) {
  const fake = createFakeRuntime({ languages });
  const service = createDesktopLocaleService({
    runtime: fake.runtime,
    localesRoot,
    preferenceFilePath,
  });
  return { fake, service };
}

const readPreference = async () => JSON.parse(await readFile(preferenceFilePath, 'utf8')) as unknown;

test.each([
  ['a chosen language', '{"version":1,"language":"ja"}', 'ja'],
  ['a language that we do not have', '{"version":1,"language":"xx"}', 'system'],
  ['another version', '{"version":2,"language":"ja"}', 'system'],
  ['a damaged file', '{"version":1,"langu', 'system'],
  ['no record', 'null', 'system'],
])('starts with %s', async (_case, text, preference) => {
  await writeFile(preferenceFilePath, text);
  const { service } = createService({ languages: ['de-AT'] });
  await expect(service.initialize()).resolves.toMatchObject({ preference });
  expect(service.t('native.menu.file')).toBe(preference === 'ja' ? 'ファイル' : 'Datei');
});

test('starts although neither the preference nor the texts can be read, and then speaks English', async () => {
  await mkdir(preferenceFilePath);
  const { service } = createService({ languages: ['ko-KR'], localesRoot: path.join(folder, 'nowhere') });
  await expect(service.initialize()).resolves.toMatchObject({ preference: 'system', locale: 'ko' });
  expect(service.t('native.menu.file')).toBe('File');

  await expect(service.setLanguagePreference('en')).rejects.toThrow('EISDIR'); // it cannot be saved either
  expect(service.getSnapshot().locale).toBe('ko');
});

test('a change is saved and told before it is answered; one that changes nothing is not', async () => {
  const { service } = createService();
  await service.initialize();
  const told: unknown[] = [];
  service.onDidChange((state) => told.push(state, service.t('native.menu.file')));

  const state = await service.setLanguagePreference('fr');
  expect(state).toEqual({
    preference: 'fr',
    locale: 'fr',
    direction: 'ltr',
    systemLanguages: ['en-US'],
  });
  expect(told).toEqual([state, 'Fichier']);
  expect(await readPreference()).toEqual({ version: 1, language: 'fr' });

  await service.setLanguagePreference('fr');
  expect(told).toHaveLength(2);
});

test('changes run in the order in which they were asked for, also behind one that fails', async () => {
  const { fake, service } = createService({ languages: ['es'] });
  const first = service.setLanguagePreference('de');
  const refused = service.setLanguagePreference('xx');
  const followed = service.refreshSystemLanguages();
  const last = service.setLanguagePreference('system');
  fake.setLanguages(['pt-PT']);
  await expect(refused).rejects.toThrow('Unsupported application language preference.');
  expect([(await first).locale, (await followed).locale, (await last).locale]).toEqual(['de', 'de', 'pt-BR']);
  expect(await readPreference()).toEqual({ version: 1, language: 'system' });
});

test('follows the system while no language is chosen, without writing anything', async () => {
  const { fake, service } = createService();
  await service.initialize();
  fake.setLanguages(['zh-CN']);
  await service.refreshSystemLanguages();
  expect(service.t('native.menu.file')).toBe('文件');
  await expect(readPreference()).rejects.toThrow('ENOENT');
});

test('a language whose texts are missing cannot be chosen, and the old one stays in every place', async () => {
  const localesRoot = path.join(folder, 'locales');
  await mkdir(path.join(localesRoot, 'native'), { recursive: true });
  await writeFile(path.join(localesRoot, 'native/fr.json'), await readFile('locales/native/fr.json'));
  const { service } = createService({ localesRoot });
  await service.setLanguagePreference('fr');
  await expect(service.setLanguagePreference('ko')).rejects.toThrow('ENOENT');
  await writeFile(path.join(localesRoot, 'native/ja.json'), '[]');
  await expect(service.setLanguagePreference('ja')).rejects.toThrow('Native locale catalog ja is invalid.');
  expect(service.getSnapshot().locale).toBe('fr');
  expect(service.t('native.menu.file')).toBe('Fichier');
  expect(await readPreference()).toEqual({ version: 1, language: 'fr' });
});
