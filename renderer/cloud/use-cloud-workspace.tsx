import { CircleUser, Cloud as CloudIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { createCloud } from './answers/cloud.ts';
import type { CloudGit, CloudRouteId } from './dialog/cloud-page-props.ts';

const AccountSettingsSection = lazyComponent(
  async () => (await import('./session/account-settings.tsx')).AccountSettingsSection,
);
const CloudDialog = lazyComponent(async () => (await import('./dialog/cloud-dialog.tsx')).CloudDialog);
const CloudWorkspaceRow = lazyComponent(
  async () => (await import('./cloud-workspace-row.tsx')).CloudWorkspaceRow,
);

/** The account with the cloud, and the project there. Null where no cloud service is configured. */
export function useCloudWorkspace(
  { desktop, workspace, onOpenSettings }: WindowContext,
  git: CloudGit | null,
): WindowFeature | null {
  const { t } = useLocalization();
  const { enableCloudWorkspace } = usePreference(experimentalSettings);
  const cloud = useMadeFor([desktop], () =>
    hasService(desktop, 'cloud-account') ? createCloud(desktop) : null,
  );
  const [isOpen, setIsOpen] = useState(false);
  /** Null until the dialog is opened for the first time: whoever never does that is not signed in for nothing. */
  const [activeRoute, setActiveRoute] = useState<CloudRouteId | null>(null);
  const isShown = cloud !== null && git !== null && enableCloudWorkspace;
  const isUsed = isShown && activeRoute !== null;
  useEffect(() => (isUsed ? cloud.start() : undefined), [isUsed, cloud]);
  if (!cloud) return null;
  return {
    settingsRows: { experimental: <CloudWorkspaceRow /> },
    settingsSections: [
      {
        group: 'application',
        id: 'account',
        labelId: 'settings.account.title',
        icon: CircleUser,
        view: <AccountSettingsSection desktop={cloud.desktop} account={cloud.account} />,
      },
    ],
    ...(isShown && {
      navigation: [
        {
          id: 'cloud',
          icon: CloudIcon,
          label: t('shell.navigation.cloud'),
          isDialogOpen: isOpen,
          isFirst: true,
          onOpen() {
            setActiveRoute((route) => route ?? 'contents');
            setIsOpen(true);
          },
        },
      ],
      dialogs: isOpen && activeRoute !== null && (
        <CloudDialog
          cloud={cloud}
          workspace={workspace.folders[0]!.workspace}
          git={git}
          activeRoute={activeRoute}
          onSelectRoute={setActiveRoute}
          onOpenGitSettings={() => {
            setIsOpen(false);
            onOpenSettings('cloud');
          }}
          onClose={() => setIsOpen(false)}
        />
      ),
    }),
  };
}
