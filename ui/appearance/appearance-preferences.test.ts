/*
 * Feeds stored values of several releases through both readers, the legacy one and the one for the
 * record, and checks the preferences that come out. The `read` helper joins them the way the store
 * does, over a fake `getItem`. The tables cover damaged and future records, older field names,
 * single keys from before the record, and the formats of markdown and font choices.
 */
import { expect, test } from 'vitest';
import { readAppearancePreferences } from './appearance-preferences.ts';
import { APPEARANCE_STORAGE_KEYS as KEYS } from './appearance-storage-keys.ts';
import { readLegacyAppearancePreferences } from './legacy-appearance-preferences.ts';

/**
 * Cases use the property names of the key table, not the key texts under which the page stores
 * things.
 */
type Stored = Partial<Record<keyof typeof KEYS, unknown>>;

/** What the page makes of its storage; texts are stored as they are, everything else as JSON. */
function read(stored: Stored) {
  // Turns a storage key back into its property name to find the case's value. A missing one gives
  // null, as real storage does; a key outside the table would leave `name` undefined and read as
  // missing too.
  const getItem = (key: string) => {
    const name = (Object.keys(KEYS) as (keyof typeof KEYS)[]).find((candidate) => KEYS[candidate] === key)!;
    const value = stored[name];
    if (value === undefined) return null;
    return typeof value === 'string' ? value : JSON.stringify(value);
  };
  return readAppearancePreferences(
    getItem(KEYS.appearancePreferences),
    readLegacyAppearancePreferences({ getItem }),
  );
}

const NEUTRAL = { light: 'default.neutral', dark: 'default.neutral' };
/**
 * The baseline for records that must have no effect.
 */
const untouched = read({}).preferences;

test('nothing stored means the default look, which follows the system', () => {
  // With no record the source is `legacy`, even though no legacy key is stored either.
  expect(read({})).toMatchObject({ source: 'legacy', writable: true });
  expect(untouched).toMatchObject({
    schemaVersion: 6,
    activeRootThemeId: 'default',
    byRootTheme: { default: { requestedColorMode: 'system', requestedSubThemeIds: NEUTRAL } },
    shared: { fileIconTheme: 'default', loadingAnimationPreset: 'grid-a', typography: { scale: 'medium' } },
    bySurface: { markdown: { headingScale: 'theme', strongColor: 'theme', strongWeight: 'theme' } },
  });
});

// Damaged records stay writable, so the next change replaces them. The one of version 7 names a
// theme that exists here, yet it is neither used nor opened for writing.
test.each<[string, string, object]>([
  ['{', 'migrated', { writable: true }],
  ['[]', 'migrated', { writable: true }],
  ['{ "schemaVersion": 7, "activeRootThemeId": "windows-xp" }', 'future', { writable: false }],
])('the record %s changes nothing', (text, source, rest) => {
  // Compares the whole result, so that a single field taken from such a record fails the test.
  expect(read({ appearancePreferences: text })).toEqual({ preferences: untouched, source, ...rest });
});

