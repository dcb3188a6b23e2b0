import { Settings } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { useSettingsRegions, type SettingsRegionsInput } from './use-settings-regions.tsx';

export function DesktopSettingsDialog({
  onClose,
  ...input
}: SettingsRegionsInput & { readonly onClose: () => void }): ReactNode {
  const { t } = useLocalization();
  const { sidebar, main } = useSettingsRegions(input);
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
          <aside className="desktop-settings-dialog-navigation">{sidebar}</aside>
          <div className="desktop-settings-dialog-content">{main}</div>
        </div>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
