import type { MouseEvent, ReactNode } from 'react';
import type { Failure } from '#shared/coded-error.ts';
import type { AiEditRequest } from '#shared/edit-review/ai-edit-records.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { DataNode, DataNodeStatus, DocumentDataNode, FileContent } from '../../core/data-node.ts';
import type { DataCapabilities, DataPort } from '../../core/data-port.ts';
import type { FilePreviewProps } from '../../editor-area/document-view/file-preview.tsx';
import type { FilesVisibilitySettings } from '../../core/files-visibility.ts';
import type { ExplorerNodeAction } from '../tree/explorer-tree-keys.ts';
import type { ExplorerTreeProps } from '../tree/explorer-tree.tsx';
import type { MarkdownWorkspaceEnvironment } from '../../viewers/markdown-workspace.ts';
import type { ViewerEnvironment } from '../../viewers/viewer-contract.ts';
import type { ExplorerPaneOptions } from './use-explorer-pane.ts';
import type { DataWorkspaceExplorerSession, DataWorkspaceFolderExpansionStrategy } from './workspace-tree.ts';

/** What a host's own parts of the view are told, and how they act on it. */
export interface DataWorkspaceState {
  readonly tree: readonly DataNode[];
  readonly activePath: string | null;
  readonly activeNode: DataNode | null;
  readonly selectedPaths: readonly string[];
  readonly selectedNodes: readonly DataNode[];
  /** Where a new entry goes; null is the top level. */
  readonly currentFolderPath: string | null;
  readonly selectedFile: DocumentDataNode | null;
  /** Of that file, as far as it has been read by now. Nothing draws again for it: the file's own view follows it. */
  readonly fileContent: FileContent | null;
  readonly fileLoading: boolean;
  readonly fileError: Failure | null;
  readonly fileUrl: string | null;
  readonly fileUrlLoading: boolean;
  readonly fileUrlError: Failure | null;
  /** The first of the folders that are being listed; `ROOT_FOLDER_KEY` is the top level. */
  readonly loadingPath: string | null;
  readonly loadError: Failure | null;
  readonly rootLoading: boolean;
  /** The port, whose changes take care of open documents. */
  readonly dataPort: DataPort;
  /** What every viewer of a document is given, whichever folder holds it. */
  readonly viewerEnvironment: ViewerEnvironment;
  /** For the links between documents. */
  readonly markdownEnvironment: MarkdownWorkspaceEnvironment;
}

export type DataWorkspaceSlot = ReactNode | ((state: DataWorkspaceState) => ReactNode);
type DataWorkspaceFolderSlot = DataWorkspaceNodeSlot;
type DataWorkspaceNodeSlot = ReactNode | ((state: DataWorkspaceState, node: DataNode) => ReactNode);

type TreeProps = Pick<
  ExplorerTreeProps,
  | 'fileIconTheme'
  | 'resourceDragEntries'
  | 'onAimAtNodes'
  | 'onExportNodes'
  | 'onResolveFileDrop'
  | 'dragExportHint'
  | 'onCopyNodes'
  | 'onCutNodes'
  | 'onForgetCut'
  | 'onDuplicateNodes'
  | 'onPasteNodes'
  | 'onEnterDocument'
  | 'onPressNode'
>;

type PreviewProps = Partial<
  Pick<FilePreviewProps, 'emptySlot' | 'loadingIndicator' | 'documentSourceKind' | 'viewerExtensionAdapter'>
>;

/** The settings of viewers that come from the host; all others come from the port. */
type HostEnvironment = Pick<
  ViewerEnvironment,
  'editorInteractionPreferences' | 'htmlTrustMode' | 'resolveOfficeEditorActions'
>;

export interface DataWorkspaceProps extends ExplorerPaneOptions, TreeProps, PreviewProps, HostEnvironment {
  /** Another one begins anew, with nothing selected. */
  readonly workspace: Workspace;
  readonly dataPort: DataPort;
  readonly capabilities?: DataCapabilities | undefined;

  /** Left out, the workspace keeps the active path itself. */
  readonly activePath?: string | null | undefined;
  readonly defaultActivePath?: string | null | undefined;
  /** Asked before every step; it refuses by failing. */
  readonly onActivePathChange?:
    | ((path: string | null, node: DataNode | null) => void | Promise<void>)
    | undefined;
  readonly onActiveNodeChange?: ((node: DataNode | null) => void) | undefined;
  /** Without it no link leads out of the workspace. */
  readonly onOpenExternalUrl?: ((href: string) => void | Promise<void>) | undefined;

