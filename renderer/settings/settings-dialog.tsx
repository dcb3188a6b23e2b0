import { Settings } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { SidebarRoot, SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import { DesktopSidebarGroup } from './settings-parts.tsx';
import type { SettingsSection } from '../window/window-feature.ts';
import {
  getSettingsSectionGroups,
  type SettingsContext,
  type SettingsSectionGroup,
} from './settings-sections.tsx';

interface DesktopSettingsDialogProps extends SettingsContext {
  readonly activeSection: string;
  readonly onSelectSection: (sectionId: string) => void;
  readonly onClose: () => void;
}

export function DesktopSettingsDialog({
  activeSection,
  onSelectSection,
  onClose,
  ...context
}: DesktopSettingsDialogProps): ReactNode {
  const { t } = useLocalization();
  const groups = getSettingsSectionGroups(context);
  const sections = groups.flatMap(({ items }) => items);
  const active = sections.find(({ id }) => id === activeSection) ?? sections[0]!; // a project's page goes with it
  return (
    <DesktopDialog onClose={onClose} className="desktop-settings-dialog-backdrop">
      <DesktopDialogSurface
        className="desktop-settings-dialog"
        width="min(960px, calc(100vw - 80px))"
        ariaLabel={t('shell.navigation.settings')}
      >
        <DesktopDialogHeader
          className="desktop-settings-dialog-header"
          title={t('shell.navigation.settings')}
          leadingIcon={<Settings size={15} strokeWidth={1.75} />}
          onClose={onClose}
        />
        <div className="desktop-settings-dialog-layout">
          <aside className="desktop-settings-dialog-navigation">
            <SettingsSectionNavigation groups={groups} active={active} onSelectSection={onSelectSection} />
          </aside>
          <div className="desktop-settings-dialog-content">
            <Fragment key={active.id}>{active.view}</Fragment>
          </div>
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

interface SettingsSectionNavigationProps extends Pick<DesktopSettingsDialogProps, 'onSelectSection'> {
  readonly groups: readonly SettingsSectionGroup[];
  readonly active: SettingsSection;
}

function SettingsSectionNavigation({
  groups,
  active,
  onSelectSection,
}: SettingsSectionNavigationProps): ReactNode {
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
