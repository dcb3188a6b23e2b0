import type { Page, Wire } from '#runtime/port.ts';
import type { ProjectEntryService } from './project-entry-service.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

export function registerProjectEntryIpcHandlers(ipc: TrustedIpcMain, service: ProjectEntryService): void {
  function handle(
    channel: string,
    operation: (sender: Page, request: never) => Promise<object | null>,
  ): void {
    ipc.handle(
      channel,
      async ({ page }, payload) => (await operation(page, Object(payload) as never)) as Wire,
    );
  }

  handle('workspace:create-project-current', service.createProjectForCurrentWindow);
  handle('workspace:select-project-location-current', service.selectProjectLocationForCurrentWindow);
  handle('workspace:default-project-location-current', service.getDefaultProjectLocationForCurrentWindow);
  handle('workspace:clone-repository-current', service.cloneRepositoryForCurrentWindow);
  handle('workspace:select-folder-attach', service.selectWorkspaceForCurrentComposition);
}
