/*
 * Offers the window what it needs to switch packs on and manage them: a settings row, a navigation
 * entry and a dialog. Without the pack service there is nothing at all, and while the setting is
 * off there is just the row. The row writes the same preference that the hook reads, so the entry
 * comes and goes with the switch.
 */
import { Blocks } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import { usePreference } from '../preferences/preference.ts';
import { experimentalSettings } from '../preferences/preferences.ts';
import { SettingsSwitchRow } from '../settings/settings-parts.tsx';
import type { WindowFeature } from '../window/window-feature.ts';
import { installedViewerPacks, viewerPacks } from './viewer-packs.ts';

/**
 * Imported by a call instead of at the top, so the dialog's code does not have to load together
 * with this module.
 */
const DesktopPluginsDialog = lazyComponent(
  async () => (await import('./plugins-dialog.tsx')).DesktopPluginsDialog,
);

/** The list of packs that show documents. `useViewerPackAdapter` has them show one. */
export function useViewerPacks(): WindowFeature | null {
  const { t } = useLocalization();
  const { enableViewerPlugins } = usePreference(experimentalSettings);
  const [isOpen, setIsOpen] = useState(false);
  // Stands below the hooks because React needs the same hooks to run in every render.
  if (!viewerPacks || !installedViewerPacks) return null;
  const settingsRows = { experimental: { viewerPlugins: <ViewerPluginsRow /> } };
  // The row is returned even now; without it nobody could switch packs on again.
  if (!enableViewerPlugins) return { settingsRows };
  return {
    settingsRows,
    navigation: [
      {
        id: 'plugins',
        icon: Blocks,
        label: t('shell.navigation.plugins'),
        isDialogOpen: isOpen,
        onOpen: () => setIsOpen(true),
      },
    ],
    dialogs: isOpen && (
      <DesktopPluginsDialog
        packs={viewerPacks}
        installed={installedViewerPacks}
        onClose={() => setIsOpen(false)}
      />
    ),
  };
}

function ViewerPluginsRow(): ReactNode {
  const { t } = useLocalization();
  const { enableViewerPlugins } = usePreference(experimentalSettings);
  return (
    <SettingsSwitchRow
      label={t('settings.experimental.viewerPlugins.title')}
      detail={t('settings.experimental.viewerPlugins.detail')}
      checked={enableViewerPlugins}
      onChange={(checked) => experimentalSettings.set({ enableViewerPlugins: checked })}
    />
  );
}
