/*
 * Wraps components in the real provider with a fixed state, a client that changes nothing and a
 * loader that brings the same messages again. No catalog has to be loaded before the first
 * drawing.
 */
import { useState, type ReactNode } from 'react';
import type { AppLocale, LocaleState } from '#shared/localization-contract.ts';
import english from './catalogs/en.ts';
import { resolveLocaleState } from './locale-resolution.ts';
import { LocalizationProvider, type LocaleClient } from './localization-provider.tsx';
import type { LocaleCatalog } from './message-catalog.ts';

interface TestLocalizationProviderProps {
  readonly locale?: AppLocale;
  readonly messages?: LocaleCatalog;
  readonly children: ReactNode;
}

/** For tests of components: the English texts that users see, unless a test brings its own. The language stays. */
export function TestLocalizationProvider({
  locale = 'en',
  messages = english,
  children,
}: TestLocalizationProviderProps): ReactNode {
  // State, client and loader are made once for each mount and stay the same objects when the test
  // draws again. A later change of the locale property therefore has no effect; mount anew for
  // another language.
  const [state] = useState(() => resolveLocaleState(locale, [locale]));
  const [client] = useState(() => createFixedClient(state));
  const [loadCatalog] = useState(() => async () => ({ catalog: messages, fallbackCatalog: messages }));
  return (
    <LocalizationProvider
      initialState={state}
      initialCatalog={messages}
      fallbackCatalog={messages}
      loadCatalog={loadCatalog}
      client={client}
    >
      {children}
    </LocalizationProvider>
  );
}

/**
 * A choice of language resolves to the unchanged state, and listeners are never called.
 */
function createFixedClient(state: LocaleState): LocaleClient {
  return { setLanguagePreference: async () => state, onLocaleChanged: () => () => {} };
}
