/*
 * Shows a small button beside a cell whose text refers to something, and opens it on a click. The
 * label, the icon and whether the button can be pressed follow from the kind of reference and from
 * what the navigation allows. Opening is a function of its own, so that it can be called without
 * the button.
 */
import { Link, Unlink } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DocumentNavigationPort } from '../../documents/links/document-navigation.ts';

export type DocumentReference = NonNullable<ReturnType<DocumentNavigationPort['resolveReference']>>;

interface CsvCellReferenceProps {
  readonly reference: DocumentReference;
  readonly navigation: DocumentNavigationPort;
}

/** Opens what a cell names; its text can be written in as any other. */
export function CsvCellReference({ reference, navigation }: CsvCellReferenceProps): ReactNode {
  // Stands before the early return, since hooks must run in the same order at each render.
  const { t } = useLocalization();
  if (reference.kind === 'denied') return null;
  const target = bidiIsolate(
    reference.kind === 'external' ? reference.href : (reference.path ?? reference.target),
  );
  const isMissing = reference.kind === 'workspace' && reference.status === 'missing';
  // A missing target is not even asked about; the button stays, but disabled and with the broken
  // link.
  const canOpen = !isMissing && navigation.canOpenReference(reference);
  const label = canOpen
    ? t('editor.csv.reference.open', { target })
    : t('editor.csv.reference.unavailable', { target });
  const Icon = isMissing ? Unlink : Link;
  return (
    <button
      type="button"
      className="csv-table-editor__reference-action"
      tabIndex={-1} // Ctrl and Enter do the same in the cell
      title={label}
      aria-label={label}
      disabled={!canOpen}
      onMouseDown={(event) => event.preventDefault()} // whoever writes goes on
      onClick={() => openCsvReference(navigation, reference)}
    >
      <Icon size={13} strokeWidth={1.8} aria-hidden />
    </button>
  );
}

export function openCsvReference(navigation: DocumentNavigationPort, reference: DocumentReference): void {
  // Promise.try also turns an error thrown at once into a rejection, so either kind of failure
  // ends in the console and not in the caller.
  Promise.try(() => navigation.openReference(reference)).catch((error: unknown) =>
    console.warn('Unable to open CSV document reference:', error),
  );
}
