/*
 * Draws two switches for the experimental settings of the cloud workspace and cloud automation,
 * each of which shows the current preference and passes its own key alone when it is flipped.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { SettingsSwitchRow } from '../settings/settings-parts.tsx';

export function CloudWorkspaceRow(): ReactNode {
  const { t } = useLocalization();
  // The switches hold no state here: what they show comes from the preference, so it has to change
  // before a flip is seen.
  const { enableCloudWorkspace, enableCloudAutomation } = usePreference(experimentalSettings);
  return (
    <>
      <SettingsSwitchRow
        label={t('settings.experimental.cloudWorkspace.title')}
        detail={t('settings.experimental.cloudWorkspace.detail')}
        checked={enableCloudWorkspace}
        onChange={(checked) => experimentalSettings.set({ enableCloudWorkspace: checked })}
      />
      <SettingsSwitchRow
        label={t('settings.experimental.cloudAutomation.title')}
        detail={t('settings.experimental.cloudAutomation.detail')}
        checked={enableCloudAutomation}
        onChange={(checked) => experimentalSettings.set({ enableCloudAutomation: checked })}
      />
    </>
  );
}
