import {
  Bot,
  CircleUser,
  Files,
  FlaskConical,
  Folder,
  GitBranch,
  Palette,
  Plug,
  Shield,
  SlidersHorizontal,
  Type,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { ModelConnectionsSettingsView } from '../agents/models/model-connections-settings.tsx';
import type { WindowFeatures } from '../workbench/window-features.tsx';
import type { TitlebarActionName } from '../window/titlebar/titlebar-actions.tsx';
import { AccountSettingsSection } from './account-settings.tsx';
import { AutoCommitSettings } from '../git/auto-commit/auto-commit-settings.tsx';
import { useAppearanceChoices } from '../appearance/appearance-choices.ts';
import { AppearanceSettingsSection } from './appearance-settings.tsx';
import { hasMembers } from './desktop-members.ts';
import { ExperimentalSettingsSection } from './experimental-settings-page.tsx';
import { FilesSettingsSection } from './files-settings.tsx';
import { GeneralSettingsSection } from './general-settings.tsx';
import { GitCloudSettingsSection } from './git-cloud-settings.tsx';
import { LocalAgentHooksSection } from './local-agent-hooks-settings.tsx';
import { LocalProjectSettingsSection } from './local-project-settings.tsx';
import { PrivacySettingsSection } from './privacy-settings.tsx';
import { TypographySettingsView } from './typography-settings.tsx';

export interface SettingsContext {
  readonly desktop: DesktopBridge;
  /** Those that the window shows, at least one. */
  readonly projects: readonly Workspace[];
  readonly onUnlinkWorkspace: (folderPath: string) => Promise<void>;
  readonly titlebarActions: readonly TitlebarActionName[];
  readonly features: WindowFeatures;
}

export interface SettingsSection {
  readonly id: string;
  readonly labelId: PageMessageId;
  /** Shown in place of the label. */
  readonly name?: string;
  readonly icon: LucideIcon;
  /** Listed, but it cannot be opened. */
  readonly disabled?: boolean;
  readonly view: ReactNode;
}

export interface SettingsSectionGroup {
  readonly id: string;
  readonly labelId: PageMessageId;
  readonly items: readonly SettingsSection[];
}

/** All pages of the settings, in the order of the navigation. */
export function getSettingsSectionGroups({
  desktop,
  projects,
  onUnlinkWorkspace,
  titlebarActions,
  features,
}: SettingsContext): readonly SettingsSectionGroup[] {
  const { updates, cloud, git, agentSetup } = features;
  const cloudEnabled = cloud?.enabled ?? false;
  const groups: readonly SettingsSectionGroup[] = [
    {
      id: 'application',
      labelId: 'settings.group.application',
      items: listShown([
        {
          id: 'general',
          labelId: 'settings.general.title',
          icon: SlidersHorizontal,
          view: (
            <GeneralSettingsSection
              desktop={desktop}
              updates={updates?.settingsRows}
              titlebarActions={titlebarActions}
            />
          ),
        },
        {
          id: 'appearance',
          labelId: 'settings.appearance.title',
          icon: Palette,
          view: <AppearanceSettingsSection />,
        },
        { id: 'typography', labelId: 'settings.typography.title', icon: Type, view: <TypographySection /> },
        { id: 'files', labelId: 'settings.files.title', icon: Files, view: <FilesSettingsSection /> },
        {
          id: 'experimental',
          labelId: 'settings.experimental.title',
          icon: FlaskConical,
          view: <ExperimentalSettingsSection desktop={desktop} />,
        },
        hasMembers(desktop, 'getTelemetryState', 'onTelemetryStateChanged', 'setTelemetryLevel') && {
          id: 'privacy',
          labelId: 'settings.privacy.title',
          icon: Shield,
          view: <PrivacySettingsSection desktop={desktop} />,
        },
        cloud && {
          id: 'account',
          labelId: 'settings.account.title',
          icon: CircleUser,
          disabled: !cloudEnabled,
          view: <AccountSettingsSection account={cloud.account} />,
        },
      ]),
    },
    {
      id: 'agents',
      labelId: 'settings.group.agents',
      items: listShown([
        hasMembers(
          desktop,
          'getAgentActivityEnrollment',
          'setAgentActivityEnrollment',
          'discoverLocalAgentInstallations',
        ) && {
          id: 'agents',
          labelId: 'settings.localAgentHooks.title',
          icon: Bot,
          view: <LocalAgentHooksSection desktop={desktop} agentSetup={agentSetup} />,
        },
        hasMembers(desktop, 'modelConnections') && {
          id: 'models',
          labelId: 'settings.modelConnections.title',
          icon: Plug,
          view: <ModelConnectionsSettingsView client={desktop.modelConnections} />,
        },
      ]),
    },
    {
      id: 'project',
      labelId: 'settings.group.project',
      items: listShown([
        ...projects.map((workspace): SettingsSection => ({
          id: `project:${workspace.path}`,
          labelId: 'settings.localProject.title',
          name: workspace.name,
          icon: Folder,
          view: (
            <LocalProjectSettingsSection
              workspace={workspace}
              onUnlinkWorkspace={() => onUnlinkWorkspace(workspace.path)}
            >
              {hasMembers(
                desktop,
                'getGitAutoCommitSettings',
                'setGitAutoCommitWorkspacePolicy',
                'onGitAutoCommitStateChanged',
              ) && <AutoCommitSettings desktop={desktop} rootPath={workspace.path} />}
            </LocalProjectSettingsSection>
          ),
        })),
        git &&
          hasMembers(desktop, 'readMarrovekConfig', 'writeMarrovekConfig') && {
            id: 'cloud',
            labelId: 'settings.cloud.title',
            icon: GitBranch,
            view: (
              <GitCloudSettingsSection
                desktop={desktop}
                rootPath={projects[0]!.path}
                git={git.settings}
                cloudEnabled={cloudEnabled}
              />
            ),
          },
      ]),
    },
  ];
  return groups.filter(({ items }) => items.length > 0);
}

function listShown(sections: readonly (SettingsSection | false | null)[]): readonly SettingsSection[] {
  return sections.filter((section) => section !== null && section !== false);
}

function TypographySection(): ReactNode {
  const { subThemeId } = useAppearance();
  const { preferences, settings } = useAppearanceChoices();
  return (
    <TypographySettingsView
      typographyPreferences={preferences.shared.typography}
      markdownThemeId={subThemeId}
      onTypographyPreferencesChange={(typography) => settings.setShared({ typography })}
    />
  );
}
