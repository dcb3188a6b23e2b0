/*
 * Shows the settings as a dialog with grouped sections at the side and the chosen one as the page.
 * The caller owns the choice: a click only reports an id, and the page changes when
 * `activeSection` comes back. The sections are worked out from the context on each render, so they
 * can come and go while the dialog is open.
 */
import { Settings } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import { SectionedDialog } from './sectioned-dialog.tsx';
import { DesktopSidebarGroup } from './settings-parts.tsx';
import type { SettingsSection } from '../window/window-feature.ts';
import {
  getSettingsSectionGroups,
  type SettingsContext,
  type SettingsSectionGroup,
} from './settings-sections.tsx';

interface DesktopSettingsDialogProps extends SettingsContext {
  /**
   * May name a section that is no longer there; the first section is then shown.
   */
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
  // Flattened in the order of the groups, so the fallback below is the first item of the first
  // group that has one. At least one section must exist.
  const sections = groups.flatMap(({ items }) => items);
  const active = sections.find(({ id }) => id === activeSection) ?? sections[0]!; // a project's page goes with it
  // The key makes React mount the page anew for another section, so no state is carried over, even
  // if both views use the same component.
  return (
    <SectionedDialog
      title={t('shell.navigation.settings')}
      icon={<Settings size={15} strokeWidth={1.75} />}
      onClose={onClose}
      navigationLabel={t('settings.sidebar.desktopApp')}
      navigation={
        <SettingsSectionNavigation groups={groups} active={active} onSelectSection={onSelectSection} />
      }
    >
      <Fragment key={active.id}>{active.view}</Fragment>
    </SectionedDialog>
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
  // A section's own `name` wins; without one, the text of `labelId` is used. A disabled row stays
  // visible, and its tooltip says that the section is not available. The mark follows the section
  // really shown, which after a fallback is not the one asked for.
  return groups.map(({ id: groupId, labelId: groupLabelId, items }) => (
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
  ));
}
