/*
 * Joins the tree, the navigation, the links and the open document of a workspace into one model.
 * The hooks run in the order the data needs: the tree yields the nodes, the navigation the active
 * path, and only then can the active node be looked up. The rows to show are derived from the
 * nodes separately, while `state` carries the unfiltered ones. `state` is renewed when one of its
 * memo dependencies changes, and its getters read the open document only on access.
 */
import { useEffect, useMemo } from 'react';
import { isDocumentDataNode, type DataNode } from '../../core/data-node.ts';
import { getDataResourceParent } from '../../core/data-resource-path.ts';
import { useWorkspaceLinks } from './use-workspace-links.ts';
import { withEditorDocumentOperations } from '../../documents/moves/document-resource-operations.ts';
import { buildExplorerVisibleModel } from '../tree/explorer-visible-model.ts';
import type { ViewerEnvironment } from '../../viewers/viewer-contract.ts';
import type { DataWorkspaceProps, DataWorkspaceState } from './data-workspace-props.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentInputState } from '../../documents/inputs/document-input-runtime.ts';
import { getEditorStorageIdentity } from '../../documents/inputs/editor-storage-identity.ts';
import { getOpenDocuments } from '../../documents/open-documents.ts';
import { listLoadedNodes } from './loaded-nodes.ts';
import { getShownNodes, markStatuses } from './shown-nodes.ts';
import { useWorkspaceNavigation, type WorkspaceNavigation } from './use-workspace-navigation.ts';
import { useActiveNode, useWorkspaceTree } from './use-workspace-tree.ts';
import { ROOT_FOLDER_KEY, type WorkspaceTree, type WorkspaceTreeState } from './workspace-tree.ts';

export interface DataWorkspaceModel {
  readonly state: DataWorkspaceState;
  readonly tree: WorkspaceTree;
  readonly treeState: WorkspaceTreeState;
  readonly navigation: WorkspaceNavigation;
  /** The top level of the explorer. */
  readonly shownNodes: readonly DataNode[];
  /** Storage has nothing at the active path. */
  readonly isMissing: boolean;
  readonly moveNodes: (nodes: readonly DataNode[], targetFolderPath: string | null) => Promise<void>;
  readonly importFiles: (files: readonly File[], targetFolderPath: string | null) => Promise<void>;
}

