import { useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { TelemetryState } from '#shared/desktop/telemetry-state.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { USAGE_DATA_ADDRESS } from '../../preferences/deployment.ts';

interface HomeTelemetryDisclosureProps {
  readonly desktop: DesktopWith<'telemetry'>;
  /** False while the intro plays. */
  readonly ready: boolean;
}

/** Tells once that usage data is collected. The notice stays as long as the screen does. */
export function HomeTelemetryDisclosure({ desktop, ready }: HomeTelemetryDisclosureProps): ReactNode {
  const { getTelemetryState, onTelemetryStateChanged, markTelemetryNoticeSeen } = desktop;
  const { t } = useLocalization();
  const [state, setState] = useState<TelemetryState | null>(null);
  const [isShowing, setIsShowing] = useState(false);
  const isDue = ready && state?.noticeRequired === true;
  if (isDue && !isShowing) setIsShowing(true);

  useEffect(() => {
    let left = false;
    getTelemetryState().then(
      (read) => !left && setState(read),
      () => {}, // then there is no notice
    );
    const unsubscribe = onTelemetryStateChanged(setState);
    return () => {
      left = true;
      unsubscribe();
    };
  }, [getTelemetryState, onTelemetryStateChanged]);
  useEffect(() => {
    if (isShowing) markTelemetryNoticeSeen().then(setState, () => {}); // it will be shown again
  }, [isShowing, markTelemetryNoticeSeen]);

  const openOutside = (event: MouseEvent<HTMLAnchorElement>): void => {
    event.preventDefault();
    void desktop.openExternalUrl(event.currentTarget.href);
  };
  return (
    ready &&
    isShowing && (
      <p className="onboarding-telemetry" role="note" data-onboarding-telemetry-disclosure>
        {t('onboarding.telemetry.notice')}{' '}
        {USAGE_DATA_ADDRESS !== null && (
          <a href={USAGE_DATA_ADDRESS} target="_blank" rel="noreferrer" onClick={openOutside}>
            {t('onboarding.telemetry.learnMore')}
          </a>
        )}
      </p>
    )
  );
}
