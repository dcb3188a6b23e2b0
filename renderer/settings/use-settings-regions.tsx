/*
 * Builds the sidebar and the main part of the settings from one list of section groups. The active
 * section is worked out once and given to both, so the marked row and the shown page agree. A
 * click only reports the id of a section; the caller keeps it and passes it back in at the next
 * render.
 */
import { Fragment, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { SidebarRoot, SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import type { WorkbenchSurfaceRegions } from '../window/navigation/workbench-surfaces.ts';
import { DesktopSidebarGroup } from './settings-parts.tsx';
import {
  getSettingsSectionGroups,
  type SettingsContext,
  type SettingsSection,
  type SettingsSectionGroup,
} from './settings-sections.tsx';

/**
 * The fields of the context are passed flat beside these two; the hook takes the two off and hands
 * the rest to getSettingsSectionGroups.
 */
export interface SettingsRegionsInput extends SettingsContext {
  /**
   * May name a section that is not in the list; then the first one is shown, and the caller is not
   * told.
   */
  readonly activeSection: string;
  readonly onSelectSection: (sectionId: string) => void;
}

/** The settings in two parts, which a dialog or the window puts side by side. */
export function useSettingsRegions({
  activeSection,
  onSelectSection,
  ...context
}: SettingsRegionsInput): WorkbenchSurfaceRegions {
  const groups = getSettingsSectionGroups(context);
  const sections = groups.flatMap(({ items }) => items);
  // With the sections "a" and "b", a wanted "c" gives "a". There must be at least one section,
  // since nothing here handles an empty list.
  const active = sections.find(({ id }) => id === activeSection) ?? sections[0]!; // a project's page goes with it
  // The key makes React mount a page afresh when the section changes, so no state passes from one
  // page to the next, even where both use the same component.
  return {
    sidebar: <SettingsSectionNavigation groups={groups} active={active} onSelectSection={onSelectSection} />,
    main: <Fragment key={active.id}>{active.view}</Fragment>,
  };
}

interface SettingsSectionNavigationProps extends Pick<SettingsRegionsInput, 'onSelectSection'> {
  readonly groups: readonly SettingsSectionGroup[];
  /**
   * The section that is really shown, not merely the id that was asked for.
   */
  readonly active: SettingsSection;
}

function SettingsSectionNavigation({
  groups,
  active,
  onSelectSection,
}: SettingsSectionNavigationProps): ReactNode {
  // A section's own name goes before its translated label, and a disabled row says in its tooltip
  // that it is not available.
  const { t } = useLocalization();
  return (
    <SidebarRoot
      className="desktop-settings-sidebar"
      role="navigation"
      aria-label={t('settings.sidebar.desktopApp')}
      data-mv-scrollbar="sidebar"
    >
      {groups.map(({ id: groupId, labelId: groupLabelId, items }) => (
        <DesktopSidebarGroup key={groupId} title={t(groupLabelId)}>
          {items.map(({ id, labelId, name = t(labelId), icon: Icon, disabled = false }) => (
            <SidebarRow
              key={id}
              active={id === active.id}
              icon={<Icon size={15} strokeWidth={1.75} />}
              label={name}
              title={disabled ? t('settings.sidebar.notAvailable', { section: name }) : name}
              disabled={disabled}
              onClick={() => onSelectSection(id)}
            />
          ))}
        </DesktopSidebarGroup>
      ))}
    </SidebarRoot>
  );
}
