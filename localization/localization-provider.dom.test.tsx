/*
 * Drives the real provider with a fake client and catalog loads that the test ends by hand, to fix
 * what happens when changes of language overlap or fail. Each choice reaches the provider twice,
 * as an announcement and as the answer to the call, so even one click starts two transitions. The
 * screen shows a single message that contains its locale, which tells which catalog is in use.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { AppLocale, LocaleState } from '#shared/localization-contract.ts';
import type { LocaleCatalogBundle } from './load-catalog.ts';
import { resolveLocaleState } from './locale-resolution.ts';
import {
  LocalizationProvider,
  useLocalization,
  type LocalizationContextValue,
} from './localization-provider.tsx';

// React expects this flag where act is used, and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const state = (preference: AppLocale | 'system') => resolveLocaleState(preference, ['en']);
const textsIn = (locale: string) => ({ 'workspace.restoring.ariaLabel': `Welcome (${locale})` });

/** The provider with loads that end when the test says so. */
async function show() {
  const loads = new Map<AppLocale, PromiseWithResolvers<LocaleCatalogBundle>>();
  const onDiagnostic = vi.fn();
  // Set when the provider subscribes, so it can be called only after the first render.
  let announce!: (next: LocaleState) => void;
  let localization!: LocalizationContextValue;
  const client = {
    async setLanguagePreference(preference: AppLocale | 'system') {
      announce(state(preference)); // as the main process does, before it answers
      return state(preference);
    },
    onLocaleChanged(listener: typeof announce) {
      announce = listener;
      return () => {};
    },
  };
  function loadCatalog(locale: AppLocale) {
    // Both transitions of one choice ask for the same locale and get the same promise, so one
    // finishLoad ends both.
    const load = loads.get(locale) ?? Promise.withResolvers<LocaleCatalogBundle>();
    loads.set(locale, load);
    return load.promise;
  }
  function Screen() {
    // Handed out on each render, so that the test can read the context from outside.
    localization = useLocalization();
    return localization.t('workspace.restoring.ariaLabel');
  }
  const container = document.createElement('div');
  await act(async () =>
    createRoot(container).render(
      <LocalizationProvider
        initialState={state('system')}
        initialCatalog={textsIn('en')}
        fallbackCatalog={textsIn('en')}
        loadCatalog={loadCatalog}
        client={client}
        onDiagnostic={onDiagnostic}
      >
        <Screen />
      </LocalizationProvider>,
    ),
  );
  return {
    container,
    onDiagnostic,
    // A function, because each render may bring a new context value.
    now: () => localization,
    announce: (next: LocaleState) => act(async () => announce(next)),
    // The locale must have been asked for before, or there is no load to end.
    finishLoad: (locale: AppLocale) =>
      act(async () =>
        loads.get(locale)!.resolve({ catalog: textsIn(locale), fallbackCatalog: textsIn('en') }),
      ),
    failLoad: (locale: AppLocale) => act(async () => loads.get(locale)!.reject(new Error('offline'))),
  };
}

test('of two quick choices the later one wins, whichever is loaded first', async () => {
  const { container, now, finishLoad } = await show();
  const choices: Promise<void>[] = [];
  // The promise is stored and not returned, since act would otherwise wait for a load that ends
  // only later.
  await act(async () => void choices.push(now().setLanguagePreference('ja')));
  await act(async () => void choices.push(now().setLanguagePreference('ko')));
  expect(now().status).toBe('changing');
  await finishLoad('ko');
  // The older load ends last and must not replace Korean.
  await finishLoad('ja');
  // The choice that was overtaken resolves too; being replaced is not a failure.
  await Promise.all(choices);

  expect(container.textContent).toBe('Welcome (ko)');
  expect(now()).toMatchObject({ status: 'ready', locale: 'ko' });
  // A shallow clone leaves out head and body, so only the attributes of the root are compared.
  expect((document.documentElement.cloneNode() as Element).outerHTML).toBe(
    '<html lang="ko" dir="ltr" data-locale="ko" data-language-preference="ko"></html>',
  );
});

test('a return to the language on the screen drops the load that was under way', async () => {
  const { container, now, announce, finishLoad } = await show();
  await announce(state('ja'));
  await announce(state('en'));
  // English is still on the screen, so no load is needed: the provider is ready at once, and only
  // the preference has changed from 'system' to 'en'.
  expect(now()).toMatchObject({ status: 'ready', preference: 'en' });
  await finishLoad('ja');
  expect(container.textContent).toBe('Welcome (en)');
});

test('a language that cannot be loaded leaves the old one, and whoever chose it hears of it', async () => {
  const { container, now, failLoad, onDiagnostic } = await show();
  let choice!: Promise<void>;
  await act(async () => {
    choice = now().setLanguagePreference('ja');
    // Handles the rejection from the start; otherwise it would count as unhandled before the
    // expectation below looks at it.
    choice.catch(() => {});
  });
  await failLoad('ja');

  await expect(choice).rejects.toThrow('offline');
  expect(container.textContent).toBe('Welcome (en)');
  expect(now()).toMatchObject({ status: 'error', locale: 'en', error: new Error('offline') });
  // Two transitions wait for the failed load, but the first has been overtaken by the second and
  // keeps silent.
  expect(onDiagnostic).toHaveBeenCalledOnce();
});
