/*
 * Adds the account section to the settings of a window whose desktop has the cloud account
 * service. One store is made for the desktop and handed to the section, whose code is imported
 * separately.
 */
import { CircleUser } from 'lucide-react';
import { hasService } from '#shared/has-service.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { createCloudAccountStore } from './cloud-account-store.ts';

const AccountSettingsSection = lazyComponent(
  async () => (await import('./account-settings.tsx')).AccountSettingsSection,
);

/** The account with the cloud. Null where no cloud service is configured. */
export function useCloudAccount({ desktop }: WindowContext): WindowFeature | null {
  const account = useMadeFor([desktop], () =>
    hasService(desktop, 'cloud-account') ? createCloudAccountStore(desktop) : null,
  );
  // The service is asked for again because the check inside the callback above doesn't narrow the
  // type of desktop out here.
  if (!account || !hasService(desktop, 'cloud-account')) return null;
  return {
    settingsSections: [
      {
        group: 'application',
        id: 'account',
        labelId: 'settings.account.title',
        icon: CircleUser,
        view: <AccountSettingsSection desktop={desktop} account={account} />,
      },
    ],
  };
}
