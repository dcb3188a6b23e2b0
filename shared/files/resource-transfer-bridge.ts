import type { Unsubscribe } from '../unsubscribe.ts';

/** Names entries of the window's folders, as references or as paths of an older form with their owner. */
interface ResourceRequest {
  resources: readonly string[];
  rootPath?: string;
  sourceWorkspaceId?: string;
}

/** An entry of a folder of the window, as it is on the machine. */
export interface ResolvedResource {
  readonly resourceUri: string;
  readonly folderId: string;
  readonly workspaceRoot: string;
  readonly workspaceName: string;
  /** "." for the folder itself. */
  readonly relativePath: string;
  readonly absolutePath: string;
  readonly entryType: 'file' | 'directory';
}

export interface ResolvedProjectRoot {
  readonly absolutePath: string;
  readonly entryType: 'directory';
}

export interface TransferredEntry {
  /** A resource reference; of a drop from elsewhere, the path on disk. */
  readonly path: string;
  readonly name: string;
  readonly entryType: 'file' | 'directory';
}

export interface ResourceDrag {
  readonly id: string;
  readonly entries: readonly TransferredEntry[];
}

/** Files and folders that are dragged out of a window, into one, or from one to another. */
export interface ResourceTransferBridge {
  /** Whether entries can be dragged out of the window as files, for other applications too. */
  readonly resourceDragSessionSupported: boolean;
  /** Empty for a file that was made in the page. */
  getPathForFile(file: File): string;
  /** In the order of the request; it fails when one of them cannot be used. */
  resolveResourceReferences(
    request: ResourceRequest | { projectRootPath: string },
  ): Promise<readonly (ResolvedResource | ResolvedProjectRoot)[]>;
  /** True when the drag has begun. */
  startResourceDrag(request: ResourceRequest): Promise<boolean>;
  startProjectRootDrag(request: { path: string }): Promise<boolean>;
  previewResourceDrag(): Promise<ResourceDrag | null>;
  /** Null when the files come from another application. */
  claimResourceDrop(request: {
    intent: 'explorer-move' | 'terminal-path' | 'agent-reference' | 'editor-open';
    targetResource?: string;
    files: readonly File[];
  }): Promise<{ readonly entries: readonly TransferredEntry[] } | null>;
  inspectResourceDrop(request: {
    files: readonly File[];
  }): Promise<{ readonly entries: readonly TransferredEntry[] }>;
  /** `entries` is null when the drag has ended. */
  onResourceDragState(
    listener: (drag: { readonly id: string; readonly entries: ResourceDrag['entries'] | null }) => void,
  ): Unsubscribe;
}
