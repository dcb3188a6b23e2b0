/*
 * Watches the folders of a window and gathers their changes in one journal. The watches and the
 * callers of the returned function report through the same noteChange. One effect keeps the
 * watches in step with the folders, and another ends them all on unmount.
 */
import { useEffect, useState } from 'react';
import type { WorkspaceFileBridge } from '#shared/desktop-bridge/workspace-file-bridge.ts';
import type { ResourceUri } from '#ui/core/resource-uri.ts';
import type { WorkspaceFolder } from '#ui/core/workbench-workspace.ts';
import {
  appendWorkspaceContentChange,
  createWorkspaceContentChange,
  type WorkspaceContentChange,
} from '#ui/core/workspace-content-change.ts';

type NoteChange = (rootUri?: ResourceUri, paths?: readonly string[] | string | null) => void;

/** The changes in all folders of the window, and a function that reports one before the watch sees it. */
export function useWorkspaceFolderWatches(
  folders: readonly WorkspaceFolder[],
  desktop: Pick<WorkspaceFileBridge, 'watchWorkspace'>,
): readonly [WorkspaceContentChange | null, NoteChange] {
  const [journal, setJournal] = useState<WorkspaceContentChange | null>(null);
  // Kept in state so that it is one function for good and doesn't make effects that depend on it
  // run again.
  const [noteChange] = useState(
    (): NoteChange =>
      (rootUri, paths = null) =>
        setJournal((known) => {
          // Counted from the latest journal inside the updater, as several reports may come before
          // the next render. The first change gets 1.
          const sequence = (known?.sequence ?? 0) + 1;
          const change = createWorkspaceContentChange({ sequence, rootUri: rootUri ?? null, paths });
          return appendWorkspaceContentChange(known, change);
        }),
  );
  /** By folder path. A folder keeps its watch when others come or go, so that no change is missed. */
  const [watches] = useState(() => new Map<string, () => void>());

  // Has no cleanup, which would stop every watch whenever the folders change. Going from A and B
  // to B and C stops A, leaves B alone and starts C.
  useEffect(() => {
    const watched = folders.filter(({ capabilities }) => capabilities.watch);
    for (const [path, stop] of watches) {
      if (watched.some(({ workspace }) => workspace.path === path)) continue;
      stop();
      watches.delete(path);
    }
    for (const { uri, workspace } of watched) {
      const rootPath = workspace.path;
      if (watches.has(rootPath)) continue;
      const { stop, ready } = desktop.watchWorkspace(rootPath, ({ error, recovered, paths, path }) => {
        // An event with an error is noted as a change only if it also says recovered.
        if (error === undefined || recovered) noteChange(uri, paths ?? path);
      });
      ready.catch((error: unknown) => console.warn('Unable to watch Workspace Folder:', error));
      watches.set(rootPath, stop);
    }
  }, [folders, desktop, watches, noteChange]);

  useEffect(
    () => () => {
      // The map is emptied too, or a folder would pass for watched if the effects ran again.
      for (const stop of watches.values()) stop();
      watches.clear();
    },
    [watches],
  );
  return [journal, noteChange];
}
