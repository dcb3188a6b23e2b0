/*
 * Tests template plans in memory, the built-in project template from the real assets, and slide
 * decks written into a fresh test folder. The assets are found relative to the working directory,
 * so the tests must run from the application's folder.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { APP_LOCALES } from '#shared/localization-contract.ts';
import { makeTestFolder } from '../test-folder.ts';
import { resolveProjectTemplate } from './project-template-catalog.ts';
import { instantiateWorkspaceTemplate } from './slides-template.ts';
import { validateTemplatePlan } from './template-plan.ts';

const CONTENT = 'assets/project-templates';

let root: string;
beforeEach(() => void (root = makeTestFolder()));

const planOf = (...paths: readonly string[]) => ({
  files: paths.map((filePath) => ({ path: filePath, content: '' })),
  initialOpenPath: null,
});

test('a plan lists its folders before what they hold, and its digest ignores the order of files', () => {
  const files = [
    { path: 'a/b/c.md', content: 'c' },
    { path: 'README.md', content: 'hi' },
  ];
  const plan = validateTemplatePlan({ files, initialOpenPath: 'README.md' });
  // Folders are later created one by one without `recursive`, so `a` has to come before `a/b`.
  // README.md lies at the top and adds none.
  expect(plan.directories).toEqual(['a', 'a/b']);
  const turned = validateTemplatePlan({ files: files.toReversed(), initialOpenPath: 'README.md' });
  expect(turned.digest).toBe(plan.digest);
  // printf '{"initialOpenPath":"README.md"}["README.md",2]hi' | sha256sum
  const single = validateTemplatePlan({ files: files.slice(1), initialOpenPath: 'README.md' });
  // This pins the format of the digest: the initial path, then path and byte length of the file,
  // then its content, with nothing between them. Another format would no longer match the digests
  // in the template manifests.
  expect(single.digest).toBe('de73d4a5bed5e80f779a4f84c3673a59e3cbe9f238d0698f432a063c4c5cb4f9');
});

// Two paths conflict when they differ only in case or in how an accent is encoded, since some file
// systems take them for one. The long cases lie just beyond a limit or well past it: 241 bytes
// where a name may have 240, 17 nested parts, 257 files.
test.each([
  [['Docs/Readme.md', 'docs/README.md'], 'Conflicting template path: docs/README.md'],
  [['\u00e9.md', 'e\u0301.md'], 'Conflicting template path'],
  [['notes', 'notes/a.md'], 'Conflicting template directory: notes'],
  [['A/x.md', 'a/y.md'], 'Conflicting template directory: a'],
  [['../a.md'], 'Invalid template path: ../a.md'],
  [['/a.md'], 'Invalid template path: /a.md'],
  [['a\\b.md'], 'Invalid template path.'],
  [['con.txt'], 'Invalid template path: con.txt'],
  [['a/b. '], 'Invalid template path'],
  [['a'.repeat(241)], 'Invalid template path'],
  [['a/'.repeat(16) + 'b'], 'Invalid template path'],
  [Array.from({ length: 257 }, (_, index) => `${index}`), 'Invalid template file count.'],
])('refuses the files %j', (paths, message) => {
  expect(() => validateTemplatePlan(planOf(...paths))).toThrow(message);
});

test('accepts names that only look reserved', () => {
  // A reserved word counts only when the name ends after it or a dot follows, so `con.txt` is
  // refused but `con-notes` is not.
  expect(() => validateTemplatePlan(planOf('console.md', 'con-notes/a.md', '.gitignore'))).not.toThrow();
});

test('the first document of a project speaks every language of the interface', async () => {
  const ref = { sourceId: 'builtin', id: 'marrovek.project.getting-started', version: 1 } as const;
  const source = { kind: 'template', ref } as const;
  const resolved = await Promise.all(
    APP_LOCALES.map((locale) => resolveProjectTemplate(CONTENT, source, locale)),
  );
  expect(resolved.map(({ origin }) => origin?.resolvedLocale)).toEqual(APP_LOCALES);
  // A text copied from another language without translation would give the same digest twice and
  // make the set smaller.
  expect(new Set(resolved.map(({ plan }) => plan.digest)).size).toBe(APP_LOCALES.length);

  expect((await resolveProjectTemplate(CONTENT, source, 'it')).origin?.resolvedLocale).toBe('en');
  const later = { kind: 'template', ref: { ...ref, version: 2 } } as const;
  await expect(resolveProjectTemplate(CONTENT, later, 'en')).rejects.toThrow('template version');
  // The id looks like a path, but it is not in the list of manifests, so it is refused before a
  // file is read.
  const foreign = { kind: 'template', ref: { ...ref, id: '../../package' } } as const;
  await expect(resolveProjectTemplate(CONTENT, foreign, 'en')).rejects.toThrow(
    'Unsupported project template.',
  );
});

const createDeck = (name: unknown, parentPath?: string) =>
  instantiateWorkspaceTemplate('.', root, {
    templateId: 'slides.default',
    name,
    ...(parentPath && { parentPath }),
  });

test('a deck gets the first free name and carries its title everywhere', async () => {
  await mkdir(path.join(root, 'talks'));
  // All three names come down to "Ada & Bob": spaces are trimmed first, then the ending is removed
  // in any case. Which deck gets which number depends on whose rename comes first, so the test
  // looks one up by its folder.
  const decks = await Promise.all(
    ['  Ada & Bob.MARROVEKAPP ', 'Ada & Bob', 'Ada & Bob'].map((name) => createDeck(name, 'talks')),
  );
  expect(await readdir(path.join(root, 'talks'))).toEqual(['Ada & Bob', 'Ada & Bob 2', 'Ada & Bob 3']);
  const deck = decks.find(({ rootPath }) => rootPath === 'talks/Ada & Bob 2');
  // Only the folder carries the number; the manifest in it keeps the plain title. `assets` is
  // listed before the font that it holds.
  expect(deck).toEqual({
    rootPath: 'talks/Ada & Bob 2',
    openPath: 'talks/Ada & Bob 2/Ada & Bob.marrovekapp',
    createdPaths: [
      '',
      '/Ada & Bob.marrovekapp',
      '/index.html',
      '/marrovek-slides.css',
      '/marrovek-slides.js',
      '/assets',
      '/assets/geist-sans.woff2',
    ].map((entry) => `talks/Ada & Bob 2${entry}`),
    template: { id: 'slides.default', version: 1 },
  });
  const read = (entry: string) => readFile(path.join(root, deck!.rootPath, entry), 'utf8');
  expect(JSON.parse(await read('Ada & Bob.marrovekapp'))).toMatchObject({ name: 'Ada & Bob' });
  // The page has `&` by its character code, 38, while the JSON above keeps the title as it is.
  expect(await read('index.html')).toContain('<title>Ada &#38; Bob</title>');
});

// " .marrovekapp" is trimmed and then loses its ending, which leaves nothing. The last two names
// pass the checks of the title and fail as paths.
test.each([
  ['', 'Slides name is required.'],
  [' .marrovekapp', 'Slides name is required.'],
  ['a/b', 'Slides name is invalid.'],
  ['a'.repeat(121), 'Slides name is too long.'],
  ['what?', 'Invalid template path: what?'],
  ['nul', 'Invalid template path: nul'],
])('refuses a deck called "%s"', async (name, message) => {
  await writeFile(path.join(root, 'file'), '');
  await expect(createDeck(name)).rejects.toThrow(message);
  await expect(createDeck('Deck', 'file')).rejects.toThrow('Create target is not a folder.');
  // Both refusals come before a staging folder is made, so the folder holds nothing but the file
  // written above.
  expect(await readdir(root)).toEqual(['file']);
});
