/*
 * Lets a page list, end and retry ending the executions of its window. Listing and ending first
 * resolve the page's project context through `sessions`, then ask the supervisor with the sending
 * page's id as owner. Opening the manager needs no project.
 */
import type { RequestEvent } from '#runtime/port.ts';
import { itemExecutionBridge } from '#shared/item-hosts/item-execution-bridge.ts';
import { parseItemExecutionTarget, type ItemExecutionSummary } from '#shared/item-hosts/item-execution.ts';
import { answerRequests } from '../page-bridge.ts';
import type { ProjectSessionService } from '../projects/sessions/project-session-service.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { ItemLifecycleManager } from './item-lifecycle-manager.ts';
import type { ItemLifecycleSupervisor } from './item-lifecycle-supervisor.ts';

interface LifecycleIpcSetup {
  readonly ipc: TrustedIpcMain;
  readonly lifecycle: ItemLifecycleSupervisor;
  readonly sessions: Pick<ProjectSessionService, 'require'>;
  readonly manage: ItemLifecycleManager;
}

interface ProjectRequest {
  readonly projectContext?: unknown;
}

/** Also works when the view that started an execution is gone, and while its project closes. */
export function registerItemLifecycleIpc({ ipc, lifecycle, sessions, manage }: LifecycleIpcSetup): void {
  // Throws through `sessions.require` when the context does not fit the page. The result is
  // narrowed to the three fields that identify a project in an execution.
  function findProject({ page }: RequestEvent, { projectContext }: ProjectRequest) {
    const { projectId, generation, rootPath } = sessions.require(page.id, projectContext, {
      allowClosing: true,
      allowClosed: true,
    });
    return { projectId, generation, rootPath };
  }

  function terminate(event: RequestEvent, request: ProjectRequest, retry: boolean): ItemExecutionSummary {
    const projectContext = findProject(event, request);
    const { operationId, ...target } = parseItemExecutionTarget(request);
    // `ownerId` and `projectContext` come after the spread, so nothing parsed from the request can
    // override them.
    return lifecycle.terminate({ ...target, ownerId: event.page.id, projectContext }, operationId, retry);
  }

  answerRequests(ipc, itemExecutionBridge, {
    listItemExecutions(event, request) {
      const { generation } = findProject(event, request);
      const executions = lifecycle.list(event.page.id);
      // The supervisor lists by window, which may still hold executions from another generation of
      // the project; the page sees those of its own.
      return executions
        .filter(({ projectContext }) => projectContext.generation === generation)
        .map(({ summary }) => summary);
    },
    terminateItemExecution: (event, request) => terminate(event, request, false),
    retryItemExecutionCleanup: (event, request) => terminate(event, request, true),
    // Shows what the window runs across projects, since just the page id is passed on.
    openItemExecutionManager: ({ page }) => manage(page.id),
  });
}
