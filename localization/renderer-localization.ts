/*
 * Finds out the language in force and loads its catalogs, so that the page can start with both.
 * The state comes from the bridge or from a client on localStorage; the same client is handed on
 * for later changes. If the catalog of the chosen language fails to load, the page starts in
 * English.
 */
import type { LocalizationBridge } from '#shared/localization-bridge.ts';
import type { LocaleState } from '#shared/localization-contract.ts';
import { loadCatalog, type LocaleCatalogBundle, type LocaleCatalogLoader } from './load-catalog.ts';
import { DEFAULT_APP_LOCALE, getLocaleDescriptor } from './locale-manifest.ts';
import { createLocalStorageLanguageClient } from './local-storage-language-client.ts';

interface RendererLocalization extends LocaleCatalogBundle {
  readonly state: LocaleState;
  readonly client: LocalizationBridge;
  readonly loadCatalog: LocaleCatalogLoader;
}

/** What the page needs before it can draw a text. Without a bridge it keeps the choice of a language itself. */
export async function bootstrapRendererLocalization(
  bridge: Partial<LocalizationBridge> | undefined,
  firstState?: Promise<LocaleState>,
): Promise<RendererLocalization> {
  const client = speaksOfLanguages(bridge) ? bridge : createLocalStorageLanguageClient();
  // A state that the caller has already asked for saves a second request. If it fails, the error
  // goes to the caller, as no language is known to fall back from.
  const state = await (firstState ?? client.getLocalizationBootstrap());
  const { locale } = state;
  try {
    return { state, client, loadCatalog, ...(await loadCatalog(locale)) };
  } catch (error) {
    // English itself has failed, so there is nothing left to turn to.
    if (locale === DEFAULT_APP_LOCALE) throw error;
    console.warn('Unable to load selected locale catalog; using English.', { locale, error });
    // Language and direction change together, or English would run from right to left after a
    // failed language that does. The preference stays as chosen.
    const { direction } = getLocaleDescriptor(DEFAULT_APP_LOCALE);
    return {
      state: { ...state, locale: DEFAULT_APP_LOCALE, direction },
      client,
      loadCatalog,
      ...(await loadCatalog(DEFAULT_APP_LOCALE)),
    };
  }
}

/**
 * This one method stands for the whole bridge; the others are not checked.
 */
function speaksOfLanguages(bridge: Partial<LocalizationBridge> | undefined): bridge is LocalizationBridge {
  return bridge?.getLocalizationBootstrap !== undefined;
}
