/*
 * Holds the language in force together with its messages and hands both to the components below
 * through a context. Changes come from setLanguagePreference or from the client's announcements,
 * and both go through applyState, which loads the catalog before it replaces anything. Until then,
 * and after a failure, the previous language stays on the screen. Transitions are numbered, so
 * that only the latest may change the model or report a failed load.
 */
import {
  createContext,
  use,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
} from 'react';
import type { LocalizationBridge } from '#shared/localization-bridge.ts';
import type { AppLanguagePreference, LocaleState } from '#shared/localization-contract.ts';
import type { LocaleCatalogBundle, LocaleCatalogLoader } from './load-catalog.ts';
import { createLocaleFormatters, type LocaleFormatters } from './locale-formatters.ts';
import { LOCALE_DESCRIPTORS, type LocaleDescriptor } from './locale-manifest.ts';
import type { LocaleCatalog } from './message-catalog.ts';
import {
  createMessageFormatter,
  type LocalizationDiagnostic,
  type MessageFormatter,
} from './message-formatter.ts';

/** "error": the last change failed, and the previous language still serves. */
export type LocalizationStatus = 'ready' | 'changing' | 'error';

/**
 * The first state comes in as a prop, so the provider doesn't need the bootstrap call.
 */
export type LocaleClient = Omit<LocalizationBridge, 'getLocalizationBootstrap'>;

export interface LocalizationContextValue extends LocaleState, LocaleFormatters {
  readonly localeDescriptors: readonly LocaleDescriptor[];
  readonly status: LocalizationStatus;
  /** Why the last change failed. */
  readonly error: Error | null;
  readonly t: MessageFormatter;
  setLanguagePreference(preference: AppLanguagePreference): Promise<void>;
}

interface LocalizationProviderProps {
  /** The three initial values are read once. */
  readonly initialState: LocaleState;
  readonly initialCatalog: LocaleCatalog;
  readonly fallbackCatalog: LocaleCatalog;
  readonly loadCatalog: LocaleCatalogLoader;
  readonly client: LocaleClient;
  /**
   * Should keep its identity between renders: a new function remakes `t` and applyState, and with
   * them the subscription and the context value.
   */
  readonly onDiagnostic?: (diagnostic: LocalizationDiagnostic) => void;
  readonly children: ReactNode;
}

/**
 * State and catalogs are kept as one value, so that no render can pair a locale with the messages
 * of another.
 */
interface Model extends LocaleCatalogBundle {
  readonly state: LocaleState;
}

interface Progress {
  readonly status: LocalizationStatus;
  readonly error: Error | null;
}

const READY: Progress = { status: 'ready', error: null };
const CHANGING: Progress = { status: 'changing', error: null };

/**
 * Null marks the lack of a provider, which useLocalization turns into an error.
 */
const LocalizationContext = createContext<LocalizationContextValue | null>(null);

export function useLocalization(): LocalizationContextValue {
  const localization = use(LocalizationContext);
  if (!localization) throw new Error('useLocalization must be used inside LocalizationProvider.');
  return localization;
}

