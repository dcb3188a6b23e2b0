import { Settings } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from '#ui/overlays/desktop-dialog.tsx';
import { SidebarRoot, SidebarRow } from '#ui/sidebar/sidebar.tsx';
import { DesktopSidebarGroup } from './settings-parts.tsx';
import { getSettingsSectionGroups, type SettingsContext } from './settings-sections.tsx';

export function DesktopSettingsDialog({
  onClose,
  ...context
}: SettingsContext & { readonly onClose: () => void }): ReactNode {
  const { t } = useLocalization();
  const [activeSection, setActiveSection] = useState('general');
  const groups = getSettingsSectionGroups(context);
  const active = groups.flatMap(({ sections }) => sections).find(({ id }) => id === activeSection);
  if (!active) throw new Error(`Unsupported Settings section: ${activeSection}`);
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
            <SidebarRoot
              className="desktop-settings-sidebar"
              role="navigation"
              aria-label={t('settings.sidebar.desktopApp')}
              data-mv-scrollbar="sidebar"
            >
              {groups.map(({ title, sections }) => (
                <DesktopSidebarGroup key={title} title={t(title)}>
                  {sections.map(({ id, label, name, icon: Icon }) => (
                    <SidebarRow
                      key={id}
                      active={id === activeSection}
                      icon={<Icon size={15} strokeWidth={1.75} />}
                      label={name ?? t(label)}
                      onClick={() => setActiveSection(id)}
                    />
                  ))}
                </DesktopSidebarGroup>
              ))}
            </SidebarRoot>
          </aside>
          <div key={activeSection} className="desktop-settings-dialog-content">
            {active.view}
          </div>
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
