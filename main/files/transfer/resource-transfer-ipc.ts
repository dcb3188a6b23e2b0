import type { RequestEvent, Wire } from '#runtime/port.ts';
import type {
  ResolvedProjectRoot,
  ResolvedResource,
  ResourceDrag,
  TransferredEntry,
} from '#shared/files/resource-transfer-bridge.ts';
import { usableText } from '#shared/fields.ts';
import { isWorkspaceResourceReference } from '#shared/files/workspace-resource-reference.ts';
import { inspectLocalResourceDrop } from './inspect-resource-drop.ts';
import type { WorkspaceResourceResolver } from './workspace-resource-resolver.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

/** Drags of the system itself, which end in any application or in another window. Only some systems offer them. */
interface ResourceDragSessions {
  /** False when no drag has begun. */
  start(event: RequestEvent, request: ResourceRequest): Promise<boolean>;
  preview(event: RequestEvent): Promise<ResourceDrag | null>;
  /** Null for a drop from another application. */
  claim(
    event: RequestEvent,
    drop: { readonly intent?: unknown; readonly targetResource?: unknown; readonly paths?: unknown },
  ): Promise<{ readonly entries: readonly TransferredEntry[] } | null>;
}

interface ResourceRequest {
  readonly resources?: unknown;
  /** The folder of paths that name none. */
  readonly rootPath?: unknown;
  readonly sourceWorkspaceId?: unknown;
  /** In place of all this: a whole folder of the recent list. */
  readonly projectRootPath?: unknown;
}

interface ResourceTransferServices {
  readonly resolveWorkspaceResource: WorkspaceResourceResolver;
  requireRecentWorkspacePath(folderPath: unknown): Promise<string>;
  readonly dragSessions?: ResourceDragSessions;
}

const MAX_RESOURCES = 32;

export function registerResourceTransferIpcHandlers(
  ipc: TrustedIpcMain,
  { resolveWorkspaceResource, requireRecentWorkspacePath, dragSessions }: ResourceTransferServices,
): void {
  async function resolve(
    event: RequestEvent,
    { resources, rootPath, sourceWorkspaceId, projectRootPath }: ResourceRequest,
  ): Promise<readonly (ResolvedResource | ResolvedProjectRoot)[]> {
    if (projectRootPath !== undefined) {
      return [{ absolutePath: await requireRecentWorkspacePath(projectRootPath), entryType: 'directory' }];
    }
    if (!Array.isArray(resources) || resources.length === 0 || resources.length > MAX_RESOURCES) {
      throw new TypeError('Between 1 and 32 resource references are required.');
    }
    if (!resources.every(isWorkspaceResourceReference) && usableText(sourceWorkspaceId) === null) {
      throw new Error('Legacy drag paths require an explicit source project identity.');
    }
    const owner = { legacyRoot: rootPath, legacyWorkspaceId: sourceWorkspaceId };
    return Promise.all(resources.map((resource) => resolveWorkspaceResource(event, resource, owner)));
  }

  const handle = (channel: string, answer: (event: RequestEvent, request: object) => Promise<unknown>) =>
    ipc.handle(channel, async (event, payload) => (await answer(event, Object(payload))) as Wire);

  handle('resource-transfer:resolve', resolve);
  handle('resource-transfer:inspect-drop', (_, { paths }: { paths?: unknown }) =>
    inspectLocalResourceDrop(paths),
  );
  handle('resource-transfer:start-drag', async (event, request: ResourceRequest) => {
    if (request.projectRootPath !== undefined) {
      throw new Error('Project roots require the dedicated drag channel.');
    }
    return dragSessions?.start(event, request) ?? false;
  });
  handle(
    'resource-transfer:start-project-drag',
    async (event, request: { path?: unknown }) =>
      dragSessions?.start(event, { projectRootPath: request.path }) ?? false,
  );
  handle('resource-transfer:preview-drag', async (event) => dragSessions?.preview(event) ?? null);
  handle('resource-transfer:claim-drop', async (event, drop) => dragSessions?.claim(event, drop) ?? null);
}
