/*
 * Answers the pages' requests about dragged and dropped resources. Resolving and holding share one
 * path: the request's shape is checked, then each resource goes to the resolver, or a project root
 * to the lookup of recent workspaces. Holding adds one step, passing the resolved absolute paths
 * to the page. Drops from other applications skip the resolver and are only inspected.
 */
import { usableText } from '#shared/fields.ts';
import type { RequestEvent } from '#runtime/port.ts';
import {
  HELD_FILES_FIELD,
  resourceTransferBridge,
  type ResolvedProjectRoot,
  type ResolvedResource,
} from '#shared/files/resource-transfer-bridge.ts';
import { isWorkspaceResourceReference } from '#shared/files/workspace-resource-reference.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import { inspectLocalResourceDrop } from './inspect-resource-drop.ts';
import type { WorkspaceResourceResolver } from './workspace-resource-resolver.ts';

interface ResourceTransferServices {
  readonly resolveWorkspaceResource: WorkspaceResourceResolver;
  requireRecentWorkspacePath(folderPath: unknown): Promise<string>;
}

const MAX_RESOURCES = 32;

interface UncheckedRequest {
  readonly resources?: unknown;
  readonly rootPath?: unknown;
  readonly sourceWorkspaceId?: unknown;
}

export function registerResourceTransferIpcHandlers(
  ipc: TrustedIpcMain,
  { resolveWorkspaceResource, requireRecentWorkspacePath }: ResourceTransferServices,
): void {
  async function resolveAll(
    event: RequestEvent,
    { resources, rootPath, sourceWorkspaceId }: UncheckedRequest,
  ): Promise<readonly ResolvedResource[]> {
    if (!Array.isArray(resources) || resources.length === 0 || resources.length > MAX_RESOURCES) {
      throw new TypeError('Between 1 and 32 resource references are required.');
    }
    // One plain path among references is enough to require the id. The resolver itself accepts a
    // plain path without an id, so this check is what makes it mandatory here.
    if (!resources.every(isWorkspaceResourceReference) && usableText(sourceWorkspaceId) === null) {
      throw new Error('Legacy drag paths require an explicit source project identity.');
    }
    const owner = { legacyRoot: rootPath, legacyWorkspaceId: sourceWorkspaceId };
    // The owner goes along with each resource, but the resolver uses it only for plain paths.
    // Results keep the order of the request, and a single refusal rejects them all.
    return Promise.all(resources.map((resource) => resolveWorkspaceResource(event, resource, owner)));
  }

  async function resolveReferences(
    event: RequestEvent,
    { projectRootPath, ...request }: UncheckedRequest & { readonly projectRootPath?: unknown },
  ): Promise<readonly (ResolvedResource | ResolvedProjectRoot)[]> {
    // When a project root is given, any resources in the same request are ignored, and the answer
    // is that one directory.
    if (projectRootPath === undefined) return resolveAll(event, request);
    return [{ absolutePath: await requireRecentWorkspacePath(projectRootPath), entryType: 'directory' }];
  }

  answerRequests(ipc, resourceTransferBridge, {
    resolveResourceReferences: resolveReferences,
    async holdResources(event, request) {
      // Everything is resolved before the page gets any path, so a request with one bad resource
      // holds nothing.
      const entries = await resolveReferences(event, request);
      const paths = entries.map(({ absolutePath }) => absolutePath);
      await event.page.holdFiles(HELD_FILES_FIELD, paths);
    },
    inspectResourceDrop: (_, { paths }) => inspectLocalResourceDrop(paths),

    // Drags that end in other applications take a native module, which no platform has yet.
    startResourceDrag: () => false,
    startProjectRootDrag: () => false,
    previewResourceDrag: () => null,
    claimResourceDrop: () => null,
  });
}
