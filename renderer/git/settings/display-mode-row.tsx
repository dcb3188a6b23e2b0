/*
 * Shows the preference `gitDisplayMode` as a switch: on is "simple", off is "professional". The
 * row keeps no state of its own; it reads the preference and writes each change straight back to
 * it.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { usePreference } from '../../preferences/preference.ts';
import { SettingsSwitchRow } from '../../settings/settings-parts.tsx';
import { gitDisplayMode } from '../display-mode.ts';

export function DisplayModeRow(): ReactNode {
  const { t } = useLocalization();
  const { mode } = usePreference(gitDisplayMode);
  return (
    <SettingsSwitchRow
      label={t('settings.gitDisplay.title')}
      detail={t('settings.gitDisplay.detail')}
      checked={mode === 'simple'}
      onChange={(isSimple) => gitDisplayMode.set({ mode: isSimple ? 'simple' : 'professional' })}
    />
  );
}
