/*
 * Draws the figures at the head of the project overview: buttons that lead to another page, one
 * that copies the repository path, and the storage meter. They share one way to show a gap: a
 * non-breaking space while the value is loading and a dash when it is not known. None of them asks
 * for anything itself; the page hands in values and loading states.
 */
import { Check, Copy } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useCopying } from '#ui/kit/hooks/use-copying.ts';
import type { CloudFailure } from '../answers/cloud-requests.ts';
import { explainCloudFailure, formatCloudByteSize } from '../answers/cloud-texts.ts';
import type { computeCloudStorageUsage } from './storage-usage.ts';

/** Shown where something is not known. */
const NOTHING = '—';

interface CloudOverviewFactProps {
  readonly label: string;
  /**
   * Null means not known, and only then can the dash or the failure appear. A formatted 0 is a
   * value like any other.
   */
  readonly value: ReactNode;
  /** Where it leads. */
  readonly tooltip: string;
  /**
   * Blanks the box only while there is no value, so an earlier value stays visible during a
   * refresh.
   */
  readonly isLoading: boolean;
  /** Why the value is not known. */
  readonly failure: CloudFailure | null | undefined;
  readonly onClick: () => void;
}

/**
 * The failure replaces the tooltip only while the value is null. A value that is still held after
 * a failed refresh keeps the tooltip that says where the button leads.
 */
export function CloudOverviewFact(props: CloudOverviewFactProps): ReactNode {
  const { label, value, tooltip, isLoading, failure, onClick } = props;
  const { t } = useLocalization();
  return (
    <button
      type="button"
      className="cloud-overview-fact"
      aria-busy={isLoading}
      title={value === null && failure ? explainCloudFailure(failure, t) : tooltip}
      onClick={onClick}
    >
      <span>{label}</span>
      <strong>{value ?? (isLoading ? '\u00a0' : NOTHING)}</strong>
    </button>
  );
}

interface CloudRepositoryPathFactProps {
  /** Empty where the project has no repository. */
  readonly address: string | null;
  readonly isLoading: boolean;
}

/**
 * Shows the address without its http or https prefix but copies it whole. Null and an empty
 * address both disable the button.
 */
export function CloudRepositoryPathFact({ address, isLoading }: CloudRepositoryPathFactProps): ReactNode {
  const { t } = useLocalization();
  const { isCopied, copy } = useCopying();
  const Icon = isCopied ? Check : Copy;

  return (
    <button
      type="button"
      className="cloud-overview-fact"
      aria-busy={isLoading}
      disabled={!address}
      title={address ?? undefined}
      onClick={() => copy(address ?? '')}
    >
      <span>{t('cloud.common.path')}</span>
      <strong>
        {address ? (
          <>
            <code dir="ltr">{address.replace(/^https?:\/\//, '')}</code>
            <Icon
              size={13}
              strokeWidth={1.75}
              role="img"
              aria-label={isCopied ? t('common.action.copied') : t('cloud.overview.copyPath')}
            />
          </>
        ) : isLoading ? (
          '\u00a0'
        ) : (
          NOTHING
        )}
      </strong>
    </button>
  );
}

interface CloudStorageMeterProps {
  readonly usage: ReturnType<typeof computeCloudStorageUsage>;
  readonly isLoading: boolean;
}

export function CloudStorageMeter({ usage, isLoading }: CloudStorageMeterProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  const { bytes, limitBytes, percent, isLowerBound } = usage;
  // The plus marks a sum that leaves something out, such as 30 bytes of files beside a folder
  // whose content is not counted. Unknown bytes give the bare dash, even where isLowerBound is
  // set.
  const size =
    bytes === null ? NOTHING : formatCloudByteSize(bytes, formatNumber) + (isLowerBound ? '+' : '');
  const limit =
    limitBytes && t('cloud.billing.storageLimit', { limit: formatCloudByteSize(limitBytes, formatNumber) });
  // Serves as the tooltip and as the spoken text of the bar, so that both tell the size together
  // with the limit. Without a limit it is the size alone.
  const whole = limit ? `${size} ${limit}` : size;
  return (
    <div className="cloud-overview-fact" aria-busy={isLoading} title={isLoading ? undefined : whole}>
      <span>{t('cloud.billing.storage')}</span>
      <strong>
        {isLoading ? '\u00a0' : size}
        {!isLoading && limit && <small>{limit}</small>}
      </strong>
      {percent !== null && (
        <div
          className="cloud-storage-meter"
          role="progressbar"
          aria-label={t('cloud.billing.storageUsage')}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={Math.round(percent)}
          aria-valuetext={whole}
        >
          <i style={{ inlineSize: `${percent}%` }} />
        </div>
      )}
    </div>
  );
}