/** Shows the interface in the language in force. A new language appears at once, when all its messages are there. */
export function LocalizationProvider({
  initialState,
  initialCatalog,
  fallbackCatalog,
  loadCatalog,
  client,
  onDiagnostic = logDiagnostic,
  children,
}: LocalizationProviderProps): ReactNode {
  const [model, setModel] = useState<Model>({
    state: initialState,
    catalog: initialCatalog,
    fallbackCatalog,
  });
  const [progress, setProgress] = useState(READY);
  // The newest model for applyState, which can run again before React has rendered and would see
  // an old `model` otherwise. It also keeps the callback free of a dependency on the model.
  const committed = useRef(model);
  // The number of the latest transition. A load compares its own number with this one when it
  // ends.
  const lastTransition = useRef(0);

  // Resolves when the state is in force or a later one has overtaken it; rejects only if the
  // latest transition could not load its catalog.
  const applyState = useCallback(
    async (state: LocaleState): Promise<void> => {
      const commit = (next: Model) => {
        committed.current = next;
        setModel(next);
        setProgress(READY);
      };
      // Counted before the comparison below, so that a return to the current language also cancels
      // a load. If Japanese took 1 and English takes 2, Japanese finds 2 when it arrives and is
      // dropped.
      const transition = ++lastTransition.current;
      if (state.locale === committed.current.state.locale) {
        // The catalogs stay, but the state is replaced: a change from 'system' to 'en' may keep
        // the locale and still alter the preference.
        commit({ ...committed.current, state });
        return;
      }
      setProgress(CHANGING);
      try {
        const catalogs = await loadCatalog(state.locale);
        if (transition === lastTransition.current) commit({ ...catalogs, state });
      } catch (cause) {
        if (transition !== lastTransition.current) return; // the user has moved on to another language
        const error = toError(cause);
        setProgress({ status: 'error', error });
        onDiagnostic({ code: 'catalog-load-failed', locale: state.locale, error });
        // Thrown on so that setLanguagePreference can reject for whoever made the choice.
        throw error;
      }
    },
    [loadCatalog, onDiagnostic],
  );

  const setLanguagePreference = useCallback(
    async (preference: AppLanguagePreference): Promise<void> => {
      // Set before the client answers, so the wait for it shows as well. applyState ends it, at
      // once if the locale stays the same.
      setProgress(CHANGING);
      try {
        await applyState(await client.setLanguagePreference(preference));
      } catch (cause) {
        const error = toError(cause);
        // Needed when the client itself refuses, because applyState has not run then. After a
        // failed load it sets the same error once more.
        setProgress({ status: 'error', error });
        throw error;
      }
    },
    [applyState, client],
  );

  // The function that onLocaleChanged returns serves as the cleanup and ends the old subscription
  // before a new one begins.
  useLayoutEffect(
    () =>
      client.onLocaleChanged((state) => {
        applyState(state).catch(() => {}); // reported there
      }),
    [applyState, client],
  );

  // From here on the fallback is the one in the model; the prop of that name gave only its first
  // value.
  const { state, catalog, fallbackCatalog: english } = model;
  const { locale, direction, preference } = state;
  // A layout effect runs before the browser paints, so text and direction change together, with no
  // frame of new text in the old direction.
  useLayoutEffect(() => {
    const root = document.documentElement;
    root.lang = locale;
    root.dir = direction;
    root.dataset['locale'] = locale;
    root.dataset['languagePreference'] = preference;
  }, [locale, direction, preference]);

  // Kept for as long as the locale stays, because the formatters made so far are stored inside
  // this object.
  const formatters = useMemo(() => createLocaleFormatters(locale), [locale]);
  const t = useMemo(
    () =>
      createMessageFormatter({
        locale,
        catalog,
        fallbackCatalog: english,
        unavailableId: 'common.messageUnavailable',
        onDiagnostic,
      }),
    [locale, catalog, english, onDiagnostic],
  );
  // Components that use the context render again when this object changes, so it is remade only
  // when one of its parts does.
  const localization = useMemo(
    () => ({
      ...state,
      ...formatters,
      ...progress,
      localeDescriptors: LOCALE_DESCRIPTORS,
      t,
      setLanguagePreference,
    }),
    [state, formatters, progress, t, setLanguagePreference],
  );
  return <LocalizationContext value={localization}>{children}</LocalizationContext>;
}

function logDiagnostic(diagnostic: LocalizationDiagnostic): void {
  console.warn('Localization diagnostic', diagnostic);
}

function toError(cause: unknown): Error {
  // An Error is passed on as it is, so the caller, the context and the diagnostic share one
  // object. Other thrown values become its message.
  return cause instanceof Error ? cause : new Error(String(cause));
}
