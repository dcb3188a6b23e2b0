import type { AppLanguagePreference, AppLocale, LocaleState } from '#shared/localization-contract.ts';
import {
  DEFAULT_APP_LOCALE,
  getLocaleDescriptor,
  SELECTABLE_LOCALE_DESCRIPTORS,
  type LocaleDescriptor,
} from './locale-manifest.ts';

function isSelectableAppLocale(value: unknown): value is AppLocale {
  return SELECTABLE_LOCALE_DESCRIPTORS.some(({ locale }) => locale === value);
}

export function isSelectableAppLanguagePreference(value: unknown): value is AppLanguagePreference {
  return value === 'system' || isSelectableAppLocale(value);
}

/** The language in force for a stored preference, which may be anything, and the languages of the system. */
export function resolveLocaleState(preference: unknown, systemLanguages: readonly string[]): LocaleState {
  const known = isSelectableAppLanguagePreference(preference) ? preference : 'system';
  const languages = normalizeSystemLanguages(systemLanguages);
  const locale = known === 'system' ? resolveSystemLocale(languages) : known;
  return Object.freeze({
    preference: known,
    locale,
    direction: getLocaleDescriptor(locale).direction,
    systemLanguages: languages,
  });
}

/** The system's order decides first: a language that matches roughly wins over a later one that matches exactly. */
export function resolveSystemLocale(systemLanguages: readonly string[]): AppLocale {
  for (const language of normalizeSystemLanguages(systemLanguages)) {
    const descriptor =
      SELECTABLE_LOCALE_DESCRIPTORS.find(({ locale, aliases }) => [locale, ...aliases].includes(language)) ??
      SELECTABLE_LOCALE_DESCRIPTORS.find((candidate) => isReadableBySpeakersOf(language, candidate));
    if (descriptor) return descriptor.locale;
  }
  return DEFAULT_APP_LOCALE;
}

function isReadableBySpeakersOf(tag: string, { locale, matchLanguage, matchScript }: LocaleDescriptor) {
  const { language, script } = new Intl.Locale(tag).maximize();
  return language === new Intl.Locale(locale).language && (matchLanguage || script === matchScript);
}

/** Canonical tags without repeats; what is no language tag is left out. */
function normalizeSystemLanguages(languages: readonly string[]): readonly string[] {
  return Object.freeze([...new Set(languages.flatMap((tag) => canonicalizeLanguageTag(tag) ?? []))]);
}

/** Null for what is no language tag. */
function canonicalizeLanguageTag(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  try {
    return Intl.getCanonicalLocales(value.trim())[0] ?? null;
  } catch {
    return null;
  }
}
