/*
 * Runs several stores over one storage in memory, as if each belonged to a window of its own. The
 * settings write through the store, and `look` sums up the active theme's colour mode, its light
 * sub-theme and the shared icon theme in one line. The tests cover merging between windows and
 * choices that cannot be written.
 */
import { expect, test, vi } from 'vitest';
import { createAppearancePreferencesStore } from './appearance-preferences-store.ts';
import { createAppearanceSettings, getActiveRootThemePreferences } from './appearance-settings.ts';
import { APPEARANCE_STORAGE_KEYS } from './appearance-storage-keys.ts';

const RECORD_KEY = APPEARANCE_STORAGE_KEYS.appearancePreferences;

function createStorage(record?: object) {
  const items = new Map<string, string>(record ? [[RECORD_KEY, JSON.stringify(record)]] : []);
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
}

function openWindow(storage: ReturnType<typeof createStorage>) {
  // Each window has its own event target, so it learns of a foreign change only when the test
  // calls `hearOfChange`.
  const page = new EventTarget() as EventTarget & Window;
  const store = createAppearancePreferencesStore(storage, page);
  const onChange = vi.fn();
  store.subscribe(onChange);
  return {
    store,
    onChange,
    settings: createAppearanceSettings(store),
    // A plain `Event` has no `key`, but the store compares it with its record's key before it
    // reads again.
    hearOfChange: () => page.dispatchEvent(Object.assign(new Event('storage'), { key: RECORD_KEY })),
    look: () => {
      const { requestedColorMode, requestedSubThemeIds } = getActiveRootThemePreferences(store.get());
      return `${requestedColorMode} ${requestedSubThemeIds.light} ${store.get().shared.fileIconTheme}`;
    },
  };
}

test('two windows keep the choices of each other', () => {
  const storage = createStorage();
  const [first, second] = [openWindow(storage), openWindow(storage)];
  first.settings.setThemeMode('dark');
  second.settings.setShared({ fileIconTheme: 'lines' });
  // The second window had opened before the first chose dark. It still shows dark because an
  // update reads the storage before it changes anything.
  expect(second.look()).toBe('dark default.neutral lines');
  first.hearOfChange();
  expect(first.look()).toBe('dark default.neutral lines');
  // Once for its own change and once for the storage event.
  expect(first.onChange).toHaveBeenCalledTimes(2);

  first.settings.setInterfaceStyle('windows-xp');
  // The colour mode belongs to the root theme, so dark stays behind with `default` and is found
  // again on return, while the icons are shared.
  expect(first.look()).toBe('system windows-xp.luna-blue lines');
  first.settings.setInterfaceStyle('default');
  first.settings.setSubThemeId('default.warm', 'light');
  expect(openWindow(storage).look()).toBe('dark default.warm lines');
});

test('choices last as long as the window when they cannot be stored', () => {
  const full = createStorage();
  full.setItem = () => {
    throw new DOMException('Full', 'QuotaExceededError');
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Version 7 is above the 6 that the reader knows, so the store never tries to write here.
  const future = createStorage({ schemaVersion: 7 });
  for (const storage of [full, future]) {
    const before = storage.getItem(RECORD_KEY);
    const { settings, look } = openWindow(storage);
    settings.setThemeMode('light');
    settings.setSubThemeId('default.warm', 'light');
    // The second choice must build on the first in memory, not on the storage, which still holds
    // what it held before.
    expect([look(), storage.getItem(RECORD_KEY)]).toEqual(['light default.warm default', before]);
  }
});
