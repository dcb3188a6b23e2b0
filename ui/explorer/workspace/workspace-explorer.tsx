/*
 * Joins the workspace model and the props of the host into one ExplorerTree and keeps no state of
 * its own. Nodes, selection and loading states flow down, and events go back to navigation, to the
 * tree or to a callback of the host, which often gets the workspace state as well. Whether
 * copying, moving and importing are offered depends on both the permissions and the methods of the
 * storage.
 */
import { useCallback, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { isDocumentDataNode, type DataNode } from '../../core/data-node.ts';
import { defaultDataCapabilities } from '../../core/data-port.ts';
import { readDocumentAhead } from '../../editor-area/document-view/use-document-input.ts';
import { ExplorerTree } from '../tree/explorer-tree.tsx';
import { renderSlot, type DataWorkspaceProps, type DataWorkspaceSlot } from './data-workspace-props.ts';
import type { DataWorkspaceModel } from './use-data-workspace.ts';

interface WorkspaceExplorerProps {
  readonly host: DataWorkspaceProps;
  readonly model: DataWorkspaceModel;
}

/** The tree of a workspace, with what the host, its storage and its permissions allow. */
export function WorkspaceExplorer({ host, model }: WorkspaceExplorerProps): ReactNode {
  const { state, tree, treeState, navigation } = model;
  const { dataPort } = state;
  const { explorerNodeActionSlot, explorerFolderActionSlot } = host;
  const { onExplorerRootClick, onExplorerRootContextMenu, onExplorerNodeContextMenu, onExplorerNodeAction } =
    host;
  const { t } = useLocalization();
  // The host overrides the defaults one by one. A capability given explicitly as undefined
  // overrides too, and then counts as not allowed.
  const may = { ...defaultDataCapabilities, ...host.capabilities };
  // Permission and storage must agree. With move allowed but no moveNode, cutting is not offered,
  // while pasting remains as long as copying is possible.
  const canMove = may.move && dataPort.moveNode !== undefined;
  // Decides on duplicating as well as copying. Pasting needs only one of the two flags, since the
  // clipboard may hold copied or cut entries.
  const canCopy = may.copy && dataPort.copyNode !== undefined;
  // Changes only with the slot or the workspace state. The tree gets it only when the host fills
  // the slot, and otherwise undefined.
  const renderNodeActions = useCallback(
    (node: DataNode) => renderSlot(explorerNodeActionSlot, state, node),
    [explorerNodeActionSlot, state],
  );
  const renderFolderActions = useCallback(
    (folder: DataNode) => renderSlot(explorerFolderActionSlot, state, folder),
    [explorerFolderActionSlot, state],
  );
  // A slot that the host leaves out stays undefined, so that the tree can tell it from one that
  // draws nothing. Unlike the two callbacks above, these functions are new on each render.
  const renderInTree = (slot: DataWorkspaceSlot | undefined) =>
    slot === undefined ? undefined : () => renderSlot(slot, state);

  // While the tree state is pending, an empty list stands in for the nodes. Commands that are not
  // possible are passed as undefined, not as functions that do nothing, and the root and context
  // menu handlers are wrapped only if the host has given them. Selecting, toggling and showing
  // more start work that is not waited for.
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
      showRoot={host.showExplorerRoot}
      rootLabel={host.labels?.root}
      loadingLabel={host.labels?.loadingWorkspace ?? t('shared-ui.explorer.loadingWorkspace')}
      loadingPresentation={host.explorerLoadingPresentation}
      fileIconTheme={host.fileIconTheme}
      dragWorkspaceId={host.workspace.id}
      dragExportHint={host.dragExportHint}
      resourceDragEntries={host.resourceDragEntries}
      onAimAtNodes={host.onAimAtNodes}
      onExportNodes={host.onExportNodes}
      onResolveFileDrop={host.onResolveFileDrop}
      canMoveNodes={canMove}
      onMoveNodes={model.moveNodes}
      onImportFiles={may.create && dataPort.importFiles ? model.importFiles : undefined}
      onCopyNodes={canCopy ? host.onCopyNodes : undefined}
      onDuplicateNodes={canCopy ? host.onDuplicateNodes : undefined}
      onCutNodes={canMove ? host.onCutNodes : undefined}
      onForgetCut={host.onForgetCut}
      onPasteNodes={canCopy || canMove ? host.onPasteNodes : undefined}
      onSelectNode={(node, intent) => void navigation.activateNode(node, intent)}
      onPressNode={(node) => {
        // Reading begins with the press, before the selection arrives through onSelectNode, so the
        // content may be there sooner. Entries that are not documents have nothing to read ahead,
        // but the host hears of every press.
        if (isDocumentDataNode(node)) readDocumentAhead(dataPort, node);
        host.onPressNode?.(node);
      }}
      onEnterDocument={host.onEnterDocument}
      onSelectAll={navigation.selectAll}
      onToggleFolder={(node, expanded) =>
        void tree.toggleFolder(node, expanded, host.folderExpansionStrategy)
      }
      onShowMore={(lastPath) => void tree.showMore(lastPath)}
      onRootClick={onExplorerRootClick && ((event) => onExplorerRootClick(state, event))}
      onRootContextMenu={onExplorerRootContextMenu && ((event) => onExplorerRootContextMenu(state, event))}
      onNodeContextMenu={
        onExplorerNodeContextMenu && ((node, event) => onExplorerNodeContextMenu(state, node, event))
      }
      onNodeAction={onExplorerNodeAction && ((node, action) => onExplorerNodeAction(state, node, action))}
      renderListStart={renderInTree(host.explorerListStartSlot)}
      renderListEnd={renderInTree(host.explorerListEndSlot)}
      renderRootContent={renderInTree(host.explorerRootContentSlot)}
      renderRootActions={renderInTree(host.explorerRootActionSlot)}
      renderNodeActions={explorerNodeActionSlot === undefined ? undefined : renderNodeActions}
      renderFolderActions={explorerFolderActionSlot === undefined ? undefined : renderFolderActions}
    />
  );
}
