/*
 * Runs the theme service against real files in a test folder, with a fake runtime in place of the
 * system that opens folders and files. The tests cover which themes are listed or refused, the
 * size limits, the reuse of compiled results, the creation of themes and a themes folder that is a
 * link. The bundled themes are found relative to the working directory, so the tests must run from
 * the directory that holds `themes`.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { ThemeListing } from '#shared/appearance/theme-records.ts';
import { createThemeService } from './theme-service.ts';

/**
 * The keys are paths below `data/themes`. Without files not even `data` is created, and the last
 * test depends on that.
 */
function setUp(files: Readonly<Record<string, string | Uint8Array>> = {}) {
  const folder = makeTestFolder();
  const themesPath = path.join(folder, 'data/themes');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(themesPath, name)), { recursive: true });
    writeFileSync(path.join(themesPath, name), content);
  }
  const fake = createFakeRuntime();
  const service = createThemeService({
    userDataPath: path.join(folder, 'data'),
    bundledThemesPath: path.resolve('themes'),
    system: fake.runtime.system,
  });
  return { folder, themesPath, fake, service };
}

/**
 * A single-file theme for light mode and the application target. Only the id and the CSS in the
 * target block vary.
 */
const theme = (id: string, css = '') => `@marrovek-theme { id: ${id}; name: A; version: 1; modes: light }
  @marrovek application { ${css} }`;

const manifest = {
  schemaVersion: 1,
  id: 'local.ada.g',
  name: 'G',
  version: '1',
  modes: ['light'],
  targets: ['csv'],
  entrypoints: { csv: 'table.css' },
};

test('lists what can be used, and says why the rest cannot', async () => {
  // Loose CSS files need no metadata: name and id come from the file name. `2024` gets a prefix
  // because each word of an id starts with a letter. `My Theme.css` and `my-theme.css` lead to the
  // same id, so only one of them can be listed.
  const { service, folder, themesPath } = setUp({
    'My Theme.css': ':root { --mv-md-h1-size: 40px }',
    'my-theme.css': '',
    'Mon Thème.css': '',
    '2024.css': '',
    'a/theme.css': theme('local.ada.a', ':root { --mv-canvas: url(../../secret.png) }'),
    'b/theme.css': theme('local.ada.b', ':root { --mv-canvas: #123456; --mv-header: url(sub/dot.PNG) }'),
    'b/sub/dot.PNG': new Uint8Array([1, 2, 3]),
    'c/theme.css': ':root {}',
    'd/notes.txt': '',
    'e/theme.css': theme('local.marrovek.custom-css'),
    'f/theme.css': theme('local.ada.f', ':root { --mv-canvas: url(logo.bmp) }'),
    'f/logo.bmp': '',
    'g/theme.json': `\uFEFF${JSON.stringify(manifest)}`, // as some editors write it
    'g/table.css': ':root { --mv-csv-surface-color: red }',
    'huge.css': 'a'.repeat(2 * 1024 * 1024 + 1),
    'marrovek-custom-css/theme.css': '',
    'notes.txt': '',
  });
  writeFileSync(path.join(folder, 'secret.png'), 'secret');
  // The link leads to a theme inside the same folder, yet it must appear neither in the list nor
  // among the diagnostics.
  symlinkSync(path.join(themesPath, 'b'), path.join(themesPath, 'linked'));

  const { themes, diagnostics } = await service.listThemes();
  // The expected order follows the names. The last entry is matched loosely, as either of the two
  // colliding files may be the one that is listed.
  expect(themes.map(({ id, name }) => [id, name])).toEqual([
    ['local.css.theme-2024', '2024'],
    ['local.ada.b', 'A'],
    ['local.ada.g', 'G'],
    ['local.css.mon-the-me', 'Mon Thème'],
    [expect.stringContaining('local.css.my-theme'), expect.stringMatching(/my theme/i)],
  ]);
  // The bytes 1, 2, 3 are `AQID` in base64, so the picture was embedded although its extension is
  // in capitals. The first paint has only a light entry because the theme declares only that mode.
  expect(themes[1]).toMatchObject({
    source: 'local-package',
    firstPaint: { light: { background: '#123456', colorScheme: 'light' } },
    compiledCss: { application: expect.stringContaining('url("data:image/png;base64,AQID")') },
  });
  // A partial match, since the diagnostic for the colliding file has a source that is not fixed
  // here.
  expect(Object.fromEntries(diagnostics.map(({ source, message }) => [source, message]))).toMatchObject({
    a: 'Theme resource path escapes its package.',
    c: 'A directory theme.css must contain @marrovek-theme metadata.',
    d: expect.stringContaining("'<themes>/d/theme.json'"),
    e: 'Theme id is reserved for legacy compatibility: local.marrovek.custom-css.',
    f: 'Unsupported theme asset type: .bmp.',
    'huge.css': 'Theme CSS exceeds the supported size limit.',
  });
  // Six are named above. `notes.txt`, `linked` and `marrovek-custom-css` must add none.
  expect(diagnostics).toHaveLength(7); // and one of the two files that mean the same theme
});

