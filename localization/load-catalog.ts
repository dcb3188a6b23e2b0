import type { AppLocale } from '#shared/localization-contract.ts';
import { DEFAULT_APP_LOCALE } from './locale-manifest.ts';
import type { LocaleCatalog } from './message-catalog.ts';

export interface LocaleCatalogBundle {
  readonly catalog: LocaleCatalog;
  /** The English messages, for those that the catalog lacks. */
  readonly fallbackCatalog: LocaleCatalog;
}

export type LocaleCatalogLoader = (locale: AppLocale) => Promise<LocaleCatalogBundle>;

/** One module for each language, loaded when it is first needed. */
const CATALOG_MODULES: Record<AppLocale, () => Promise<{ default: LocaleCatalog }>> = {
  en: () => import('./catalogs/en.ts'),
  es: () => import('./catalogs/es.ts'),
  'pt-BR': () => import('./catalogs/pt-BR.ts'),
  fr: () => import('./catalogs/fr.ts'),
  de: () => import('./catalogs/de.ts'),
  ja: () => import('./catalogs/ja.ts'),
  ko: () => import('./catalogs/ko.ts'),
  'zh-Hans': () => import('./catalogs/zh-Hans.ts'),
};

export async function loadCatalog(locale: AppLocale): Promise<LocaleCatalogBundle> {
  const [own, english] = await Promise.all([
    CATALOG_MODULES[locale](),
    CATALOG_MODULES[DEFAULT_APP_LOCALE](),
  ]);
  return { catalog: own.default, fallbackCatalog: english.default };
}
