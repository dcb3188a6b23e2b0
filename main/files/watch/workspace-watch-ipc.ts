import {
  getLatestWorkspaceEditReviewRequest,
  initializeWorkspaceEditReview,
} from '#local-api/edit-review/edit-review.ts';
import type { Wire } from '#runtime/port.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { AuthorizeWorkspaceRoot } from '../sender-workspace-authorization.ts';
import type { WorkspaceWatchService } from './workspace-watch-service.ts';

/** How a page follows the changes of its folders. */
export function registerWorkspaceWatchIpcHandlers(
  ipc: TrustedIpcMain,
  watches: WorkspaceWatchService,
  authorizeWorkspaceRoot: AuthorizeWorkspaceRoot,
): void {
  ipc.handle('workspace:watch-start', async (event, request) => {
    const rootPath = await authorizeWorkspaceRoot(event, fieldsOf(request)['rootPath']);
    if (event.frame.gone) throw new Error('The page that asked for the watch is gone.');
    return { ok: true, ...(await watches.start(event.page, rootPath)) };
  });
  ipc.handle('workspace:watch-stop', ({ page }, request) => {
    watches.stop(fieldsOf(request)['subscriptionId'], page.id);
    return { ok: true };
  });
  ipc.handle('ai-edit-review:get-latest', async (event, request) => {
    const rootPath = await authorizeWorkspaceRoot(event, fieldsOf(request)['rootPath']);
    await initializeWorkspaceEditReview(rootPath);
    return getLatestWorkspaceEditReviewRequest(rootPath) as unknown as Wire;
  });
}
