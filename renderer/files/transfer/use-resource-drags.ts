/*
 * Joins the parts of dragging for one workspace into the props of the explorer and of the editor
 * panes. The preview of a drag run by the system goes to both sides: the explorer gets its
 * entries, the pane drop decides by it what to accept. A drag that starts in the explorer is first
 * exported and then, if the browser still runs it, announced to the pane drop.
 */
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import type { DataWorkspaceProps } from '#ui/explorer/workspace/data-workspace-props.ts';
import type { EditorPaneFileDrop } from '#ui/editor-area/panes/editor-pane.tsx';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { usePassingState } from '#ui/kit/hooks/use-passing-state.ts';
import { resolveWorkspaceResource } from '../workbench-data-port.ts';
import { claimDroppedFiles } from './dropped-files.ts';
import { useResourceDragPreview } from './resource-drag-state.ts';
import { useEditorPaneFileDrop } from './use-editor-pane-file-drop.ts';
import { heldFiles } from './held-files.ts';
import { identifyNode, useExplorerNativeDragExport } from './use-explorer-native-drag-export.ts';

interface ResourceDrags {
  readonly explorer: Pick<
    DataWorkspaceProps,
    'resourceDragEntries' | 'onAimAtNodes' | 'onExportNodes' | 'onResolveFileDrop'
  >;
  readonly fileDrop: EditorPaneFileDrop;
}

/** Drags of explorer entries: to a pane of the editor area, out of the window, and back into it. */
export function useResourceDrags(
  desktop: ResourceTransferBridge,
  workspace: WorkbenchWorkspace,
  openDocumentAtPaneEdge: EditorWorkbench['openDocumentAtPaneEdge'],
): ResourceDrags {
  const native = useResourceDragPreview();
  const [exportFailed, setExportFailed] = usePassingState(false);
  const fileDrop = useEditorPaneFileDrop(
    desktop,
    native,
    workspace.folders[0]!.workspace.id,
    openDocumentAtPaneEdge,
  );
  // The export asks for null and not for an exception. It then gives up the whole drag and reports
  // the failure.
  const resolve = (resource: string) => {
    try {
      return resolveWorkspaceResource(workspace, resource);
    } catch {
      return null; // its folder has just been removed
    }
  };
  const exportNodes = useExplorerNativeDragExport(desktop, resolve, setExportFailed);

  const explorer: ResourceDrags['explorer'] = {
    resourceDragEntries: native?.entries ?? null,
    // Uses the same `identifyNode` as the export, which compares the joined names in order. Other
    // names here would make the held files look like those of another drag.
    onAimAtNodes: (nodes) => heldFiles?.prepare({ resources: nodes.map(identifyNode) }),
    onExportNodes(nodes, event) {
      exportNodes(nodes, event);
      // The default is prevented when the export has failed or when the system takes over the
      // drag. In the second case the pane drop begins through `native` instead.
      if (!event.defaultPrevented) fileDrop.begin();
    },
    ...(desktop.resourceDragSessionSupported && {
      // Without support for system drags the spread adds nothing, so the explorer finds no such
      // callback at all.
      async onResolveFileDrop(files, targetFolderPath) {
        const source = { kind: 'files', files } as const;
        const claimed = await claimDroppedFiles(
          desktop,
          source,
          'explorer-move',
          targetFolderPath ?? undefined,
        );
        // Null tells that the files were not claimed and are still plain files.
        return claimed.kind === 'workspace-entries' ? claimed.entries : null;
      },
    }),
  };
  // A failed export shows up in the same flag as a failed drop.
  return { explorer, fileDrop: { ...fileDrop, dropFailed: fileDrop.dropFailed || exportFailed } };
}