  /** Read when the workspace is opened. */
  readonly initialExplorerSession?: DataWorkspaceExplorerSession | null | undefined;
  readonly onExplorerSessionChange?: ((session: DataWorkspaceExplorerSession) => void) | undefined;
  readonly defaultExpandedPaths?: readonly string[] | undefined;
  readonly folderExpansionStrategy?: DataWorkspaceFolderExpansionStrategy | undefined;
  readonly filesVisibility?: FilesVisibilitySettings | undefined;
  /** By path, for entries that the storage itself knows no status of. */
  readonly entryStatuses?: ReadonlyMap<string, DataNodeStatus> | undefined;
  /** Another one lists the tree again. */
  readonly refreshKey?: number | undefined;
  /** Changes together with `refreshKey` when everything has been replaced at once, as by a checkout. */
  readonly atomicRefreshKey?: number | undefined;

  readonly showHeader?: boolean | undefined;
  readonly headerSlot?: DataWorkspaceSlot | undefined;
  readonly headerActionSlot?: DataWorkspaceSlot | undefined;
  readonly showExplorerToolbar?: boolean | undefined;
  readonly explorerToolbarSlot?: DataWorkspaceSlot | undefined;
  readonly explorerRailSlot?: DataWorkspaceSlot | undefined;
  /** Takes the place of the tree, which stays as it is behind it. */
  readonly explorerSlot?: DataWorkspaceSlot | undefined;
  readonly explorerFooterSlot?: DataWorkspaceSlot | undefined;
  readonly collapsedExplorerSlot?: DataWorkspaceSlot | undefined;
  readonly explorerListStartSlot?: DataWorkspaceSlot | undefined;
  readonly explorerListEndSlot?: DataWorkspaceSlot | undefined;
  /** A row above the tree that stands for its top level; true unless given. */
  readonly showExplorerRoot?: boolean | undefined;
  /** Shown in that row when a click on it does something. */
  readonly explorerRootContentSlot?: DataWorkspaceSlot | undefined;
  /** Shown in that row when a click on it does nothing. */
  readonly explorerRootActionSlot?: DataWorkspaceSlot | undefined;
  readonly explorerNodeActionSlot?: DataWorkspaceNodeSlot | undefined;
  /** For folders that `explorerNodeActionSlot` gives nothing. */
  readonly explorerFolderActionSlot?: DataWorkspaceFolderSlot | undefined;
  readonly explorerLoadingPresentation?: ExplorerTreeProps['loadingPresentation'] | undefined;
  readonly explorerCutPaths?: ReadonlySet<string> | undefined;
  /** Takes the place of the preview. */
  readonly mainSlot?: DataWorkspaceSlot | undefined;
  /** Above the preview. */
  readonly previewAccessorySlot?: DataWorkspaceSlot | undefined;
  /** False shows the active file without reading it. */
  readonly loadActiveFileSource?: FilePreviewProps['loadSource'];
  readonly showPreviewHeader?: FilePreviewProps['showHeader'];
  readonly previewActionSlot?: FilePreviewProps['actionSlot'];
  readonly hidePreviewSourceView?: boolean | undefined;
  readonly editorSaveMode?: FilePreviewProps['saveMode'] | undefined;
  /** What an agent has changed, while the user looks through it. */
  readonly aiEditRequest?: AiEditRequest | null | undefined;

  readonly onExplorerRootClick?: ((state: DataWorkspaceState, event: MouseEvent) => void) | undefined;
  readonly onExplorerRootContextMenu?: ((state: DataWorkspaceState, event: MouseEvent) => void) | undefined;
  readonly onExplorerNodeContextMenu?:
    | ((state: DataWorkspaceState, node: DataNode, event: MouseEvent) => void)
    | undefined;
  readonly onExplorerNodeAction?:
    | ((state: DataWorkspaceState, node: DataNode, action: ExplorerNodeAction) => void)
    | undefined;
  readonly onCreate?: ((folderPath: string | null, button: HTMLElement) => void) | undefined;
  readonly onMore?: ((state: DataWorkspaceState) => void) | undefined;
  readonly onAccess?: ((folderPath: string | null) => void) | undefined;
  /** In place of our own texts. */
  readonly labels?: { readonly root?: string; readonly loadingWorkspace?: string } | undefined;
}

/** A slot is content, or a function that makes it of what it is told. */
export function renderSlot<Told extends readonly unknown[]>(
  slot: ReactNode | ((...told: Told) => ReactNode),
  ...told: Told
): ReactNode {
  return typeof slot === 'function' ? slot(...told) : slot;
}
