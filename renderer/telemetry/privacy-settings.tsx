/*
 * Shows the switch for usage data and, where an address is set, a link to read more. The state
 * belongs to the desktop side: useRemoteState reads it, listens for changes and sends new levels.
 * A click puts the expected level into the state at once, and a failure takes it back.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopWith } from '#shared/has-service.ts';
import { USAGE_DATA_ADDRESS } from '../preferences/deployment.ts';
import { SettingsPage, SettingsSwitchRow } from '../settings/settings-parts.tsx';
import { useRemoteState } from '../settings/use-remote-state.ts';

interface PrivacySettingsSectionProps {
  /**
   * The type demands the telemetry service, so whoever renders this has to check for it first, as
   * useTelemetry does.
   */
  readonly desktop: DesktopWith<'telemetry'>;
}

export function PrivacySettingsSection({ desktop }: PrivacySettingsSectionProps): ReactNode {
  const { t } = useLocalization();
  // Both functions are passed as they are: wrapped in new arrow functions, they would make the
  // hook read and subscribe again at every render.
  const { state, phase, run } = useRemoteState(desktop.getTelemetryState, desktop.onTelemetryStateChanged);
  // The level "basic" counts as on only when no notice is outstanding. The switch is disabled only
  // until the first answer; if that fails, it can still be used.
  return (
    <SettingsPage title={t('settings.privacy.title')} detail={t('settings.privacy.detail')}>
      <SettingsSwitchRow
        label={t('settings.privacy.productAnalyze.title')}
        detail={t('settings.privacy.productAnalyze.detail')}
        error={phase === 'failed' && t('settings.privacy.productAnalyze.error')}
        checked={state?.level === 'basic' && !state.noticeRequired}
        disabled={phase === 'busy' && state === null}
        busy={phase === 'busy'}
        onChange={(isOn) =>
          run(() => desktop.setTelemetryLevel({ level: isOn ? 'basic' : 'off' }), {
            level: isOn ? 'basic' : 'off',
          })
        }
      />
      {USAGE_DATA_ADDRESS !== null && (
        <a
          className="desktop-product-analyze-learn-more"
          href={USAGE_DATA_ADDRESS}
          target="_blank"
          rel="noreferrer"
          onClick={(event) => {
            // Else the link would also open by itself, because of its target.
            event.preventDefault();
            void desktop.openExternalUrl(event.currentTarget.href);
          }}
        >
          {t('settings.privacy.productAnalyze.learnMore')}
        </a>
      )}
    </SettingsPage>
  );
}
