/*
 * Ties the page's language calls to their channels: the bootstrap is asked for without a payload,
 * the preference goes as given, and a change listener that is no function is ignored.
 */
import type { LocalizationBridge } from '#shared/localization-bridge.ts';
import type { MemberForms } from './member-forms.ts';

export function localizationMembers({
  request,
  inquiry,
  guardedSubscription,
}: MemberForms): LocalizationBridge {
  return {
    getLocalizationBootstrap: inquiry('localization:get-bootstrap'),
    setLanguagePreference: request('localization:set-language-preference'),
    onLocaleChanged: guardedSubscription('localization:changed'),
  };
}
