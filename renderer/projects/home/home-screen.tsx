/*
 * Picks the home page for a window and gives it the callbacks that open, drop and remove projects.
 * The recent workspaces and the function that reads them again come from one hook, and nothing is
 * drawn until the first list is there. Both pages take the same set of project props; an
 * experimental preference decides between them.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { usePreference } from '../../preferences/preference.ts';
import { experimentalSettings } from '../../preferences/preferences.ts';
import { connectProjectEntry } from '../entry/connect-project-entry.ts';
import { toRecentProjectItems } from '../recent/recent-projects.ts';
import { useRecentWorkspaces } from '../recent/use-recent-workspaces.ts';
import type { WindowWorkspaces } from '../window-workspaces.ts';
import { AssetLibraryHome } from './asset-library-home.tsx';
import { HomePage } from './home-page.tsx';

interface HomeScreenProps {
  readonly desktop: DesktopBridge;
  readonly workspaces: WindowWorkspaces;
  readonly error: unknown;
}

/** Connects the home page with the main process. */
export function HomeScreen({ desktop, workspaces, error }: HomeScreenProps): ReactNode {
  const { t } = useLocalization();
  const { enableAssetLibraryHome } = usePreference(experimentalSettings);
  const [recent, readRecent] = useRecentWorkspaces(desktop, workspaces);
  const [droppedName, setDroppedName] = useState<string | null>(null);

  async function openDropped(dropped: File): Promise<unknown> {
    // The drop is inspected before anything opens. A plain file is refused, and so is an empty
    // answer, because a missing first entry is not a directory either.
    const { entries } = await desktop.inspectResourceDrop({ files: [dropped] });
    if (entries[0]?.entryType !== 'directory') throw new Error(t('onboarding.error.dropLocalFolder'));
    // Set only after the check, so a refused drop never shows as opening. The finally clears it on
    // success and failure alike, and a rejection still reaches the page.
    setDroppedName(dropped.name);
    return workspaces.openDropped(dropped).finally(() => setDroppedName(null));
  }

  if (recent === null) return null; // only for a moment
  const projects = {
    projectItems: toRecentProjectItems(recent),
    initialError: error ?? recent.errors[0]?.error ?? null,
    onChooseWorkspace: workspaces.openFolder,
    onOpenWorkspacePath: workspaces.openRecent,
    onOpenDroppedWorkspace: openDropped,
  };
  if (enableAssetLibraryHome) {
    const title = t('onboarding.status.opening');
    // Only drops fill this status; the other ways of opening leave it null.
    const operationStatus = droppedName === null ? null : { title, detail: droppedName };
    return <AssetLibraryHome {...projects} operationStatus={operationStatus} />;
  }
  return (
    <HomePage
      {...projects}
      desktop={desktop}
      projectEntry={connectProjectEntry(desktop, workspaces)}
      onRemoveProject={async (path) => {
        // The list is read again only after the removal has succeeded, or it could still hold the
        // removed path.
        await desktop.removeRecentWorkspace(path);
        await readRecent();
      }}
    />
  );
}
