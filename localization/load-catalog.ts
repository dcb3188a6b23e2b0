import type { AppLocale } from '#shared/localization-contract.ts';
import english from './catalogs/en.ts';
import type { LocaleCatalog } from './message-catalog.ts';

export interface LocaleCatalogBundle {
  readonly catalog: LocaleCatalog;
  /** The English messages, for those that the catalog lacks. */
  readonly fallbackCatalog: LocaleCatalog;
}

export type LocaleCatalogLoader = (locale: AppLocale) => Promise<LocaleCatalogBundle>;

/** One module for each other language, loaded when it is first needed. */
const CATALOG_MODULES: Record<Exclude<AppLocale, 'en'>, () => Promise<{ default: LocaleCatalog }>> = {
  es: () => import('./catalogs/es.ts'),
  'pt-BR': () => import('./catalogs/pt-BR.ts'),
  fr: () => import('./catalogs/fr.ts'),
  de: () => import('./catalogs/de.ts'),
  ja: () => import('./catalogs/ja.ts'),
  ko: () => import('./catalogs/ko.ts'),
  'zh-Hans': () => import('./catalogs/zh-Hans.ts'),
};

export async function loadCatalog(locale: AppLocale): Promise<LocaleCatalogBundle> {
  const catalog = locale === 'en' ? english : (await CATALOG_MODULES[locale]()).default;
  return { catalog, fallbackCatalog: english };
}
