/*
 * Joins the folders of a window with its editors: one data port over all folders serves the
 * explorer, the location bar, the editors and the clipboard. What changes on disk comes in through
 * the folder watches; moves are noted first, then documents are invalidated, vanished editors
 * closed and the files listed again. A choice in the explorer, a created entry and the first
 * document of an opened project go through the same open function, so that one active path results
 * for the whole window.
 */
import { useCallback, useEffect, useMemo, useReducer, useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { useAppearance } from '#ui/appearance/appearance-root-provider.tsx';
import { isDocumentDataNode, type DataNode, type DataNodeStatus } from '#ui/core/data-node.ts';
import { replacedFiles } from '#ui/core/replaced-files.ts';
import { createWorkspaceResourceUri } from '#ui/core/resource-uri.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { createWorkspaceContentChange } from '#ui/core/workspace-content-change.ts';
import { followResourceMove } from '#ui/documents/moves/document-resource-operations.ts';
import { getEditorStorageIdentity } from '#ui/documents/inputs/editor-storage-identity.ts';
import { invalidateDocumentInputs } from '#ui/documents/open-documents.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { renderSlot, type DataWorkspaceState } from '#ui/explorer/workspace/data-workspace-props.ts';
import { countPaneColumns } from '#ui/editor-area/panes/editor-pane-layout.ts';
import { DataWorkspace } from '#ui/explorer/workspace/data-workspace.tsx';
import { describeFileClipboardNotice } from '#ui/explorer/workspace/file-clipboard-notice.ts';
import { isEmptyWorkspace } from '#ui/explorer/workspace/shown-nodes.ts';
import { useFileClipboardController } from '#ui/explorer/workspace/use-file-clipboard-controller.ts';
import type { DataWorkspaceExplorerSession } from '#ui/explorer/workspace/workspace-tree.ts';
import { useExplorerEntryActions } from '#ui/explorer/entry-actions/use-explorer-entry-actions.tsx';
import type { EditorInteractionPreferences } from '#ui/viewers/viewer-contract.ts';
import { FollowedEdits } from '../edit-review/followed-edits.tsx';
import { usePreference } from '../preferences/preference.ts';
import {
  createNewMenuSettings,
  experimentalSettings,
  explorerPane,
  filesVisibilitySettings,
  rightSidebarToolsSettings,
} from '../preferences/preferences.ts';
import { useResourceDrags } from './transfer/use-resource-drags.ts';
import { startViewerPack } from '../plug-ins/start-viewer-pack.ts';
import { useRightSidebar } from '../window/right-sidebar/right-sidebar.tsx';
import { documentColumns, MIN_FILE_LIST_WIDTH, useSidePanes } from '../window/side-panes.ts';
import { usePlatformCapabilities } from '../window/titlebar/window-state.ts';
import type { WorkspaceOpenIntent } from '../projects/window-workspaces.ts';
import './workbench-body.css';
import { activeDocument } from './active-document.ts';
import { EmptyProject } from './empty-project.tsx';
import { ExplorerFilePresence } from '../agent-activity/explorer-file-presence.tsx';
import { keepExplorerSession, recallExplorerSession } from './explorer-sessions.ts';
import { goOnWithEntry } from './go-on-with-entry.ts';
import { OpenDocuments } from './open-documents.tsx';
import { TextsWithoutFile } from './texts-without-file.tsx';
import { useActiveEntry } from './use-active-entry.ts';
import { useVanishedEditors } from './use-vanished-editors.ts';
import { useWorkspaceEditors } from './use-workspace-editors.ts';
import { useWorkspaceFolderWatches } from './use-workspace-folder-watches.ts';
import { useWorkspaceOpenIntent } from './use-workspace-open-intent.ts';
import {
  createWorkbenchDataPort,
  findWorkspaceResource,
  resolveWorkspaceResource,
} from './workbench-data-port.ts';
import { createWorkspaceEditorServices } from './workspace-editor-services.ts';
import { WorkspaceLocationBar } from './workspace-location-bar.tsx';

export interface WorkbenchBodyProps {
  readonly desktop: DesktopBridge;
  /**
   * Needs at least one folder, because the first is read without a check.
   */
  readonly workspace: WorkbenchWorkspace;
  /** Below the files. */
  readonly navigation: ReactNode;
  readonly editorInteractionPreferences: EditorInteractionPreferences;
  /** What has changed since the last commit; absent without source control. */
  readonly entryStatuses?: ReadonlyMap<string, DataNodeStatus> | undefined;
  /** Absent while the window has one folder only. */
  readonly onRemoveFolder?: ((path: string) => void) | undefined;
  /** Which document to open first in a project that was just opened. */
  readonly openIntent: WorkspaceOpenIntent | null;
  /**
   * Gets the id alone when the opening is done or was not needed, and an error as well when it
   * failed.
   */
  readonly onIntentConsumed: (intentId: string, error?: unknown) => void;
}

const CAPABILITIES = { create: true, rename: true, delete: true, move: true, copy: true, write: true };

/** The folders of a window and the documents that are open. */
export function WorkbenchBody(props: WorkbenchBodyProps): ReactNode {
  const { desktop, workspace, navigation } = props;
  const { t } = useLocalization();
  const { folders } = workspace;
  const { workspace: primary } = folders[0]!;
  // Kept while its inputs stay the same: the open intent depends on the port, and a new one on
  // each render would abandon its search and begin again. The services are keyed by folder id.
  const port = useMemo(() => {
    const ports = folders.map(
      ({ id, workspace: { path } }) => [id, createWorkspaceEditorServices(path, desktop)] as const,
    );
    return createWorkbenchDataPort(workspace, new Map(ports), desktop);
  }, [workspace, folders, desktop]);
  // The function stays the same across renders and ignores what callers pass to it. Each call
  // counts, so two calls from 0 give 2.
  const [refreshKey, listFilesAgain] = useReducer((count: number) => count + 1, 0);
  const { count: replaced } = useStoreState(replacedFiles);
  const storage = getEditorStorageIdentity(port);
  const editors = useWorkspaceEditors(workspace, port.resolveNode);
  const { activePath, open, openFound, hasChosen, leave, focusPane } = useActiveEntry(editors);
  useEffect(() => {
    // Both fields become null without an active path or when it lies in none of the folders;
    // providerPath can also be null by itself, and then only rootPath is set.
    const place = activePath === null ? null : findWorkspaceResource(workspace, activePath);
    activeDocument.set({
      rootPath: place?.folder.workspace.path ?? null,
      path: place?.providerPath ?? null,
    });
  }, [workspace, activePath]);
  // A plain number, so the effect below runs when the count differs and not on every change of the
  // layout.
  const columns = countPaneColumns(editors.paneLayout.root);
  useEffect(() => documentColumns.replace(columns), [columns]);
  const closeVanished = useVanishedEditors(editors, port.resolveNode);
  // Starts out resolved, so a change without a move before it need not wait. A ref is enough,
  // since nothing that is drawn depends on it.
  const lastMove = useRef(Promise.resolve());
  // The folder is found because the watches only report ids from this same list.
  const rootUriOf = (folderId: string) => folders.find(({ id }) => id === folderId)!.uri;
  // The handlers may be new on each render: the hook calls the latest ones without starting its
  // watches again.
  useWorkspaceFolderWatches(
    {
      folders,
      onEntryMoved(move, folderId) {
        const rootUri = rootUriOf(folderId);
        const [from, to] = [move.from, move.to].map((path) => createWorkspaceResourceUri(rootUri, path));
        // The watches report the moves of a change before its content, so the promise is in place
        // when closeVanished is given it. The catch keeps it from rejecting, which would end
        // closeVanished before it has looked at any editor.
        lastMove.current = followResourceMove(storage, from!, to!).catch((error: unknown) => {
          console.warn('Unable to follow a moved entry:', error); // its documents say that their files are gone
        });
      },
      onWorkspaceContentChanged(paths, folderId, isGuess) {
        const change = createWorkspaceContentChange({ rootUri: rootUriOf(folderId), paths, isGuess });
        invalidateDocumentInputs(storage, change);
        // Not awaited: it waits for the move and then asks for each changed file that is out of
        // sight, while the listing below can begin at once.
        void closeVanished(change, lastMove.current);
        // No listing for each single file while many are being replaced; their count is part of
        // the refresh key below and brings a new listing when it changes.
        if (!replacedFiles.getState().isUnderWay) listFilesAgain();
      },
    },
    desktop,
  );

  /** For a document that somebody is about to open. */
  function startViewer(node: DataNode): void {
    const place = findWorkspaceResource(workspace, node.path);
    // Folders, entries outside the window and the root of a folder have no document to start a
    // viewer for.
    if (!isDocumentDataNode(node) || !place?.providerPath) return;
    startViewerPack(node, place.folder.workspace.path, place.providerPath);
  }

  const sidebar = useRightSidebar();
  useWorkspaceOpenIntent({
    intent: props.openIntent,
    dataPort: port,
    folders,
    editorHydrated: editors.hydrated,
    // Restored editors count as well as choices. hasChosen also turns true when a search from the
    // location bar begins, before anything is found.
    isInUse: () => editors.state.editors.length > 0 || hasChosen(),
    open,
    consume: props.onIntentConsumed,
    revealAgentWorkbench() {
      // A tool without an entry in the settings counts as enabled; only an explicit false keeps
      // the terminal away.
      if (rightSidebarToolsSettings.get().enabled['terminal'] !== false) sidebar.show('terminal');
    },
  });

  const clipboard = useFileClipboardController({
    dataPort: port,
    workspace: primary,
    onWorkspaceContentChanged: listFilesAgain,
    onActivateNode: (node) => open(node.path, node),
  });
  const { onRemoveFolder } = props;
  // Stays undefined without onRemoveFolder. Otherwise the address of the row is turned into the
  // path on disk, which is what onRemoveFolder takes.
  const removeRoot = useMemo(
    () =>
      onRemoveFolder &&
      (({ path }: DataNode) =>
        onRemoveFolder(resolveWorkspaceResource(workspace, path).folder.workspace.path)),
    [onRemoveFolder, workspace],
  );
  const { fileIconTheme } = useAppearance();
  // After a deletion, leave closes the editors under the deleted entry and forgets a chosen folder
  // at or below it.
  const entryActions = useExplorerEntryActions({
    dataPort: port,
    rootPath: folders[0]!.uri,
    clipboard,
    createNewMenu: usePreference(createNewMenuSettings),
    offersFlows: usePreference(experimentalSettings).enableZodirAdozFiles,
    fileIconTheme,
    primaryModifier: usePlatformCapabilities()?.primaryModifier ?? 'control',
    onRemoveWorkspaceRoot: removeRoot,
    onChanged: listFilesAgain,
    // A document opens in an editor, while a new folder only becomes the chosen entry;
    // goOnWithEntry is told which of the two it was.
    onCreated(path, node, typedAhead) {
      open(path, node);
      goOnWithEntry(path, isDocumentDataNode(node), typedAhead);
    },
    onDeleted: leave,
  });
  const renderEntryActions = entryActions.explorerProps.explorerNodeActionSlot;
  // Depends on the slot and not on entryActions as a whole, so the function changes only with the
  // slot or the workspace.
  const explorerNodeActionSlot = useCallback(
    (state: DataWorkspaceState, node: DataNode): ReactNode => (
      <>
        <ExplorerFilePresence workspace={workspace} node={node} />
        {renderSlot(renderEntryActions, state, node)}
      </>
    ),
    [workspace, renderEntryActions],
  );
  const drags = useResourceDrags(desktop, workspace, editors.openDocumentAtPaneEdge);
  const notice = describeFileClipboardNotice(clipboard.notice, t);
  const { fileList, setFileListCollapsed } = useSidePanes();

  async function openAddress(href: string): Promise<void> {
    await desktop.openExternalUrl(href);
  }
  const filesVisibility = usePreference(filesVisibilitySettings);
  // A load error rules out the offer to create a first document, because an empty tree would then
  // not mean an empty project.
  const renderDocuments = (files: DataWorkspaceState): ReactNode => (
    <OpenDocuments
      folders={folders}
      editors={editors}
      files={files}
      fileDrop={drags.fileDrop}
      onFocusPane={focusPane}
      emptySlot={
        files.loadError === null &&
        isEmptyWorkspace(files.tree, filesVisibility) && (
          <EmptyProject onCreateDocument={entryActions.createDocument} />
        )
      }
    />
  );
  // The order counts: the same folders in another order have a session of their own.
  const shownFolders = folders.map(({ uri }) => uri).join(' '); // the window's own id is new whenever it opens them
  const keepSession = useCallback(
    (session: DataWorkspaceExplorerSession) => keepExplorerSession(shownFolders, session),
    [shownFolders],
  );

  // The refresh key is the sum of both counters, the atomic one only the replacements: after 3
  // listings and 1 replacement they are 4 and 1. The explorer's own action slot has to come after
  // the spread entry actions, or theirs would take its place and the file presence would be lost.
  return (
    <>
      <WorkspaceLocationBar
        folders={folders}
        activePath={activePath}
        resolveNode={port.resolveNode}
        openFound={openFound}
      />
      <DataWorkspace
        workspace={primary}
        dataPort={port}
        capabilities={CAPABILITIES}
        activePath={activePath}
        onActivePathChange={open}
        onOpenExternalUrl={openAddress}
        initialExplorerSession={recallExplorerSession(shownFolders)}
        onExplorerSessionChange={keepSession}
        refreshKey={refreshKey + replaced}
        atomicRefreshKey={replaced}
        filesVisibility={filesVisibility}
        entryStatuses={props.entryStatuses}
        fileIconTheme={fileIconTheme}
        folderExpansionStrategy="optimistic"
        editorInteractionPreferences={props.editorInteractionPreferences}
        showHeader={false}
        showExplorerRoot={false}
        explorerLoadingPresentation="skeleton"
        resizableExplorer
        minExplorerWidth={MIN_FILE_LIST_WIDTH}
        maxExplorerWidth={fileList.maxWidth}
        collapsedExplorerWidth={0}
        explorerWidth={fileList.width}
        explorerCollapsed={fileList.collapsed}
        onExplorerWidthChange={(width) => explorerPane.set({ width })}
        onExplorerCollapsedChange={setFileListCollapsed}
        {...entryActions.explorerProps}
        explorerNodeActionSlot={explorerNodeActionSlot}
        {...drags.explorer}
        dragExportHint={t('workspace.drag.exportHint')}
        explorerCutPaths={clipboard.cutPaths}
        onCopyNodes={clipboard.copyNodes}
        onCutNodes={clipboard.cutNodes}
        onForgetCut={clipboard.forgetCut}
        onEnterDocument={({ path }) => goOnWithEntry(path, true)}
        onPressNode={(node) => node.path !== activePath && startViewer(node)}
        onPasteNodes={(folderPath) => clipboard.pasteNodes(folderPath ?? folders[0]!.uri)}
        onDuplicateNodes={clipboard.duplicateNodes}
        explorerFooterSlot={
          <>
            <TextsWithoutFile editors={editors} />
            {/* Always there: screen readers pass over one that comes together with its text. */}
            <output className="desktop-file-operation-notice" data-tone={clipboard.notice?.tone} dir="auto">
              {notice}
            </output>
            {navigation}
          </>
        }
        mainSlot={renderDocuments}
      />
      <FollowedEdits desktop={desktop} folders={folders} />
      {entryActions.overlay}
    </>
  );
}
