import type { DragEvent } from 'react';
import type { ResourceTransferBridge } from '#shared/desktop-bridge/resource-transfer-bridge.ts';
import { projectLocalResourcePath } from '#shared/workspace-resource-reference.ts';
import type { DataNode } from '#ui/core/data-node.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { resolveWorkspaceResource } from '../desktop-workspace/workbench-data-port.ts';

/** Lets other applications take what is dragged out of the explorer. */
export function exportDraggedEntries(
  workspace: WorkbenchWorkspace,
  { resourceDragSessionSupported, startResourceDrag }: ResourceTransferBridge,
  nodes: readonly DataNode[],
  event: DragEvent,
  onExportFailedChange: (failed: boolean) => void,
): void {
  onExportFailedChange(false);
  try {
    writeResourceDragData(workspace, nodes, event.dataTransfer);
  } catch (error) {
    console.error('The dragged entries could not be exported:', error);
    event.preventDefault();
    onExportFailedChange(true);
    return;
  }
  if (!resourceDragSessionSupported) return;
  event.preventDefault(); // the system runs the drag instead
  startResourceDrag({ resources: nodes.map(({ resourceUri, path }) => resourceUri ?? path) }).then(
    (started) => onExportFailedChange(!started),
    () => onExportFailedChange(true),
  );
}

/** As text only: the browser hands no file addresses of a page to other applications, it puts an empty one there. */
function writeResourceDragData(
  workspace: WorkbenchWorkspace,
  nodes: readonly DataNode[],
  transfer: DataTransfer,
): void {
  const paths = nodes.map((node) => {
    const { folder, providerPath } = resolveWorkspaceResource(workspace, node.resourceUri ?? node.path);
    return projectLocalResourcePath(folder.workspace.path, providerPath ?? '.');
  });
  transfer.setData('text/plain', paths.join('\n'));
}
