import { projectEntryBridge } from '#shared/projects/project-entry-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { ProjectEntryService } from './project-entry-service.ts';

export function registerProjectEntryIpcHandlers(ipc: TrustedIpcMain, service: ProjectEntryService): void {
  answerRequests(ipc, projectEntryBridge, {
    selectLocalProjectLocation: ({ page }) => service.selectProjectLocationForCurrentWindow(page),
    getDefaultLocalProjectLocation: ({ page }) => service.getDefaultProjectLocationForCurrentWindow(page),
    createLocalProject: ({ page }, request) => service.createProjectForCurrentWindow(page, request),
    cloneRepository: ({ page }, request) => service.cloneRepositoryForCurrentWindow(page, request),
    selectFolderToAttach: ({ page }) => service.selectWorkspaceForCurrentComposition(page),
  });
}
