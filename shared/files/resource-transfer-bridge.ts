import { inquiry, request, subscription, type MembersOf } from '../bridge-member.ts';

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

export interface TransferredEntries {
  readonly entries: readonly TransferredEntry[];
}

export interface ResourceDrag extends TransferredEntries {
  readonly id: string;
}

interface ResourceDrop {
  intent: 'explorer-move' | 'terminal-path' | 'agent-reference' | 'editor-open';
  targetResource?: string;
  files: readonly File[];
}

/** What is sent of a drop: the paths of its files in place of the files. */
type WithPaths<Drop> = Omit<Drop, 'files'> & { paths: readonly string[] };

export const HELD_FILES_FIELD = 'marrovek-held-files';

/** Files and folders that are dragged out of a window, into one, or from one to another. */
export const resourceTransferBridge = {
  /** In the order of the request; it fails when one of them cannot be used. */
  resolveResourceReferences: request<
    ResourceRequest | { projectRootPath: string },
    readonly (ResolvedResource | ResolvedProjectRoot)[]
  >('resource-transfer:resolve'),
  /** Puts the entries into the page's file field `HELD_FILES_FIELD`, for a drag that may begin. */
  holdResources: request<ResourceRequest | { projectRootPath: string }, void>('resource-transfer:hold'),
  /** True when the drag has begun. */
  startResourceDrag: request<ResourceRequest, boolean>('resource-transfer:start-drag'),
  startProjectRootDrag: request<{ path: string }, boolean>('resource-transfer:start-project-drag'),
  previewResourceDrag: inquiry<ResourceDrag | null>('resource-transfer:preview-drag'),
  /** Null when the files come from another application. */
  claimResourceDrop: request<ResourceDrop, TransferredEntries | null, WithPaths<ResourceDrop>>(
    'resource-transfer:claim-drop',
    ({ files, ...drop }, pathOf) => ({ ...drop, paths: files.map(pathOf) }),
  ),
  inspectResourceDrop: request<{ files: readonly File[] }, TransferredEntries, { paths: readonly string[] }>(
    'resource-transfer:inspect-drop',
    ({ files }, pathOf) => {
      const paths = files.map(pathOf);
      if (paths.length === 0 || paths.includes('')) {
        throw new Error('One or more dropped resources could not be resolved.');
      }
      return { paths };
    },
  ),
  /** `entries` is null when the drag has ended. */
  onResourceDragState: subscription<{
    readonly id: string;
    readonly entries: ResourceDrag['entries'] | null;
  }>('resource-transfer:state'),
};

export interface ResourceTransferBridge extends MembersOf<typeof resourceTransferBridge> {
  /** Whether entries can be dragged out of the window as files, for other applications too. */
  readonly resourceDragSessionSupported: boolean;
  /** Empty for a file that was made in the page. */
  getPathForFile(file: File): string;
}
