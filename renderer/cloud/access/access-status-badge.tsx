/*
 * Turns the status of an access into a coloured badge: "ready" is a success whatever its code, an
 * empty or "off" code or the kind "missing" is neutral, and the rest is a warning.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { StatusBadge } from '#ui/kit/controls/status-badge.tsx';
import { formatCloudStatusLabel } from '../answers/cloud-texts.ts';
import type { CloudAccessStatus } from './access-model.ts';

export function CloudAccessStatusBadge({ status }: { readonly status: CloudAccessStatus }): ReactNode {
  const { t } = useLocalization();
  const { kind, code } = status;
  const isOff = code === '' || code === 'off' || kind === 'missing';
  return (
    <StatusBadge tone={kind === 'ready' ? 'success' : isOff ? 'neutral' : 'warning'}>
      {formatCloudStatusLabel(code || 'off', t)}
    </StatusBadge>
  );
}
