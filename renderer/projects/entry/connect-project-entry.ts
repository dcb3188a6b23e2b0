/*
 * Connects the create and clone actions to the desktop bridge and the window's workspaces. Each
 * waits for the bridge before it calls `workspaces.show`, so a rejected request shows nothing and
 * its error reaches the caller.
 */
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type {
  CreateProjectRequest,
  CreateProjectResult,
  RepositoryImportRequest,
} from '#shared/projects/project-entry-records.ts';
import type { WindowWorkspaces } from '../window-workspaces.ts';
import type { ProjectLocationSource } from './location-field.tsx';

export interface ProjectEntryActions extends ProjectLocationSource {
  readonly onCreateProject: (request: CreateProjectRequest) => Promise<CreateProjectResult>;
  /** True when the project is open in this window. */
  readonly onImportRepository: (request: RepositoryImportRequest) => Promise<boolean>;
}

/** The main process makes or clones a project, and the window shows it. */
export function connectProjectEntry(
  desktop: DesktopBridge,
  workspaces: WindowWorkspaces,
): ProjectEntryActions {
  return {
    onDefaultLocation: desktop.getDefaultLocalProjectLocation,
    onChooseLocation: desktop.selectLocalProjectLocation,
    async onCreateProject(request) {
      const result = await desktop.createLocalProject(request);
      // When this is null, the `preferredOpenPath` key is left out below instead of being set to
      // null.
      const { initialOpenPath } = result.initialization;
      // A project that was made but not opened is not shown; its result is still returned, so the
      // caller can read the opening status.
      if (result.opening.status === 'opened') {
        await workspaces.show(result.opening.result, {
          kind: 'created',
          ...(initialOpenPath !== null && { preferredOpenPath: initialOpenPath }),
        });
      }
      return result;
    },
    onImportRepository: async (request) => workspaces.show(await desktop.cloneRepository(request)),
  };
}