// In the first case the unknown active theme `gone` becomes `default`. Its single sub-theme id
// fills light and dark, and the missing colour mode comes from the separate `themeMode` key. The
// entry `future` is kept although no such theme exists here, with neutral ids from the legacy
// choices. In the last two cases the newsprint pack overrides the light preset `warm`, whereas the
// retired style sheet leaves `warm` in force.
test.each<[string, Stored, object]>([
  [
    'a current record with gaps',
    {
      themeMode: 'dark',
      appearancePreferences: {
        schemaVersion: 6,
        activeRootThemeId: 'gone',
        byRootTheme: {
          default: { requestedSubThemeId: 'builtin.pack.github' },
          future: { requestedColorMode: 'light' },
          damaged: 'x',
        },
        shared: {
          pointerCursors: 'yes',
          fileIconTheme: 'vscode',
          typography: { scale: 'large', version: 11 },
        },
      },
    },
    {
      activeRootThemeId: 'default',
      byRootTheme: {
        default: {
          requestedColorMode: 'dark',
          requestedSubThemeIds: { light: 'default.github', dark: 'default.github' },
        },
        future: { requestedColorMode: 'light', requestedSubThemeIds: NEUTRAL },
      },
      shared: { pointerCursors: false, fileIconTheme: 'semantic', typography: { scale: 'large' } },
    },
  ],
  [
    'a record without sections',
    {
      appearancePreferences: {
        style: 'windows-xp',
        themeMode: 'dark',
        textSize: 'small',
        navigationLayout: 'bottom-horizontal',
        darkThemePreset: 'warm',
      },
    },
    {
      activeRootThemeId: 'windows-xp',
      byRootTheme: {
        'windows-xp': {
          requestedColorMode: 'dark',
          requestedSubThemeIds: { light: 'default.neutral', dark: 'default.warm' },
        },
      },
      shared: { typography: { scale: 'small' }, sidebarNavigationLayout: 'bottom-horizontal' },
    },
  ],
  [
    'single choices',
    {
      lightThemePreset: 'graphite',
      darkThemePreset: 'warm',
      pointerCursors: 'true',
      markdownEmphasis: 'accent',
      textSize: 'large',
    },
    {
      byRootTheme: {
        default: { requestedSubThemeIds: { light: 'default.graphite', dark: 'default.warm' } },
      },
      shared: { pointerCursors: true, typography: { scale: 'large' } },
      bySurface: { markdown: { headingScale: 'theme', strongColor: 'accent' } },
    },
  ],
  [
    'a theme for all targets',
    { subThemeSelection: { version: 1, application: 'default', markdown: 'default', csv: 'default' } },
    { byRootTheme: { default: { requestedSubThemeIds: NEUTRAL } } },
  ],
  [
    'a theme pack',
    { lightThemePreset: 'warm', subThemeSelection: { pack: 'builtin.markdown.newsprint' } },
    {
      byRootTheme: {
        default: { requestedSubThemeIds: { light: 'default.newspaper', dark: 'default.newspaper' } },
      },
    },
  ],
  [
    'the retired style sheet',
    { lightThemePreset: 'warm', subThemeSelection: { pack: 'local.marrovek.custom-css' } },
    { byRootTheme: { default: { requestedSubThemeIds: { light: 'default.warm' } } } },
  ],
])('takes over %s', (_, stored, expected) => {
  // Only the fields that a case names are compared; the others may hold anything.
  expect(read(stored).preferences).toMatchObject(expected);
});

// Separate heading sizes count only when they agree: large and large give `large`, large and
// compact give `theme`. A strong weight is taken from version 2 but ignored in the unversioned
// form.
test.each<[unknown, string]>([
  ['default', 'theme theme theme'],
  [{ h1Scale: 'large', h2Scale: 'large', h3Scale: 'x', strongWeight: 'semibold' }, 'large theme theme'],
  [{ h1Scale: 'large', h2Scale: 'compact' }, 'theme theme theme'],
  [{ version: 2, headingScale: 'default', strongWeight: 'semibold' }, 'default theme semibold'],
  ['{', 'theme theme theme'],
])('documents of earlier releases, stored as %j, look like %s', (markdownPresentation, expected) => {
  const { markdown } = read({ markdownPresentation }).preferences.bySurface;
  expect([markdown.headingScale, markdown.strongColor, markdown.strongWeight].join(' ')).toBe(expected);
  // Storing the result again as version 2 must change nothing, or the look would drift with each
  // reading.
  expect(read({ markdownPresentation: { version: 2, ...markdown } }).preferences.bySurface.markdown).toEqual(
    markdown,
  );
});

// The same `contentFontId` is ignored without a version and taken with version 3. The name
// `theme`, even with blanks around it, means no font of its own, and so does an explicit mode that
// lacks an id.
test.each<[object, string | null]>([
  [{ contentFontId: 'geist-sans' }, null],
  [{ version: 3, contentFontId: 'geist-sans' }, 'geist-sans'],
  [{ version: 3, contentFontId: ' theme ' }, null],
  [{ version: 5, contentFont: { mode: 'explicit', fontId: 'pt-serif' } }, 'pt-serif'],
  [{ version: 5, contentFont: { mode: 'explicit' } }, null],
])('the fonts %j set documents in %j', (typography, fontId) => {
  const { contentFont } = read({ typography }).preferences.shared.typography;
  expect(contentFont).toEqual(fontId === null ? { mode: 'follow-theme' } : { mode: 'explicit', fontId });
});
