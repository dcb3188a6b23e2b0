/*
 * Draws a dialog whose sidebar picks one of three sections: the packs installed here, a search,
 * and the viewers that come with the application. The chosen section is state of the dialog
 * itself, so it starts at the installed packs whenever it is mounted. The packs come from the
 * `installed` store and are drawn anew when it changes, while `packs` is handed on to the page
 * that lists them.
 */
import { Blocks, PackageCheck, Search } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  EMPTY_VIEWER_PACK_SNAPSHOT,
  type ViewerPackContributionSnapshot,
} from '#shared/plug-ins/viewer-pack-records.ts';
import type { StateSource } from '#ui/core/state-store.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import { SectionedDialog } from '../settings/sectioned-dialog.tsx';
import { INCLUDED_VIEWER_COUNT, IncludedViewersPage } from './included-viewers-page.tsx';
import { InstalledPluginsPage } from './installed-plugins-page.tsx';
import type { ViewerPackPort } from './viewer-packs.ts';

interface PluginsDialogProps {
  readonly packs: ViewerPackPort;
  /** Follows what is installed. */
  readonly installed: StateSource<ViewerPackContributionSnapshot | null>;
  readonly onClose: () => void;
}

/**
 * Sets the order of the rows. An id also picks the count and the message `plugins.section.<id>`,
 * so a new section needs both, and a branch of its own below: whatever is not "installed" lands on
 * the included page.
 */
const SECTIONS = [
  ['installed', Blocks],
  ['discover', Search],
  ['included', PackageCheck],
] as const;

/** All that documents can be shown with: the user's own packs, and what the application brings. */
export function DesktopPluginsDialog({ packs, installed, onClose }: PluginsDialogProps): ReactNode {
  const { t } = useLocalization();
  const [current, setCurrent] = useState<(typeof SECTIONS)[number][0]>('installed');
  const snapshot = useStoreState(installed) ?? EMPTY_VIEWER_PACK_SNAPSHOT;
  // Packs that cannot be used count as installed too: 3 that work and 1 that does not give 4. A
  // count of 0 becomes undefined in the row, which then gets no number.
  const counts = {
    installed: snapshot.contributions.length + snapshot.unusable.length,
    discover: 0,
    included: INCLUDED_VIEWER_COUNT,
  };
  // The key on the included page has React mount it anew between "discover" and "included", so
  // state kept in one does not leak into the other.
  return (
    <SectionedDialog
      title={t('shell.navigation.plugins')}
      icon={<Blocks size={15} strokeWidth={1.75} />}
      onClose={onClose}
      navigationLabel={t('plugins.sections')}
      navigation={
        <div>
          {SECTIONS.map(([id, Icon]) => (
            <SidebarRow
              key={id}
              active={id === current}
              icon={<Icon size={15} strokeWidth={1.75} />}
              label={t(`plugins.section.${id}`)}
              meta={counts[id] || undefined}
              onClick={() => setCurrent(id)}
            />
          ))}
        </div>
      }
    >
      {current === 'installed' ? (
        <InstalledPluginsPage packs={packs} snapshot={snapshot} />
      ) : (
        <IncludedViewersPage key={current} isSearched={current === 'discover'} />
      )}
    </SectionedDialog>
  );
}
