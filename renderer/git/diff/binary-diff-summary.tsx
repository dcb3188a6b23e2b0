/*
 * Draws the panel for a changed file whose content is not compared: its format, the size before
 * and after, why a side could not be read, and a button to open it. One pair of revisions feeds
 * both the list of sizes and the notes below it, so without a pair just the label, the explanation
 * and the button are left.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { LocaleFormatters } from '#localization/locale-formatters.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { GitIssuedRevisionPair } from '#shared/git/git-revision.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import './binary-diff-summary.css';

interface BinaryDiffSummaryProps {
  readonly revisionPair: GitIssuedRevisionPair | null;
  /** What kind of file it is. */
  readonly formatLabel: string;
  /**
   * Left out, no button is drawn.
   */
  readonly onOpenFile?: (() => void) | undefined;
}

/** For a file that cannot be compared by its text. */
export function BinaryDiffSummary({
  revisionPair,
  formatLabel,
  onOpenFile,
}: BinaryDiffSummaryProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  // The literal names serve as React keys and as the last part of the message keys, so renaming
  // one needs a matching message. An unavailable side gets its own note below only when its size
  // is null; with a known size, the size alone is shown.
  const sides =
    revisionPair &&
    ([
      ['before', revisionPair.before],
      ['after', revisionPair.after],
    ] as const);
  return (
    <div className="binary-diff">
      <h4 dir="auto">{formatLabel}</h4>
      <p>{t('source-control.diff.binary.noSemanticDiff')}</p>
      {sides && (
        <dl aria-label={t('source-control.diff.binary.revisionMetadata')}>
          {sides.map(([name, side]) => (
            <div key={name}>
              <dt>{t(`source-control.diff.binary.${name}`)}</dt>
              <dd>{formatRevisionSize(side.kind === 'missing' ? null : side.size, formatNumber, t)}</dd>
            </div>
          ))}
        </dl>
      )}
      {sides?.map(
        ([name, side]) =>
          side.kind === 'unavailable' &&
          side.size === null && (
            <p key={name}>
              {t('source-control.diff.binary.revisionUnavailableDetail', {
                detail: bidiIsolate(side.message),
              })}
            </p>
          ),
      )}
      {onOpenFile && <Button onClick={onOpenFile}>{t('source-control.diff.binary.openCurrentFile')}</Button>}
    </div>
  );
}

/**
 * Null covers a side that is missing as well as one whose size is unknown, and both read as
 * unavailable.
 */
function formatRevisionSize(
  size: number | null,
  formatNumber: LocaleFormatters['formatNumber'],
  t: MessageFormatter,
): string {
  if (size === null) return t('source-control.diff.binary.unavailable');
  // Units step by 1024 and end at megabytes: 1023 stays in bytes, 1536 becomes 1.5 kilobytes, and
  // 3 * 1024 ** 3 becomes 3072 megabytes.
  const [value, unit] =
    size < 1024
      ? [size, 'byte']
      : size < 1024 ** 2
        ? [size / 1024, 'kilobyte']
        : [size / 1024 ** 2, 'megabyte'];
  return formatNumber(value, { style: 'unit', unit, unitDisplay: 'short', maximumFractionDigits: 1 });
}
