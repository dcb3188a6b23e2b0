import { APP_LOCALES, type AppLocale, type AppTextDirection } from '#shared/localization-contract.ts';
import manifest from '../locales/manifest.json';

export interface LocaleDescriptor {
  readonly locale: AppLocale;
  /** The language's name in itself. */
  readonly label: string;
  readonly direction: AppTextDirection;
  /** Language tags that mean exactly this locale. */
  readonly aliases: readonly string[];
  /** Any system language with the same language subtag matches. */
  readonly matchLanguage: boolean;
  /** A system language with the same language subtag matches when it is usually written in this script. */
  readonly matchScript: string | null;
  /** Only such locales can be chosen. */
  readonly productionReady: boolean;
}

interface LocaleManifest {
  version: number;
  defaultLocale: string;
  locales: readonly {
    locale: string;
    label: string;
    direction: string;
    aliases?: readonly string[];
    matchLanguage?: boolean;
    matchScript?: string;
    productionReady?: boolean;
  }[];
}

/** The last resort of every choice of a language, and the source of every message that a language lacks. */
export const DEFAULT_APP_LOCALE = 'en';

/** All languages, in the order in which they are offered. */
export const LOCALE_DESCRIPTORS = validateLocaleManifest(manifest);
export const SELECTABLE_LOCALE_DESCRIPTORS = LOCALE_DESCRIPTORS.filter(
  ({ productionReady }) => productionReady,
);

export function getLocaleDescriptor(locale: AppLocale): LocaleDescriptor {
  const descriptor = LOCALE_DESCRIPTORS.find((candidate) => candidate.locale === locale);
  if (!descriptor) throw new Error(`Unsupported app locale: ${locale}`);
  return descriptor;
}

export function validateLocaleManifest({
  version,
  defaultLocale,
  locales,
}: LocaleManifest): readonly LocaleDescriptor[] {
  if (version !== 1) throw new Error(`Unsupported locale manifest version: ${version}`);
  if (defaultLocale !== DEFAULT_APP_LOCALE) throw new Error('The final locale fallback must remain English.');
  if (locales.map(({ locale }) => locale).join() !== APP_LOCALES.join()) {
    throw new Error('Generated AppLocale values and locales/manifest.json are out of sync.');
  }
  const descriptors = locales.map((entry): LocaleDescriptor => {
    const { label, direction } = entry;
    const locale = entry.locale as AppLocale;
    if (label.trim() === '') throw new Error(`Locale ${locale} has no display label.`);
    if (direction !== 'ltr' && direction !== 'rtl') {
      throw new Error(`Locale ${locale} has an invalid text direction.`);
    }
    return Object.freeze({
      locale,
      label,
      direction,
      aliases: entry.aliases ?? [],
      matchLanguage: entry.matchLanguage ?? false,
      matchScript: entry.matchScript ?? null,
      productionReady: entry.productionReady ?? false,
    });
  });
  if (!descriptors.find(({ locale }) => locale === DEFAULT_APP_LOCALE)?.productionReady) {
    throw new Error('The final English fallback must be production-ready.');
  }
  return Object.freeze(descriptors);
}
