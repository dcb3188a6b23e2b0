import type { AppLanguagePreference, LocaleState } from './localization-contract.ts';
import type { Unsubscribe } from './unsubscribe.ts';

/** The language of the interface, which the main process decides for all windows. */
export interface LocalizationBridge {
  getLocalizationBootstrap(): Promise<LocaleState>;
  setLanguagePreference(preference: AppLanguagePreference): Promise<LocaleState>;
  onLocaleChanged(listener: (state: LocaleState) => void): Unsubscribe;
}
