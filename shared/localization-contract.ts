/** The languages of the interface, in the order in which they are offered. */
export const APP_LOCALES = ['en', 'es', 'pt-BR', 'fr', 'de', 'ja', 'ko', 'zh-Hans'] as const;
export type AppLocale = (typeof APP_LOCALES)[number];

/** "system" follows the languages of the operating system. */
export type AppLanguagePreference = 'system' | AppLocale;

export type AppTextDirection = 'ltr' | 'rtl';

/** The language in force, which the main process decides for all windows. */
export interface LocaleState {
  readonly preference: AppLanguagePreference;
  readonly locale: AppLocale;
  readonly direction: AppTextDirection;
  /** Canonical language tags, best first; also there when the preference names a language. */
  readonly systemLanguages: readonly string[];
}
