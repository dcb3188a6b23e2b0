/*
 * Shows a change as two signed numbers, with one translated sentence as the tooltip and accessible
 * name of the whole.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './line-counts.css';

interface LineCountsProps {
  readonly additions: number;
  readonly deletions: number;
  /** "1.5K" in place of "1,500", and nothing in place of a zero. */
  readonly isCompact?: boolean;
}

/** How many lines a change has added and removed. */
export function LineCounts({ additions, deletions, isCompact = false }: LineCountsProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  const label = t('source-control.diff.changeStats', { additions, deletions });
  // False in the full form, which `look || undefined` below turns into no options.
  const look = isCompact && ({ notation: 'compact', maximumFractionDigits: 1 } as const);
  // The compact form drops zeros: 12 and 0 leave "+12" alone, and 0 and 0 leave an empty list, so
  // nothing is drawn. The full form keeps both.
  const counts = [
    { kind: 'add', sign: '+', count: additions },
    { kind: 'remove', sign: '−', count: deletions },
  ].filter(({ count }) => count > 0 || !isCompact);
  if (counts.length === 0) return null;
  return (
    <span className="line-counts" role="img" title={label} aria-label={label} dir="ltr">
      {counts.map(({ kind, sign, count }) => (
        <span key={kind} className={kind}>
          {sign}
          {formatNumber(count, look || undefined)}
        </span>
      ))}
    </span>
  );
}
