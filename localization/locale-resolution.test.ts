/*
 * Checks which language results from a preference and the system's list, using the real manifest,
 * and that a manifest which breaks one of the rules is refused. A change to the manifest's aliases
 * or matching flags can therefore change the results in the first table.
 */
import { expect, test } from 'vitest';
import manifest from '../locales/manifest.json';
import { validateLocaleManifest } from './locale-manifest.ts';
import { resolveLocaleState } from './locale-resolution.ts';

test.each([
  [['pt-PT'], 'pt-BR'],
  [['es-419'], 'es'],
  [['en-GB', 'de'], 'en'],
  [['zh'], 'zh-Hans'],
  [['zh-SG'], 'zh-Hans'],
  [['zh-Hans-HK'], 'zh-Hans'],
  [['zh-TW'], 'en'], // written in another script, which we don't have
  [['zh-HK', 'ja-JP'], 'ja'],
  [['fr-CA', 'de'], 'fr'], // the system's order counts more than an exact match
  [['xx-??', 'de-AT'], 'de'],
  [['de_DE'], 'en'], // no language tag
  [['ar', 'ru'], 'en'],
  [[], 'en'],
])('the system languages %j give %s', (languages, locale) => {
  expect(resolveLocaleState('system', languages).locale).toBe(locale);
});

test('a preference counts more than the system, and one that makes no sense counts as none', () => {
  // The first two tags differ only in case, so they become one de-DE. The system's languages are
  // reported even though the preference decides.
  expect(resolveLocaleState('ja', ['de-de', 'DE-DE', 'fr'])).toEqual({
    preference: 'ja',
    locale: 'ja',
    direction: 'ltr',
    systemLanguages: ['de-DE', 'fr'],
  });
  // Stored values can be of any type; these fall back to 'system', and then German is found.
  for (const preference of ['xx', 7, null, undefined]) {
    expect(resolveLocaleState(preference, ['de'])).toMatchObject({ preference: 'system', locale: 'de' });
  }
});

/**
 * English can be taken from the front because the manifest must list its locales in the order of
 * APP_LOCALES.
 */
const [english, ...others] = manifest.locales;
// Each case breaks one thing and leaves the rest valid, so that the expected check is the one that
// throws. The reversed list holds the same locales and fails by its order alone.
test.each([
  [{ ...manifest, version: 2 }, 'Unsupported locale manifest version: 2'],
  [{ ...manifest, defaultLocale: 'de' }, 'must remain English'],
  [{ ...manifest, locales: manifest.locales.toReversed() }, 'out of sync'],
  [
    { ...manifest, locales: [{ ...english!, productionReady: false }, ...others] },
    'must be production-ready',
  ],
  [{ ...manifest, locales: [{ ...english!, direction: 'up' }, ...others] }, 'invalid text direction'],
])('refuses a manifest that does not fit the program (%#)', (broken, message) => {
  expect(() => validateLocaleManifest(broken)).toThrow(message);
});