/** Everything about a workspace that is not its look. */
export function useDataWorkspace(props: DataWorkspaceProps): DataWorkspaceModel {
  const { refreshKey, filesVisibility, entryStatuses, onActiveNodeChange } = props;
  // All code below uses this wrapped port, not the one in the props.
  const dataPort = withEditorDocumentOperations(props.dataPort);
  const [tree, treeState] = useWorkspaceTree(dataPort, props);
  const { nodes, expandedPaths, loadingPaths, error: loadError, pending } = treeState;
  // Filtering comes first, so entries that are not shown need no mark. Filtering copies each
  // folder that has children, so without the memo every render would bring new folder objects.
  const shownNodes = useMemo(
    () => markStatuses(getShownNodes(nodes, filesVisibility), entryStatuses),
    [nodes, filesVisibility, entryStatuses],
  );

  const navigation = useWorkspaceNavigation({
    tree,
    activePath: props.activePath,
    defaultActivePath: props.defaultActivePath ?? null,
    onActivePathChange: props.onActivePathChange,
    // Passed as a function, so the rows are worked out only when the navigation asks for them. The
    // keys are the paths of rows that can be seen with the current expanded folders.
    getVisiblePaths: () => [
      ...buildExplorerVisibleModel(shownNodes, { expandedPaths, loadingLabel: '' }).pathToIndex.keys(),
    ],
  });
  const { activePath, selectedPaths, requestActiveNodeChange } = navigation;
  const { node: activeNode, isMissing } = useActiveNode(tree, activePath, dataPort, refreshKey);
  // Runs again when the callback itself changes, so a host that passes a new function on every
  // render is called after every render.
  useEffect(() => onActiveNodeChange?.(activeNode), [activeNode, onActiveNodeChange]);

  const { onOpenExternalUrl } = props;
  const { documentNavigation, markdownEnvironment } = useWorkspaceLinks({
    tree,
    nodes,
    dataPort,
    requestActiveNodeChange,
    onOpenExternalUrl,
  });
  const { fileIconTheme, editorInteractionPreferences, htmlTrustMode, resolveOfficeEditorActions } = props;
  const { openExternalFile } = dataPort;
  // This object is a dependency of `state` below. Made anew on each render, it would renew `state`
  // each time as well.
  const viewerEnvironment = useMemo(
    (): ViewerEnvironment => ({
      documentNavigation,
      openExternalFile,
      fileIconTheme,
      editorInteractionPreferences,
      htmlTrustMode,
      resolveOfficeEditorActions,
      filesVisibility,
    }),
    [
      documentNavigation,
      openExternalFile,
      fileIconTheme,
      editorInteractionPreferences,
      htmlTrustMode,
      resolveOfficeEditorActions,
      filesVisibility,
    ],
  );
  const rootLoading = pending || loadingPaths.has(ROOT_FOLDER_KEY);
  // Several folders can be loading at once, and only the first is given. With none it is null.
  const [loadingPath = null] = loadingPaths;
  const state = useMemo(
    (): DataWorkspaceState => ({
      tree: nodes,
      activePath,
      activeNode,
      selectedPaths: [...selectedPaths],
      // Each access walks all loaded entries and returns a new array. A selected path that is not
      // loaded is left out.
      get selectedNodes() {
        return listLoadedNodes(nodes).filter(({ path }) => selectedPaths.has(path)); // too slow for every render
      },
      currentFolderPath: activeNode?.type === 'folder' ? activePath : getDataResourceParent(activePath),
      selectedFile: isDocumentDataNode(activeNode) ? activeNode : null,
      // This and the getters below ask the open document at the moment of access. A change in that
      // document alone does not renew `state`, so a value taken earlier can be out of date.
      // Spreading `state` into another object would run all getters and fix their values.
      get fileContent() {
        return readOpenFile(dataPort, activeNode)?.content ?? null;
      },
      get fileLoading() {
        return readOpenFile(dataPort, activeNode)?.loading ?? false;
      },
      get fileError() {
        return readOpenFile(dataPort, activeNode)?.error ?? null;
      },
      get fileUrl() {
        return readOpenFile(dataPort, activeNode)?.fileUrl ?? null;
      },
      get fileUrlLoading() {
        return readOpenFile(dataPort, activeNode)?.fileUrlLoading ?? false;
      },
      get fileUrlError() {
        return readOpenFile(dataPort, activeNode)?.fileUrlError ?? null;
      },
      loadingPath,
      loadError,
      rootLoading,
      dataPort,
      viewerEnvironment,
      markdownEnvironment,
    }),
    [
      nodes,
      activePath,
      activeNode,
      selectedPaths,
      loadingPath,
      loadError,
      rootLoading,
      dataPort,
      viewerEnvironment,
      markdownEnvironment,
    ],
  );

  return {
    state,
    tree,
    treeState,
    navigation,
    shownNodes,
    isMissing,
    moveNodes: tree.moveNodes,
    // The folder is loaded only after the switch to it was accepted. When the import yields no
    // entry, or the switch is refused, nothing more happens.
    async importFiles(files, targetFolderPath) {
      const node = await tree.importFiles(files, targetFolderPath);
      if (node && (await requestActiveNodeChange(node)) && node.type === 'folder') {
        await tree.loadFolder(node.path);
      }
    },
  };
}

/**
 * Null when the entry is no document or is not open, which the getters turn into null or false. If
 * several are open for the same storage and path, the first one counts.
 */
function readOpenFile(port: DataPort, node: DataNode | null): DocumentInputState | null {
  if (!isDocumentDataNode(node)) return null;
  const [opened] = getOpenDocuments(getEditorStorageIdentity(port), node.path);
  return opened?.input.getSnapshot() ?? null;
}
