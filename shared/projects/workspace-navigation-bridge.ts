/*
 * Declares how a page asks which folders its window shows and changes them. Opening by path, by
 * drop or by dialog gives an `OpenWorkspaceResult`, whose status tells whether a window was
 * focused, reused or newly opened. Attaching and detaching give a `CompositionResult` instead,
 * with the folders of the window concerned. The recent list can be read as remembered or hydrated;
 * both answers have one type and differ in its `hydrated` flag.
 */
import { inquiry, request, subscription } from '../bridge-member.ts';
import type {
  CompositionResult,
  InitialWorkspaceResult,
  LastWorkspaceResult,
  OpenWorkspaceResult,
  RecentWorkspacesResult,
} from './workspace-navigation-results.ts';

/**
 * Has no variant for failure, unlike `DatabaseAnswer`, so a caller finds no `ok: false` to branch
 * on.
 */
interface Done {
  readonly ok: true;
}

/** Which folders the window shows. A result of null means that the user cancelled the dialog. */
export const workspaceNavigationBridge = {
  getInitialWorkspace: inquiry<InitialWorkspaceResult>('window:get-initial-workspace'),
  getLastWorkspace: inquiry<LastWorkspaceResult>('workspace:get-last'),
  getRecentWorkspaces: inquiry<RecentWorkspacesResult>('workspace:get-recent'),
  hydrateRecentWorkspaces: inquiry<RecentWorkspacesResult>('workspace:hydrate-recent'),
  removeRecentWorkspace: request<string, Done & { readonly removed: true; readonly path: string }>(
    'workspace:remove-recent',
  ),
  renameRecentWorkspace: request<
    { folderPath: string; name: string },
    Done & { readonly renamed: true; readonly path: string; readonly name: string }
  >('workspace:rename-recent'),
  forgetLastWorkspace: inquiry<Done>('workspace:forget-last'),
  showHomepage: inquiry<Done>('workspace:show-homepage'),
  /** Another window was asked for a folder that this one owns. */
  onWorkspaceOpenRequested: subscription<{ readonly rootPath: string }>('workspace:open-requested'),

  openWorkspaceInCurrentWindow: request<string, OpenWorkspaceResult>('workspace:open-current'),
  openWorkspaceInNewWindow: request<string, OpenWorkspaceResult>('workspace:open-new-window'),
  openDroppedWorkspaceInCurrentWindow: request<File, OpenWorkspaceResult, string>(
    'workspace:open-dropped-current',
    (folder, pathOf) => {
      // Maps the dropped `File` to the string named as the third type argument above, so the path
      // stands in for the file object.
      const path = pathOf(folder);
      // Throwing here keeps an empty path from being returned as if it named a folder.
      if (path === '') throw new Error('Dropped folder could not be resolved.');
      return path;
    },
  ),
  selectFolder: inquiry<OpenWorkspaceResult | null>('workspace:select-folder-current'),
  selectFolderInNewWindow: inquiry<OpenWorkspaceResult | null>('workspace:select-folder-new-window'),
  attachFolder: request<string, CompositionResult>('workspace:attach-current'),
  detachFolder: request<string, CompositionResult>('workspace:detach-current'),
};
