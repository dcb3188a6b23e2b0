import { isDeepStrictEqual } from 'node:util';
import { isSelectableAppLanguagePreference, resolveLocaleState } from '#localization/locale-resolution.ts';
import type { LocaleCatalog } from '#localization/message-catalog.ts';
import type { DesktopRuntime, Off } from '#runtime/port.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import type { LocaleState } from '#shared/localization-contract.ts';
import { createLocalePreferenceStore } from './locale-preference-store.ts';
import { createNativeTranslator, loadNativeCatalog, type NativeTranslator } from './native-catalog-loader.ts';

/** The application's language: decided here, followed by every window and every native text. */
export interface DesktopLocaleService {
  /** Never fails: a language that cannot be read leaves the system's, and a text that cannot be read is English. */
  initialize(): Promise<LocaleState>;
  getSnapshot(): LocaleState;
  t: NativeTranslator;
  /** When it fails, the old language stays in force and on disk. */
  setLanguagePreference(preference: unknown): Promise<LocaleState>;
  /** Follows the operating system while no language is chosen. */
  refreshSystemLanguages(): Promise<LocaleState>;
  /** Called after each change, once native texts are in the new language. */
  onDidChange(listener: (state: LocaleState) => void): Off;
}

interface LocaleDependencies {
  runtime: Pick<DesktopRuntime, 'facts'>;
  localesRoot: string;
  preferenceFilePath: string;
}

export function createDesktopLocaleService(dependencies: LocaleDependencies): DesktopLocaleService {
  const { runtime, localesRoot } = dependencies;
  const preferences = createLocalePreferenceStore(dependencies.preferenceFilePath);
  const listeners = new Set<(state: LocaleState) => void>();
  let current: { state: LocaleState; translate: NativeTranslator } | null = null;
  let initialization: Promise<void> | null = null;
  const changes = createKeyedQueue<'language'>();

  async function initialize(): Promise<LocaleState> {
    await (initialization ??= start());
    return getSnapshot();
  }

  async function start(): Promise<void> {
    const preference = await preferences.read().catch((error: unknown) => {
      console.warn('Unable to read the language preference:', error);
      return 'system';
    });
    const state = resolveState(preference);
    const catalog = await loadNativeCatalog(localesRoot, state.locale).catch((error: unknown) => {
      console.warn('Unable to load the native texts; using English.', { locale: state.locale, error });
      return {};
    });
    commit(state, catalog);
  }

  function resolveState(preference: unknown): LocaleState {
    return resolveLocaleState(preference, runtime.facts.languages());
  }

  /** State and texts change together, so that no dialog speaks another language than the state names. */
  function commit(state: LocaleState, catalog: LocaleCatalog): void {
    current = { state, translate: createNativeTranslator(state.locale, catalog) };
    for (const listener of listeners) {
      try {
        listener(state);
      } catch (error) {
        console.error('A listener failed to follow the language:', error); // the change itself has been made
      }
    }
  }

  function inForce() {
    if (!current) throw new Error('Desktop locale service has not been initialized.');
    return current;
  }

  function getSnapshot(): LocaleState {
    return inForce().state;
  }

  /** Changes run one after another, each on what the one before it left. */
  function queued(change: () => Promise<void>): Promise<LocaleState> {
    return changes.run('language', async () => {
      await initialize();
      await change();
      return getSnapshot();
    });
  }

  function setLanguagePreference(preference: unknown): Promise<LocaleState> {
    return queued(async () => {
      if (!isSelectableAppLanguagePreference(preference)) {
        throw new TypeError('Unsupported application language preference.');
      }
      const state = resolveState(preference);
      if (isDeepStrictEqual(state, getSnapshot())) return;
      const catalog = await loadNativeCatalog(localesRoot, state.locale);
      await preferences.write(preference);
      commit(state, catalog);
    });
  }

  function refreshSystemLanguages(): Promise<LocaleState> {
    return queued(async () => {
      if (getSnapshot().preference !== 'system') return;
      const state = resolveState('system');
      if (isDeepStrictEqual(state, getSnapshot())) return;
      commit(state, await loadNativeCatalog(localesRoot, state.locale));
    });
  }

  return Object.freeze({
    initialize,
    getSnapshot,
    t: (messageId, values) => inForce().translate(messageId, values),
    setLanguagePreference,
    refreshSystemLanguages,
    onDidChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies DesktopLocaleService);
}
