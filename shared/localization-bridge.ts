import { inquiry, request, subscription, type MembersOf } from './bridge-member.ts';
import type { AppLanguagePreference, LocaleState } from './localization-contract.ts';

/** The language of the interface, which the main process decides for all windows. */
export const localizationBridge = {
  getLocalizationBootstrap: inquiry<LocaleState>('localization:get-bootstrap'),
  setLanguagePreference: request<AppLanguagePreference, LocaleState>('localization:set-language-preference'),
  onLocaleChanged: subscription<LocaleState>('localization:changed'),
};

export type LocalizationBridge = MembersOf<typeof localizationBridge>;