test('a theme may take only so much', async () => {
  const mebibytes = (count: number) => new Uint8Array(count * 1024 * 1024);
  // Each theme but `picture` breaks one limit. The 65 imports name one empty file, so their number
  // alone is too much. Two assets of 8 and 1 MiB exceed the total, while one of 7 MiB passes until
  // its second use embeds 14 MiB. The repeated rule has 26 characters, and 3000 of them make
  // 78,000, above the 65,536 allowed. `picture` is longer still, but embedded data does not count
  // towards that length, so it has no diagnostic.
  const { service } = setUp({
    'imports/theme.css': theme('local.ada.imports', '@import "a.css";'.repeat(65)),
    'imports/a.css': '',
    'assets/theme.css': theme('local.ada.assets', ':root { --mv-canvas: url(a.png); --mv-text: url(b.png) }'),
    'assets/a.png': mebibytes(8),
    'assets/b.png': mebibytes(1),
    'uses/theme.css': theme('local.ada.uses', ':root { --mv-canvas: url(a.png); --mv-text: url(a.png) }'),
    'uses/a.png': mebibytes(7),
    'rules/theme.css': theme('local.ada.rules', ':root { --mv-canvas: red }'.repeat(3000)),
    'picture/theme.css': theme(
      'local.ada.picture',
      `:root { --mv-canvas: url(data:image/png;base64,${'A'.repeat(400_000)}) }`,
    ),
  });
  const { diagnostics } = await service.listThemes();
  expect(diagnostics.map(({ source, message }) => `${source}: ${message}`)).toEqual([
    'assets: Theme exceeds the aggregate asset size limit.',
    'imports: Theme exceeds the aggregate import count limit.',
    'rules: Theme exceeds the aggregate CSS size limit.',
    'uses: Theme exceeds the embedded asset expansion limit.',
  ]);
});

test('compiles what has changed, and nothing else', async () => {
  const { service, themesPath } = setUp({
    'a.css': theme('local.ada.a', '@import "base/colors.css";'),
    'base/colors.css': ':root { --mv-canvas: url(dot.png) }',
    'base/dot.png': new Uint8Array([1]),
    'b/theme.css': theme('local.ada.b'),
  });
  const canvas = ({ themes }: ThemeListing) => /url\(.*\)/.exec(themes[0]!.compiledCss.application!)?.[0];
  const first = await service.listThemes();
  // Compared by identity: with no file changed, the very same listing comes back.
  expect(await service.listThemes()).toBe(first);

  // Two bytes instead of one, so the size differs even if the file system's timestamps are too
  // coarse to show the change.
  writeFileSync(path.join(themesPath, 'base/dot.png'), new Uint8Array([1, 2]));
  const running = service.listThemes();
  await Promise.resolve(); // it has begun
  // Calls made while a run is under way share one later result. They may not simply take the
  // running one, which could have read files before the change.
  const [second, third] = await Promise.all([service.listThemes(), service.listThemes()]);
  expect(second).toBe(third);
  expect([canvas(first), canvas(second)]).toEqual([
    'url("data:image/png;base64,AQ==")',
    'url("data:image/png;base64,AQI=")',
  ]);
  expect(second.revision).not.toBe(first.revision);
  // The theme whose files did not change is the same object as before, so it was not compiled
  // again.
  expect(second.themes[1]).toBe(first.themes[1]);
  // The earlier run must end before files are removed, or it could meet the missing picture.
  await running;

  rmSync(path.join(themesPath, 'base/dot.png'));
  const broken = await service.listThemes();
  expect(broken.themes.map(({ id }) => id)).toEqual(['local.ada.b']);
  // A failure is remembered like a success. The missing picture is among the files watched, so its
  // return below counts as a change and the theme is compiled again.
  expect(await service.listThemes()).toBe(broken);
  writeFileSync(path.join(themesPath, 'base/dot.png'), new Uint8Array([1]));
  expect(canvas(await service.listThemes())).toBe(canvas(first));
});

test('makes themes that work, beside a guide that is given once', async () => {
  // A plain file already has the first name, so numbering starts at 2. The two calls run at once
  // and must still get different names.
  const { service, themesPath, fake } = setUp({ 'custom-theme': '' });
  const created = await Promise.all([service.createTheme(), service.createTheme()]);
  expect(created.map(({ themeId }) => themeId)).toEqual([
    'local.user.custom-theme-2',
    'local.user.custom-theme-3',
  ]);
  expect(fake.opened[0]?.target).toBe(path.join(themesPath, 'custom-theme-2/theme.css'));
  const { themes, diagnostics } = await service.listThemes();
  // The new themes must compile without complaint, and neither the guide nor the plain file may
  // cause a diagnostic.
  expect([diagnostics, themes.map(({ name }) => name)]).toEqual([[], ['Custom Theme 2', 'Custom Theme 3']]);

  const guide = path.join(themesPath, 'README.md');
  expect(readFileSync(guide, 'utf8')).toBe(readFileSync('themes/README.md', 'utf8'));
  // A user who deletes the guide does not get it back when the folder is opened again.
  rmSync(guide);
  await service.openDirectory();
  expect(readdirSync(themesPath)).not.toContain('README.md');
  fake.refuseNextOpening('No file manager.');
  await expect(service.openDirectory()).rejects.toThrow(
    'Unable to open the themes directory: No file manager.',
  );
});

test('does nothing in a folder that lies elsewhere', async () => {
  const { service, folder, themesPath } = setUp();
  mkdirSync(path.join(folder, 'elsewhere'));
  // Creates `data` itself, so that only the last step of the path is a link. By name the themes
  // folder lies in the user data; its target does not.
  mkdirSync(path.dirname(themesPath));
  symlinkSync(path.join(folder, 'elsewhere'), themesPath);
  await expect(service.createTheme()).rejects.toThrow('must remain inside the user-data directory');
  // The refusal must come before anything is written, so the target of the link stays empty.
  expect(readdirSync(path.join(folder, 'elsewhere'))).toEqual([]);
});
