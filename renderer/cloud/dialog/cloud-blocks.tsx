import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import './cloud-blocks.css';

interface CloudSectionProps {
  readonly title: string;
  readonly count?: number;
  /** Stands at the end of the heading. */
  readonly action?: ReactNode;
  readonly children: ReactNode;
}

/**
 * A part of a page that has a heading of its own.
 *
 * @public for the pages of the cloud
 */
export function CloudSection({ title, count, action, children }: CloudSectionProps): ReactNode {
  return (
    <section className="cloud-section">
      <header>
        <h3>{title}</h3>
        {count !== undefined && <small>{count}</small>}
        {action}
      </header>
      {children}
    </section>
  );
}

interface CloudCommandBlockProps {
  readonly label: string;
  /** What is copied. */
  readonly value: string;
  /** What is seen, where the value holds a secret. */
  readonly shown?: string;
  /** It would not work yet. */
  readonly disabled?: boolean;
}

/**
 * Something to paste elsewhere, such as commands for a terminal.
 *
 * @public for the pages of access
 */
export function CloudCommandBlock({
  label,
  value,
  shown = value,
  disabled = false,
}: CloudCommandBlockProps): ReactNode {
  const { t } = useLocalization();
  return (
    <figure className="cloud-command-block" data-disabled={disabled || undefined}>
      <figcaption>
        {label}
        {!disabled && <CopyButton label={t('cloud.common.copyValue', { value: label })} text={value} />}
      </figcaption>
      <pre dir="ltr">{shown}</pre>
    </figure>
  );
}
