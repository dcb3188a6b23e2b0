import { useEffect, useEffectEvent, useState } from 'react';
import type {
  EntryMove,
  WorkspaceChange,
  WorkspaceWatchBridge,
} from '#shared/files/workspace-watch-bridge.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';

interface WorkspaceFolderWatchesOptions {
  readonly folders: readonly WorkspaceFolder[];
  /** Paths inside the folder; null when it is not known what has changed. With `isGuess`, perhaps nothing has. */
  readonly onWorkspaceContentChanged: (
    paths: readonly string[] | null,
    folderId: string,
    isGuess: boolean,
  ) => void;
  /** Somebody else has renamed or moved an entry. */
  readonly onEntryMoved: (move: EntryMove, folderId: string) => void;
  /** Something is going on in the folder, whatever it is. */
  readonly onWorkspaceActivity?: (folder: WorkspaceFolder) => void;
}

/** Tells what others change in the folders of the window. */
export function useWorkspaceFolderWatches(
  options: WorkspaceFolderWatchesOptions,
  desktop: Pick<WorkspaceWatchBridge, 'watchWorkspace'>,
): void {
  const { folders } = options;
  /** By folder path. A folder keeps its watch when others come or go, so that no change is missed. */
  const [watches] = useState(() => new Map<string, () => void>());

  const handleChange = useEffectEvent((rootPath: string, change: WorkspaceChange) => {
    const { error, recovered, path, paths = path === null ? null : [path] } = change;
    const folder = folders.find(({ workspace }) => workspace.path === rootPath);
    if (!folder || (error !== undefined && !recovered)) return;
    for (const move of change.moves ?? []) options.onEntryMoved(move, folder.id);
    options.onWorkspaceContentChanged(paths, folder.id, change.reason === 'focus');
    options.onWorkspaceActivity?.(folder);
  });

  useEffect(() => {
    const watched = folders.filter(({ capabilities }) => capabilities.watch);
    for (const [path, stop] of watches) {
      if (watched.some(({ workspace }) => workspace.path === path)) continue;
      stop();
      watches.delete(path);
    }
    for (const { workspace } of watched) {
      const rootPath = workspace.path;
      if (watches.has(rootPath)) continue;
      const { stop, ready } = desktop.watchWorkspace(rootPath, (change) => handleChange(rootPath, change));
      ready.catch((error: unknown) => console.warn('Unable to watch Workspace Folder:', error));
      watches.set(rootPath, stop);
    }
  }, [folders, desktop, watches]);

  useEffect(
    () => () => {
      for (const stop of watches.values()) stop();
      watches.clear();
    },
    [watches],
  );
}
