/*
 * Draws the publishing steps as an ordered list, in which a single index decides how an entry
 * looks: the ones before it are ticked, the one at it gets a loader and a clock, and the later
 * ones show their number. It holds no state of its own. Step and start time come in as props, so a
 * new step simply redraws the list.
 */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { ElapsedTime } from '#ui/kit/controls/elapsed-time.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import './cloud-publish.css';
import { PUBLISH_STEPS } from './publish-steps.ts';

/** A short step needs no clock. */
const CLOCK_FROM_MS = 3000;

interface CloudPublishProgressProps {
  /** The one that runs; behind the last one, all are done. */
  readonly step: number;
  /**
   * When the current step began, in milliseconds as Date.now() gives them. The clock counts from
   * here and not from the start of the whole publishing.
   */
  readonly since: number;
}

export function CloudPublishProgress({ step, since }: CloudPublishProgressProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  return (
    <>
      <ol className="cloud-publish-steps" aria-label={t('cloud.initialize.progress.stepsLabel')}>
        {PUBLISH_STEPS.map((id, index) => {
          // With step 5, the length of PUBLISH_STEPS, no index matches: all entries are ticked,
          // and no loader or clock is left.
          const isCurrent = index === step;
          const label = t(`cloud.initialize.progress.step.${id}`);
          return (
            <li
              key={id}
              className={joinClassNames(isCurrent && 'is-current', index < step && 'is-done')}
              aria-current={isCurrent ? 'step' : undefined}
            >
              {index < step ? (
                <Check size={14} strokeWidth={1.75} aria-hidden />
              ) : isCurrent ? (
                <PulseGridLoader size="xs" ariaHidden />
              ) : (
                <span aria-hidden>{formatNumber(index + 1)}</span>
              )}
              {isCurrent ? <span role="status">{label}</span> : <span>{label}</span>}
              {isCurrent && <ElapsedTime since={since} shownFromMs={CLOCK_FROM_MS} />}
            </li>
          );
        })}
      </ol>
      <small>{t('cloud.initialize.progress.keepOpen')}</small>
    </>
  );
}
