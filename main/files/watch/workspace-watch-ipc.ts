/*
 * Connects the pages' watch requests to the watch service. A folder is authorized before it is
 * watched, and a stop carries the id of the asking page, so that it cannot end another page's
 * subscription.
 */
import { workspaceWatchBridge } from '#shared/files/workspace-watch-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { AuthorizeWorkspaceRoot } from '../../projects/sessions/sender-workspace-authorization.ts';
import type { WorkspaceWatchService } from './workspace-watch-service.ts';

/** How a page follows the changes of its folders. */
export function registerWorkspaceWatchIpcHandlers(
  ipc: TrustedIpcMain,
  watches: WorkspaceWatchService,
  authorizeWorkspaceRoot: AuthorizeWorkspaceRoot,
): void {
  answerRequests(ipc, workspaceWatchBridge, {
    async start(event, { rootPath }) {
      const folder = await authorizeWorkspaceRoot(event, rootPath);
      // The page may go while its folder is being authorized. A subscription made after that would
      // miss the clean-up for the page that has gone, and the folder would stay watched.
      if (event.frame.gone) throw new Error('The page that asked for the watch is gone.');
      return watches.start(event.page, folder);
    },
    stop({ page }, { subscriptionId }) {
      watches.stop(subscriptionId, page.id);
      return { ok: true };
    },
  });
}
