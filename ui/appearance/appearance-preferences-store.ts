import { readAppearancePreferences, type AppearancePreferences } from './appearance-preferences.ts';
import { APPEARANCE_STORAGE_KEYS } from './appearance-storage-keys.ts';
import { readLegacyAppearancePreferences } from './legacy-appearance-preferences.ts';

/** The user's choices about the look, which all windows share. */
export interface AppearancePreferencesStore {
  /** A new object after each change. */
  get(): AppearancePreferences;
  update(change: (preferences: AppearancePreferences) => AppearancePreferences): void;
  /** Also tells of what another window has changed. */
  subscribe(onChange: () => void): () => void;
}

type PageStorage = Pick<Storage, 'getItem' | 'setItem'>;

const RECORD_KEY = APPEARANCE_STORAGE_KEYS.appearancePreferences;

export function createAppearancePreferencesStore(
  storage: PageStorage,
  page: Pick<Window, 'addEventListener' | 'removeEventListener'>,
): AppearancePreferencesStore {
  const listeners = new Set<() => void>();
  let { preferences } = read();
  /** The storage is full or forbidden, so the choices last only as long as the page. */
  let isUnsaved = false;

  function read(): ReturnType<typeof readAppearancePreferences> {
    try {
      return readAppearancePreferences(storage.getItem(RECORD_KEY), readLegacyAppearancePreferences(storage));
    } catch (error) {
      console.warn('The stored appearance cannot be read:', error);
      return readAppearancePreferences(null, readLegacyAppearancePreferences({ getItem: () => null }));
    }
  }

  function update(change: (preferences: AppearancePreferences) => AppearancePreferences): void {
    // Another window may have stored other choices in the meantime, so read before writing.
    const stored = read();
    preferences = change(stored.writable && !isUnsaved ? stored.preferences : preferences);
    if (stored.writable) isUnsaved = !save(preferences);
    publish();
  }

  function save(record: AppearancePreferences): boolean {
    try {
      storage.setItem(RECORD_KEY, JSON.stringify(record));
      return true;
    } catch (error) {
      console.warn('The appearance cannot be stored:', error);
      return false;
    }
  }

  function followOtherWindows({ key }: StorageEvent): void {
    if (key !== RECORD_KEY && key !== null) return;
    ({ preferences } = read());
    publish();
  }

  function publish(): void {
    for (const listener of listeners) listener();
  }

  function subscribe(onChange: () => void): () => void {
    if (listeners.size === 0) page.addEventListener('storage', followOtherWindows);
    listeners.add(onChange);
    return () => {
      listeners.delete(onChange);
      if (listeners.size === 0) page.removeEventListener('storage', followOtherWindows);
    };
  }

  return Object.freeze({ get: () => preferences, update, subscribe });
}
