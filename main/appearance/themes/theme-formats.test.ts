/*
 * Feeds the manifest parser and the single-file parser valid themes and broken ones. Manifest
 * cases spread one change over a shared valid object, so the expected message can be traced to
 * that change. Single-file cases do the same with a shared metadata block. Messages are matched as
 * substrings, which is why some rows give only part of one.
 */
import { expect, test } from 'vitest';
import { parseSingleFileThemeCss } from './single-file-theme.ts';
import { parseThemeManifest } from './theme-manifest.ts';

/**
 * The spaces around the id and the two orders of targets are deliberate: the first test expects
 * the id trimmed and the entrypoints reordered to follow `targets`.
 */
const paper = {
  schemaVersion: 1,
  id: ' local.ada.paper ',
  name: 'Paper',
  version: '1',
  modes: ['dark', 'light'],
  targets: ['csv', 'application'],
  entrypoints: { application: 'app.css', csv: 'table.css' },
};

test('a manifest becomes a record in the order that it gives', () => {
  // `homepage` is a field the parser does not know; it is left out of the record and does not
  // cause a refusal.
  const manifest = parseThemeManifest({ ...paper, homepage: 'https://example.test' });
  expect(manifest).toEqual({
    ...paper,
    id: 'local.ada.paper',
    contractVersion: 1,
    compatibleRootThemeIds: ['default'],
  });
  // `toEqual` ignores the order of keys, so the order needs its own check.
  expect(Object.keys(manifest.entrypoints)).toEqual(['csv', 'application']);
});

// The long id has 10 + 191 = 201 characters, one more than a text may have, so it fails before its
// form is looked at.
test.each<[object, string]>([
  [{ schemaVersion: '1' }, 'Unsupported theme schema version; expected version 1.'],
  [{ id: `local.ada.${'a'.repeat(191)}` }, 'Theme id is required.'],
  [{ id: 'default.neutral' }, 'Theme id must be a reverse-domain identifier'],
  [{ id: 'local.user.' }, 'Theme id must be a reverse-domain identifier'],
  [{ author: null }, 'Theme author must be a non-empty string.'],
  [{ modes: [] }, 'Unsupported theme color mode: at least one value is required.'],
  [{ modes: ['Light'] }, 'Unsupported theme color mode: Light.'],
  [{ targets: ['csv', 'csv'] }, 'Unsupported theme target: duplicate csv.'],
  [{ compatibleRootThemeIds: ['a', 'a'] }, 'compatibleRootThemeIds must contain unique Root Theme ids.'],
  [{ entrypoints: { ink: 'a.css' } }, 'Unsupported theme target: ink.'],
  [{ entrypoints: { csv: '../a.css' } }, 'Theme entrypoint must be a direct relative CSS filename.'],
  [{ entrypoints: { csv: 'a.css' } }, 'Theme targets and entrypoints must match.'],
])('a manifest with %j is refused', (change, message) => {
  expect(() => parseThemeManifest({ ...paper, ...change })).toThrow(message);
});

const head = '@marrovek-theme { id: local.ada.paper; name: Paper; version: 1; modes: dark light; }';

test('a single file holds the metadata and a style sheet for each target', () => {
  const css = `@charset "utf-8"; /* mine */ ${head} @MARROVEK Markdown {} @marrovek csv { :root { --a: 1 } }`;
  const { stylesheets, modes, targets } = parseSingleFileThemeCss(css)!;
  expect({ modes, targets }).toEqual({ modes: ['dark', 'light'], targets: ['markdown', 'csv'] });
  expect(stylesheets.markdown).toBe('');
  expect(stylesheets.csv?.replace(/\s+/g, ' ')).toBe(':root { --a: 1 }');
});

// Null stands for CSS that is no coordinated theme, which is a normal answer; a string is part of
// the error expected. Metadata nested in a target block still counts as the first kind.
test.each<[string, string | null]>([
  [':root {}', null],
  [`@marrovek csv { ${head} }`, null],
  [':root {', 'Theme CSS could not be parsed: theme.css:1:1: Unclosed block'],
  [head + head, 'A single-file theme must contain exactly one @marrovek-theme block.'],
  [head, 'A single-file theme must declare at least one target.'],
  [`${head} :root {}`, 'Coordinated theme CSS rules must be inside a top-level @marrovek target block.'],
  [`${head} @marrovek {}`, 'Unsupported theme target: (empty).'],
  [`${head} @marrovek csv {} @marrovek csv {}`, 'Duplicate theme target: csv.'],
  [`${head} @marrovek csv { @marrovek csv {} }`, 'MarroVek control blocks must be top-level.'],
  [`${head.replace('dark light', 'dark,light')} @marrovek csv {}`, 'color mode: dark,light.'],
  [
    `${head.replace('}', 'builtin-order: 3 }')} @marrovek csv {}`,
    'Unsupported theme metadata property: builtin-order.',
  ],
])('reads %j as it should', (css, message) => {
  if (message === null) expect(parseSingleFileThemeCss(css)).toBeNull();
  else expect(() => parseSingleFileThemeCss(css)).toThrow(message);
});
