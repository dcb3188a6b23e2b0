/*
 * Reads the list of recent projects over the desktop bridge and hands it, with the ways to open a
 * project, to one of two home views. The list is read after mounting and again whenever the window
 * gains focus. A failed read becomes an empty list with one error, so the page appears either way.
 * Both views get the same shared props; only the ordinary one can also remove a project from the
 * list.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeError } from '#shared/describe-error.ts';
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import type { RecentWorkspacesResult } from '#shared/workspace-navigation-results.ts';
import type { AppearanceRootValue } from '#ui/appearance/appearance-root.ts';
import type { ExperimentalSettings } from '../preferences/experimental-settings.ts';
import { connectProjectEntry } from '../project-entry/connect-project-entry.ts';
import { toRecentProjectItems } from '../recent-projects/recent-projects.ts';
import type { WindowWorkspaces } from '../window-workspaces/window-workspaces.ts';
import { AssetLibraryHome } from './asset-library-home.tsx';
import { HomePage } from './home-page.tsx';

interface HomeScreenProps {
  readonly desktop: DesktopBridge;
  readonly appearance: AppearanceRootValue;
  readonly workspaces: WindowWorkspaces;
  readonly experimentalSettings: ExperimentalSettings;
  readonly error: string | null;
}

/** Connects the home page with the main process. */
export function HomeScreen({ desktop, workspaces, error, ...look }: HomeScreenProps): ReactNode {
  const { t } = useLocalization();
  const [recent, setRecent] = useState<Pick<RecentWorkspacesResult, 'items' | 'errors'> | null>(null);
  useEffect(() => {
    // Set by the cleanup, so that an answer that comes after unmounting, or after the bridge was
    // exchanged, no longer changes the state.
    let left = false;
    const read = (): void =>
      void desktop.getRecentWorkspaces().then(
        (answer) => !left && setRecent(answer),
        (reason: unknown) =>
          !left && setRecent({ items: [], errors: [{ path: '', error: describeError(reason) }] }),
      );
    read();
    window.addEventListener('focus', read); // other windows open projects too
    return () => {
      left = true;
      window.removeEventListener('focus', read);
    };
  }, [desktop]);

  async function openDropped(dropped: File): Promise<unknown> {
    const { entries } = await desktop.inspectResourceDrop({ files: [dropped] });
    // One file was sent, so the first entry decides. An empty answer ends here too, since
    // undefined is not 'directory'. The caller sees a rejected promise with this text.
    if (entries[0]?.entryType !== 'directory') throw new Error(t('onboarding.error.dropLocalFolder'));
    return workspaces.openDropped(dropped);
  }

  if (recent === null) return null; // for a moment; the page has its colours already
  // An error handed in from outside goes before the first error of the list.
  const shared = {
    projectItems: toRecentProjectItems(recent),
    initialError: error ?? recent.errors[0]?.error ?? null,
    onChooseWorkspace: workspaces.openFolder,
    onOpenWorkspacePath: workspaces.openRecent,
    onOpenDroppedWorkspace: openDropped,
  };
  if (look.experimentalSettings.enableAssetLibraryHome) {
    return <AssetLibraryHome {...shared} appearance={look.appearance} />;
  }
  return (
    <HomePage
      {...look}
      {...shared}
      {...connectProjectEntry(desktop, workspaces)}
      desktop={desktop}
      onRemoveProject={async (path) => {
        await desktop.removeRecentWorkspace(path);
        // Reached only when the removal succeeded. Reading again shows what the main process now
        // holds.
        setRecent(await desktop.getRecentWorkspaces());
      }}
    />
  );
}
