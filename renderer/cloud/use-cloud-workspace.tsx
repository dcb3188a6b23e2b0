/*
 * Brings the cloud into a window: the account section and an experimental row in the settings,
 * and, if allowed, a navigation entry with its dialog. One cloud object is made for the desktop
 * and shared by settings and dialog, so both follow the same account. Whether the dialog is open,
 * and at which route, is kept in the cloudDialog store, which this hook reads and updates.
 */
import { CircleUser, Cloud as CloudIcon } from 'lucide-react';
import { useEffect } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';
import { createCloud } from './answers/cloud.ts';
import { cloudDialog, openCloudDialog } from './cloud-dialog-state.ts';
import type { CloudGit } from './dialog/cloud-page-props.ts';

const AccountSettingsSection = lazyComponent(
  async () => (await import('./session/account-settings.tsx')).AccountSettingsSection,
);
const CloudDialog = lazyComponent(async () => (await import('./dialog/cloud-dialog.tsx')).CloudDialog);
const CloudWorkspaceRow = lazyComponent(
  async () => (await import('./cloud-workspace-row.tsx')).CloudWorkspaceRow,
);

/**
 * Both results of the hook use it, so the section keeps its id and group with or without the
 * service.
 */
const ACCOUNT = {
  group: 'application',
  id: 'account',
  labelId: 'settings.account.title',
  icon: CircleUser,
} as const;

/** The account with the cloud, and the project there. Where no cloud service is configured, the settings say so. */
export function useCloudWorkspace(
  { desktop, workspace, onOpenSettings }: WindowContext,
  git: CloudGit | null,
): WindowFeature {
  const { t } = useLocalization();
  const { enableCloudWorkspace } = usePreference(experimentalSettings);
  const cloud = useMadeFor([desktop], () =>
    hasService(desktop, 'cloud-account') ? createCloud(desktop) : null,
  );
  const { isOpen, route } = useStoreState(cloudDialog);
  // Service, git and the experimental setting are all needed for the navigation entry and the
  // dialog. The account section needs only the service.
  const isShown = cloud !== null && git !== null && enableCloudWorkspace;
  // Goes by the route and not by isOpen: closing the dialog leaves the route as it is, so the
  // cloud isn't stopped and started each time.
  const isUsed = isShown && route !== null;
  const canPublish = isShown && cloud.publishing !== null;
  useEffect(() => cloudDialog.set({ canPublish }), [canPublish]);
  // What start() returns becomes the cleanup of the effect, run when the cloud is no longer used
  // or is replaced.
  useEffect(() => (isUsed ? cloud.start() : undefined), [isUsed, cloud]);
  // Must stay below the hooks, which React needs in the same order on every render.
  if (!cloud) return { settingsSections: [{ ...ACCOUNT, disabled: true, view: null }] };
  return {
    settingsRows: { experimental: { cloudWorkspace: <CloudWorkspaceRow /> } },
    settingsSections: [
      {
        ...ACCOUNT,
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
          onOpen: () => openCloudDialog(),
        },
      ],
      dialogs: isOpen && route !== null && (
        <CloudDialog
          cloud={cloud}
          workspace={workspace.folders[0]!.workspace}
          git={git}
          activeRoute={route}
          onSelectRoute={openCloudDialog}
          onOpenGitSettings={() => {
            cloudDialog.set({ isOpen: false });
            onOpenSettings('cloud');
          }}
          onClose={() => cloudDialog.set({ isOpen: false })}
        />
      ),
    }),
  };
}
