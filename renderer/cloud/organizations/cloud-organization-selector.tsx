/*
 * Draws a drop-down from the result of useCloudOrganizations, which it takes whole as its props,
 * and reports the chosen id through selectOrganization. The empty option stands in while no
 * organization is settled.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Select } from '#ui/kit/controls/field.tsx';
import type { useCloudOrganizations } from './use-cloud-organizations.ts';

/** Shows where there is a choice. */
export function CloudOrganizationSelector({
  answer,
  organization,
  selectOrganization,
}: ReturnType<typeof useCloudOrganizations>): ReactNode {
  const { t } = useLocalization();
  // Covers a list that is not known yet, too. A single organization is picked by the hook itself.
  if (!answer.value || answer.value.length < 2) return null;
  return (
    <Select
      aria-label={t('cloud.organization.selectLabel')}
      value={organization?.id ?? ''}
      onChange={(event) => selectOrganization(event.target.value)}
    >
      <option value="" disabled>
        {t('cloud.organization.selectPlaceholder')}
      </option>
      {answer.value.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </Select>
  );
}
