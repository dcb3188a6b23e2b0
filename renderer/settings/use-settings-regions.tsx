import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { SidebarRoot, SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import type { WorkbenchSurfaceRegions } from '../window/navigation/workbench-surfaces.ts';
import { DesktopSidebarGroup } from './settings-parts.tsx';
import { getSettingsSectionGroups, type SettingsContext } from './settings-sections.tsx';

export interface SettingsRegionsInput extends SettingsContext {
  readonly activeSection: string;
  readonly onSelectSection: (sectionId: string) => void;
}

/** The settings in two parts, which a dialog or the window puts side by side. */
export function useSettingsRegions(input: SettingsRegionsInput): WorkbenchSurfaceRegions {
  return {
    sidebar: <SettingsSectionNavigation {...input} />,
    main: <SettingsSectionContent key={input.activeSection} {...input} />,
  };
}

function SettingsSectionContent({ activeSection, ...context }: SettingsRegionsInput): ReactNode {
  const sections = getSettingsSectionGroups(context).flatMap(({ items }) => items);
  const active = sections.find(({ id }) => id === activeSection);
  if (!active) throw new Error(`Unsupported Settings section: ${activeSection}`);
  return active.view;
}

function SettingsSectionNavigation({
  activeSection,
  onSelectSection,
  ...context
}: SettingsRegionsInput): ReactNode {
  const { t } = useLocalization();
  return (
    <SidebarRoot
      className="desktop-settings-sidebar"
      role="navigation"
      aria-label={t('settings.sidebar.desktopApp')}
      data-mv-scrollbar="sidebar"
    >
      {getSettingsSectionGroups(context).map(({ id: groupId, labelId: groupLabelId, items }) => (
        <DesktopSidebarGroup key={groupId} title={t(groupLabelId)}>
          {items.map(({ id, labelId, name = t(labelId), icon: Icon, disabled = false }) => (
            <SidebarRow
              key={id}
              active={id === activeSection}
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
