/*
 * Wires project entry to the desktop bridge and the window's workspaces. Creating or cloning runs
 * on the bridge first, and what comes back is then passed to `workspaces.show`. Opening an
 * existing folder is left to the caller.
 */
import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import type { WindowWorkspaces } from '../window-workspaces/window-workspaces.ts';
import type { ProjectEntryActions } from './project-entry-flow.tsx';

/** The main process makes or clones a project, and the window shows it. */
export function connectProjectEntry(
  desktop: DesktopBridge,
  workspaces: WindowWorkspaces,
): Omit<ProjectEntryActions, 'onOpenFolder'> {
  return {
    onDefaultLocation: desktop.getDefaultLocalProjectLocation,
    onChooseLocation: desktop.selectLocalProjectLocation,
    async onCreateProject(request) {
      const result = await desktop.createLocalProject(request);
      const { initialOpenPath } = result.initialization;
      if (result.opening.status === 'opened') {
        await workspaces.show(result.opening.result, {
          kind: 'created',
          ...(initialOpenPath !== null && { preferredOpenPath: initialOpenPath }),
        });
      }
      return result;
    },
    // A falsy `locationGrantId` is taken out of the request altogether, rather than sent along as
    // undefined.
    onImportRepository: async ({ locationGrantId, ...request }) =>
      workspaces.show(
        await desktop.cloneRepository({ ...request, ...(locationGrantId && { locationGrantId }) }),
      ),
  };
}
