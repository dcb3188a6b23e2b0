/*
 * Checks what the runtime facts take from the package file, the user's folder settings and the
 * environment. One temporary folder serves as both application folder and settings folder, and the
 * variables are stubbed anew for each test. `facts` is a function so that a test can first write
 * its files and set its variables.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createRuntimeFacts } from './facts.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'facts-'));
  writeFileSync(path.join(folder, 'package.json'), '{"version":"1.2.3","marrovekPackaged":true}');
  vi.stubEnv('HOME', '/home/ada');
  vi.stubEnv('XDG_CONFIG_HOME', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
const facts = () => createRuntimeFacts({ applicationFolder: folder, testRun: null });

describe.runIf(process.platform === 'linux')('on Linux', () => {
  // `$HOME` counts only as a whole name, so "$HOMEWORK" is not expanded. That case, a relative
  // path and an empty file all fall back to Documents in the home folder.
  test.each([
    ['XDG_DOCUMENTS_DIR="$HOME/Dokumente"', '/home/ada/Dokumente'],
    [
      '# a comment\nXDG_MUSIC_DIR="$HOME/Musik"\nXDG_DOCUMENTS_DIR="/data/My \\"papers\\""\n',
      '/data/My "papers"',
    ],
    ['XDG_DOCUMENTS_DIR="$HOMEWORK"', '/home/ada/Documents'],
    ['XDG_DOCUMENTS_DIR="papers"', '/home/ada/Documents'],
    ['', '/home/ada/Documents'],
  ])('reads %j', (userFolders, documents) => {
    writeFileSync(path.join(folder, 'user-dirs.dirs'), userFolders);
    expect(facts()).toMatchObject({ packaged: true, version: '1.2.3', folders: { documents } });
  });

  test('ignores a relative place for settings', () => {
    vi.stubEnv('XDG_CONFIG_HOME', 'settings');
    expect(facts().folders.applicationData).toBe('/home/ada/.config');
  });

  const usual = Intl.DateTimeFormat().resolvedOptions().locale;
  test.each([
    [{ LANG: 'de_AT.UTF-8' }, ['de-AT']],
    [{ LANG: 'de_DE.UTF-8', LANGUAGE: 'pt_BR:pt::de' }, ['pt-BR', 'pt', 'de', 'de-DE']],
    [{ LANG: 'de_DE.UTF-8', LC_MESSAGES: 'fr_FR@euro' }, ['fr-FR']],
    [{ LANG: 'de_DE.UTF-8', LC_MESSAGES: 'fr_FR', LC_ALL: 'sr_RS.UTF-8@latin' }, ['sr-Latn-RS']],
    [{ LANG: 'C.UTF-8', LANGUAGE: 'de' }, [usual]], // "C" asks for no translation at all
    [{ LANG: 'de_DE', LC_ALL: 'POSIX' }, [usual]],
    [{ LANG: '../x' }, [usual]],
    [{}, [usual]],
  ])('%j means %j', (environment, languages) => {
    // Clears all four first, or the languages of the machine that runs the tests would mix with
    // the case.
    for (const name of ['LANGUAGE', 'LC_ALL', 'LC_MESSAGES', 'LANG']) vi.stubEnv(name, undefined);
    for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
    expect(facts().languages()).toEqual(languages);
  });
});
