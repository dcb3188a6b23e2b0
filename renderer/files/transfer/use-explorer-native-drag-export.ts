import type { DragEvent } from 'react';
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import { projectLocalResourcePath } from '#shared/files/workspace-resource-reference.ts';
import type { DataNode } from '#ui/core/data-node.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';
import { heldFiles } from './held-files.ts';
import type { ResolvedWorkspaceResource } from '../workbench-data-port.ts';

type Resolve = (resource: string) => Pick<ResolvedWorkspaceResource, 'folder' | 'providerPath'> | null;

/** What the explorer calls when a drag begins, so that other applications can take the entries. */
export function useExplorerNativeDragExport(
  { resourceDragSessionSupported, startResourceDrag }: ResourceTransferBridge,
  resolve: Resolve,
  onExportFailedChange: (failed: boolean) => void,
): (nodes: readonly DataNode[], event: DragEvent) => void {
  return useStableEventCallback((nodes: readonly DataNode[], event: DragEvent) => {
    onExportFailedChange(false);
    try {
      buildResourceDragEntries(nodes, event, resolve);
      const { dataTransfer } = event;
      // A file manager would take them out of the project if it could.
      if (heldFiles?.addTo(dataTransfer, nodes.map(identifyNode))) dataTransfer.effectAllowed = 'copy';
    } catch (error) {
      console.error('The dragged entries could not be exported:', error);
      event.preventDefault();
      onExportFailedChange(true);
      return;
    }
    if (!resourceDragSessionSupported) return;
    event.preventDefault(); // the system runs the drag instead
    startResourceDrag({ resources: nodes.map(identifyNode) }).then(
      (started) => onExportFailedChange(!started),
      () => onExportFailedChange(true),
    );
  });
}

/** As text, for fields that take one: the browser does not pass on file URLs that a page puts into a drag. */
function buildResourceDragEntries(
  nodes: readonly DataNode[],
  { dataTransfer }: DragEvent,
  resolve: Resolve,
): void {
  const paths = nodes.map((node) => {
    const target = resolve(identifyNode(node));
    if (!target) throw new Error('The dragged resource is no longer available.');
    return projectLocalResourcePath(target.folder.workspace.path, target.providerPath ?? '.');
  });
  dataTransfer.setData('text/plain', paths.join('\n'));
}

export function identifyNode({ resourceUri, path }: DataNode): string {
  return resourceUri ?? path;
}
