import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { formatCloudRelativeTime } from './cloud-texts.ts';

/** Such as "2 hours ago", with the whole date for the pointer. A dash where nobody knows. */
export function CloudTime({ time }: { readonly time: string | number | null }): ReactNode {
  const localization = useLocalization();
  const text = formatCloudRelativeTime(time ?? '', localization);
  if (time === null || text === '') return <time>—</time>;
  return (
    <time
      dateTime={new Date(time).toISOString()}
      // Made when somebody wants it: the first date of a page costs more than the whole page.
      onPointerEnter={({ currentTarget }) => {
        currentTarget.title = localization.formatDate(time, { dateStyle: 'long', timeStyle: 'short' });
      }}
    >
      {text}
    </time>
  );
}
