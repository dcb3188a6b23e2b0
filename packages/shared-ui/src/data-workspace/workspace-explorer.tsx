/*
 * Turns a workspace model and its host's props into the props of the explorer tree. What the user
 * may do is worked out first, from the host's capabilities and from what the data port implements.
 * Import, copy, duplicate, cut and paste handlers are then handed over only where both allow them.
 * Host callbacks that need the workspace state are wrapped so that the tree itself need not know
 * of it.
 */
import { useCallback, type ReactNode } from 'react';
import type { DataNode } from '../core/data-node.ts';
import { defaultDataCapabilities } from '../core/data-port.ts';
import { ExplorerTree } from '../explorer/explorer-tree.tsx';
import { renderSlot, type DataWorkspaceProps } from './data-workspace-props.ts';
import type { DataWorkspaceModel } from './use-data-workspace.ts';

interface WorkspaceExplorerProps {
  readonly host: DataWorkspaceProps;
  readonly model: DataWorkspaceModel;
}

/** The tree of a workspace, with what the host, its storage and its permissions allow. */
export function WorkspaceExplorer({ host, model }: WorkspaceExplorerProps): ReactNode {
  const { state, tree, treeState, navigation } = model;
  const { dataPort } = state;
  const { explorerListStartSlot, explorerListEndSlot, explorerNodeActionSlot } = host;
  const { onExplorerRootContextMenu, onExplorerNodeContextMenu } = host;
  // The host's capabilities are spread last, so each key it gives replaces the default, while a
  // key it leaves out keeps the default. A key given as undefined also replaces the default, and
  // then counts as not allowed.
  const may = { ...defaultDataCapabilities, ...host.capabilities };
  // Permission alone is not enough. With `move` allowed but no `moveNode` on the port, this is
  // false and the tree gets no cut handler.
  const canMove = may.move && dataPort.moveNode !== undefined;
  const canCopy = may.copy && dataPort.copyNode !== undefined;
  // The hook runs whether or not the host has a slot, because React needs the same hooks in each
  // render. Without a slot, the tree is given undefined below instead of this callback.
  const renderNodeActions = useCallback(
    (node: DataNode) => explorerNodeActionSlot?.(state, node),
    [explorerNodeActionSlot, state],
  );

  // While the tree state is pending, the tree gets an empty list instead of `shownNodes`. Paste
  // needs only one of the two rights, since a clipboard can hold a copy or a cut.
  return (
    <ExplorerTree
      nodes={treeState.pending ? [] : model.shownNodes}
      activePath={state.activePath}
      selectedPaths={navigation.selectedPaths}
      cutPaths={host.explorerCutPaths}
      currentFolderPath={state.currentFolderPath}
      expandedPaths={treeState.expandedPaths}
      loadingPaths={treeState.loadingPaths}
      rootLoading={state.rootLoading}
      rootError={state.loadError}
      showRoot={false}
      loadingPresentation={host.explorerLoadingPresentation}
      fileIconTheme={host.fileIconTheme}
      dragWorkspaceId={host.workspace.id}
      dragExportHint={host.dragExportHint}
      resourceDragEntries={host.resourceDragEntries}
      onExportNodes={host.onExportNodes}
      onResolveFileDrop={host.onResolveFileDrop}
      canMoveNodes={canMove}
      onMoveNodes={model.moveNodes}
      onImportFiles={may.create && dataPort.importFiles ? model.importFiles : undefined}
      onCopyNodes={canCopy ? host.onCopyNodes : undefined}
      onDuplicateNodes={canCopy ? host.onDuplicateNodes : undefined}
      onCutNodes={canMove ? host.onCutNodes : undefined}
      onPasteNodes={canCopy || canMove ? host.onPasteNodes : undefined}
      onSelectNode={(node, intent) => void navigation.activate(node, intent)}
      onSelectAll={navigation.selectAll}
      onToggleFolder={(node, expanded) =>
        void tree.toggleFolder(node, expanded, host.folderExpansionStrategy)
      }
      onRootContextMenu={onExplorerRootContextMenu && ((event) => onExplorerRootContextMenu(state, event))}
      onNodeContextMenu={
        onExplorerNodeContextMenu && ((node, event) => onExplorerNodeContextMenu(state, node, event))
      }
      renderListStart={explorerListStartSlot ? () => renderSlot(explorerListStartSlot, state) : undefined}
      renderListEnd={explorerListEndSlot ? () => renderSlot(explorerListEndSlot, state) : undefined}
      renderNodeActions={explorerNodeActionSlot && renderNodeActions}
    />
  );
}
