/*
 * Shows a single value as a captioned block to copy from; the text on show may differ from the
 * copied one, as `shown` merely defaults to `value`. When disabled, the copy button is left out
 * and the text stays readable.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { CopyButton } from '#ui/kit/controls/copy-button.tsx';
import type { CloudAccessCommand } from './access-model.ts';
import './cloud-command-block.css';

/** Something to paste elsewhere, such as commands for a terminal. */
export function CloudCommandBlock({
  id,
  value,
  shown = value,
  disabled = false,
}: CloudAccessCommand): ReactNode {
  const { t } = useLocalization();
  const label = t(`cloud.access.command.${id}`);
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
