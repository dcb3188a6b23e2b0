/*
 * Lets a page find, open, attach and forget workspaces. Calls that need no details are inquiries
 * and drop whatever they are given, so a button can use them directly as its click handler; the
 * others send their argument. Only the dropped folder is shaped, from a `File` into its path.
 */
import type { WorkspaceNavigationBridge } from '#shared/projects/workspace-navigation-bridge.ts';
import type { MemberForms } from './member-forms.ts';
import type { NativePaths } from './native-paths.ts';

export function workspaceNavigationMembers(
  { request, inquiry, subscription }: MemberForms,
  paths: NativePaths,
): WorkspaceNavigationBridge {
  return {
    getInitialWorkspace: inquiry('window:get-initial-workspace'),
    getLastWorkspace: inquiry('workspace:get-last'),
    getRecentWorkspaces: inquiry('workspace:get-recent'),
    hydrateRecentWorkspaces: inquiry('workspace:hydrate-recent'),
    removeRecentWorkspace: request('workspace:remove-recent'),
    renameRecentWorkspace: request('workspace:rename-recent'),
    forgetLastWorkspace: inquiry('workspace:forget-last'),
    showHomepage: inquiry('workspace:show-homepage'),
    onWorkspaceOpenRequested: subscription('workspace:open-requested'),

    openWorkspaceInCurrentWindow: request('workspace:open-current'),
    openWorkspaceInNewWindow: request('workspace:open-new-window'),
    openDroppedWorkspaceInCurrentWindow: request('workspace:open-dropped-current', (folder) => {
      // One folder goes in, so the list holds its path or is empty; blank paths have been filtered
      // out already.
      const [path] = paths.found([folder]);
      if (path === undefined) throw new Error('Dropped folder could not be resolved.');
      // `found` trims only to test for blanks and returns the path as it was, hence the trim here.
      // The payload is the bare text, not an object.
      return path.trim();
    }),
    selectFolder: inquiry('workspace:select-folder-current'),
    selectFolderInNewWindow: inquiry('workspace:select-folder-new-window'),
    selectFolderToAttach: inquiry('workspace:select-folder-attach'),
    attachFolder: request('workspace:attach-current'),
    detachFolder: request('workspace:detach-current'),
  };
}
