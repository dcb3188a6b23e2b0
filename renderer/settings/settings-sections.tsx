/*
 * Puts together the pages of the settings as data, each entry with a group, an id, a label, an
 * icon and a React element to show. The bridge, the projects and the window's features go in; the
 * built-in pages come first, then those the features bring, and all are sorted into the groups of
 * the navigation. Features can also add rows to built-in pages. Nothing is kept between calls, so
 * a changed project or feature shows once the groups are built again.
 */
import { Files, FlaskConical, Folder, Palette, SlidersHorizontal, Type } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import type { PageMessageId } from '#localization/message-ids.ts';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { useAppearanceChoices } from '../appearance/appearance-choices.ts';
import { listOwnChoices } from '../window/titlebar/titlebar-actions.tsx';
import type { SettingsRows, SettingsSection, WindowFeature } from '../window/window-feature.ts';
import { AppearanceSettingsSection } from './appearance-settings.tsx';
import { ExperimentalSettingsSection } from './experimental-settings-page.tsx';
import { FilesSettingsSection } from './files-settings.tsx';
import { GeneralSettingsSection } from './general-settings.tsx';
import { LocalProjectSettingsSection } from './local-project-settings.tsx';
import { TypographySettingsView } from './typography-settings.tsx';

export interface SettingsContext {
  readonly desktop: DesktopBridge;
  /** Those that the window shows, at least one. */
  readonly projects: readonly Workspace[];
  readonly onUnlinkWorkspace: (folderPath: string) => Promise<void>;
  readonly features: readonly WindowFeature[];
}

export interface SettingsSectionGroup {
  readonly id: SettingsSection['group'];
  readonly labelId: PageMessageId;
  readonly items: readonly SettingsSection[];
}

/**
 * The order here is the order of the groups. A section whose group has no entry here would end up
 * in none of them.
 */
const GROUPS = [
  ['application', 'settings.group.application'],
  ['agents', 'settings.group.agents'],
  ['project', 'settings.group.project'],
] as const;

/** All pages of the settings, in the order of the navigation. Those of features stand behind the others. */
export function getSettingsSectionGroups(context: SettingsContext): readonly SettingsSectionGroup[] {
  const sections = [
    ...listOwnSections(context),
    ...context.features.flatMap(({ settingsSections = [] }) => settingsSections),
  ];
  // A group without pages falls away. The built-in pages use only application and project, so
  // agents appears just when a feature brings a page for it.
  return GROUPS.map(([id, labelId]) => ({
    id,
    labelId,
    items: sections.filter(({ group }) => group === id),
  })).filter(({ items }) => items.length > 0);
}

/** The pages that belong to no feature. */
function listOwnSections({
  desktop,
  projects,
  onUnlinkWorkspace,
  features,
}: SettingsContext): readonly SettingsSection[] {
  // Collects what the features add to one page, in the order of the features. A feature without
  // such rows yields an empty fragment. The index serves as key, which holds as long as the
  // features keep their order.
  const rows = (pick: (rows: SettingsRows) => ReactNode) =>
    features.map(({ settingsRows = {} }, index) => <Fragment key={index}>{pick(settingsRows)}</Fragment>);
  const titlebarActions = features.flatMap((feature) => feature.titlebarActions ?? []);
  // An action counts as a sidebar tool when its id equals that of a tool of some feature. A tool
  // with no action of the same id gets no entry in sidebarTools below.
  const toolIds = features.flatMap(({ sidebarTools = [] }) => sidebarTools.map(({ id }) => id));
  // Project pages share one label and differ by name; the path in the id keeps them apart, as
  // /garden gives project:/garden. The experimental rows of the features are merged into one
  // object, where a later feature replaces a row of an earlier one under the same key.
  return [
    {
      group: 'application',
      id: 'general',
      labelId: 'settings.general.title',
      icon: SlidersHorizontal,
      view: (
        <GeneralSettingsSection
          desktop={desktop}
          titlebarActions={listOwnChoices(titlebarActions)}
          sidebarTools={titlebarActions.filter(({ id }) => toolIds.includes(id))}
        >
          {rows(({ general }) => general)}
        </GeneralSettingsSection>
      ),
    },
    {
      group: 'application',
      id: 'appearance',
      labelId: 'settings.appearance.title',
      icon: Palette,
      view: <AppearanceSettingsSection />,
    },
    {
      group: 'application',
      id: 'typography',
      labelId: 'settings.typography.title',
      icon: Type,
      view: <TypographySection />,
    },
    {
      group: 'application',
      id: 'files',
      labelId: 'settings.files.title',
      icon: Files,
      view: <FilesSettingsSection />,
    },
    {
      group: 'application',
      id: 'experimental',
      labelId: 'settings.experimental.title',
      icon: FlaskConical,
      view: (
        <ExperimentalSettingsSection
          featureRows={Object.assign({}, ...features.map(({ settingsRows }) => settingsRows?.experimental))}
        />
      ),
    },
    ...projects.map((workspace): SettingsSection => ({
      group: 'project',
      id: `project:${workspace.path}`,
      labelId: 'settings.localProject.title',
      name: workspace.name,
      icon: Folder,
      view: (
        <LocalProjectSettingsSection
          workspace={workspace}
          onUnlinkWorkspace={() => onUnlinkWorkspace(workspace.path)}
        >
          {rows(({ project }) => project?.(workspace.path))}
        </LocalProjectSettingsSection>
      ),
    })),
  ];
}

/**
 * A component of its own because hooks must run during a render, while the section list comes from
 * plain functions.
 */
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
