import type { DragEvent } from 'react';
import type { ResourceTransferBridge } from '#shared/desktop-bridge/resource-transfer-bridge.ts';
import { projectLocalResourcePath } from '#shared/workspace-resource-reference.ts';
import type { DataNode } from '#ui/core/data-node.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { resolveWorkspaceResource } from '../desktop-workspace/workbench-data-port.ts';

/** Puts the paths of dragged entries into the drag, so that other applications can take them. */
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

/** As text only: the browser does not pass on file URLs that a page puts into a drag. */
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
