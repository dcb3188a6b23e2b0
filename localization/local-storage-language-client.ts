/*
 * Keeps the language preference in localStorage and offers it through the same interface as the
 * bridge. The state is worked out afresh from storage and the browser's languages at each request,
 * so there is no copy that could grow stale. Listeners hear of changes made here and in other
 * windows.
 */
import type { LocalizationBridge } from '#shared/localization-bridge.ts';
import type { LocaleState } from '#shared/localization-contract.ts';
import { isSelectableAppLanguagePreference, resolveLocaleState } from './locale-resolution.ts';

const LANGUAGE_KEY = 'marrovek.language';

/** Takes the place of the main process where the page runs in a browser alone. Its windows follow each other. */
export function createLocalStorageLanguageClient(): LocalizationBridge {
  const listeners = new Set<(state: LocaleState) => void>();

  function announce(): LocaleState {
    const state = getState();
    for (const listener of listeners) listener(state);
    return state;
  }

  // Browsers send this event to the other windows of the same origin, not to the one that wrote.
  window.addEventListener('storage', ({ key }) => {
    if (key === LANGUAGE_KEY || key === null) announce(); // null: everything was cleared
  });

  return Object.freeze({
    getLocalizationBootstrap: async () => getState(),
    async setLanguagePreference(preference) {
      if (!isSelectableAppLanguagePreference(preference)) {
        throw new TypeError('Unsupported language preference.');
      }
      localStorage.setItem(LANGUAGE_KEY, preference);
      // Must follow the write, since announce reads the storage again. Listeners hear the new
      // state before the caller gets it.
      return announce();
    },
    onLocaleChanged(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies LocalizationBridge);
}

function getState(): LocaleState {
  return resolveLocaleState(localStorage.getItem(LANGUAGE_KEY), navigator.languages);
}
