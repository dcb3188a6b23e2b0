/*
 * Starts the localization of the page without a usable bridge, so that the choice of a language
 * lives in localStorage. One test follows a choice through storage and events, the other lets a
 * catalog fail to load.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { bootstrapRendererLocalization } from './renderer-localization.ts';

// Importing the Japanese catalog fails, as it would without a connection.
vi.mock('./catalogs/ja.ts', () => {
  throw new Error('offline');
});
// The preference "system" therefore leads to "de", also for a language with a region.
beforeEach(() => {
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(['de-AT']);
});

test('without a bridge the page keeps the choice itself, and its other windows follow', async () => {
  const { state, catalog, fallbackCatalog, client } = await bootstrapRendererLocalization(undefined);
  expect(state).toMatchObject({ preference: 'system', locale: 'de' });
  expect(catalog['onboarding.action.openFolder']).toBe('Ordner öffnen');
  expect(fallbackCatalog['onboarding.action.openFolder']).toBe('Open folder');

  const onLocaleChanged = vi.fn();
  client.onLocaleChanged(onLocaleChanged);
  await client.setLanguagePreference('fr');
  // A second start finds "fr" in the storage, where the first client left it.
  expect((await bootstrapRendererLocalization(undefined)).state.locale).toBe('fr');

  // A browser sends no storage event to the window that made the change, so the test sends it. Its
  // key is null, as after a clear, and the choice goes back to the system's German.
  localStorage.clear(); // as another window does, which then causes the event here
  window.dispatchEvent(new StorageEvent('storage', { key: null }));
  expect(onLocaleChanged.mock.calls.map(([{ locale }]) => locale)).toEqual(['fr', 'de']);
});

test('a language that cannot be loaded leaves an English page, which still knows what was chosen', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.setItem('marrovek.language', 'ja');
  // An object without getLocalizationBootstrap counts as no bridge, so the stored "ja" is read.
  const { state, catalog, fallbackCatalog } = await bootstrapRendererLocalization({});
  expect(state).toMatchObject({ preference: 'ja', locale: 'en', direction: 'ltr' });
  expect(catalog).toBe(fallbackCatalog);
  expect(warn).toHaveBeenCalledWith(
    'Unable to load selected locale catalog; using English.',
    expect.objectContaining({ locale: 'ja' }),
  );
});
