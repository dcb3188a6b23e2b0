/*
 * Shows the question about usage data while the remote telemetry state says that a notice is
 * required, and sends the chosen level back through the bridge. The note goes only when that state
 * changes, so a failed save leaves it open with an alert and the buttons ready for another try.
 */
import { useState, type MouseEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopTelemetryLevel } from '#shared/telemetry/telemetry-contract.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { USAGE_DATA_ADDRESS } from '../../preferences/deployment.ts';
import { useRemoteState } from '../../settings/use-remote-state.ts';

interface HomeTelemetryDisclosureProps {
  readonly desktop: DesktopWith<'telemetry'>;
  /** False while the intro plays. */
  readonly ready: boolean;
}

/** Asks once whether usage data may be sent. Nothing is sent before the answer. */
export function HomeTelemetryDisclosure({ desktop, ready }: HomeTelemetryDisclosureProps): ReactNode {
  const { t } = useLocalization();
  const { state, phase, run } = useRemoteState(desktop.getTelemetryState, desktop.onTelemetryStateChanged);
  // False while the state is still unknown, so the question does not flash up during loading.
  const isDue = state?.noticeRequired === true;
  // Its place stays when it goes: nothing must move under the pointer.
  const [hasPlace, setHasPlace] = useState(false);
  // Sets state during render, which React allows behind such a condition: once hasPlace is true
  // the branch is not taken again, so it cannot loop.
  if (isDue && !hasPlace) setHasPlace(true);
  if (!hasPlace) return null;

  // Returns a click handler for the level; the call through run is what feeds phase.
  const answer = (level: DesktopTelemetryLevel) => () => run(() => desktop.setTelemetryLevel({ level }));
  const openOutside = (event: MouseEvent<HTMLAnchorElement>): void => {
    // Keeps the window from following the link itself, as the address goes to the bridge instead.
    event.preventDefault();
    void desktop.openExternalUrl(event.currentTarget.href);
  };
  return (
    <div
      className="onboarding-telemetry"
      role="note"
      data-onboarding-telemetry-disclosure
      style={{ visibility: ready && isDue ? 'visible' : 'hidden' }}
    >
      <p>
        {t('onboarding.telemetry.notice')}{' '}
        {USAGE_DATA_ADDRESS !== null && (
          <a href={USAGE_DATA_ADDRESS} target="_blank" rel="noreferrer" onClick={openOutside}>
            {t('onboarding.telemetry.learnMore')}
          </a>
        )}
      </p>
      <Button isCompact onClick={answer('off')}>
        {t('onboarding.telemetry.refuse')}
      </Button>
      <Button isCompact onClick={answer('basic')}>
        {t('onboarding.telemetry.allow')}
      </Button>
      {phase === 'failed' && <p role="alert">{t('settings.privacy.productAnalyze.error')}</p>}
    </div>
  );
}
