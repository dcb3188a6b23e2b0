import type { WorkspaceFileBridge, WriteFileResult } from '#shared/desktop-bridge/workspace-file-bridge.ts';
import type { WorkspaceNode, WorkspaceTextFile } from '#shared/workspace-file-records.ts';

/** What setting up an app needs of the folder that holds it. */
export interface FolderFiles {
  /** Null lists the top level. */
  list(folderPath: string | null): Promise<readonly WorkspaceNode[]>;
  read(path: string): Promise<WorkspaceTextFile>;
  /** Writes only over the version that is expected. */
  write(path: string, content: string, expectedVersion: string): Promise<WriteFileResult>;
}

export function createFolderFiles(rootPath: string, desktop: WorkspaceFileBridge): FolderFiles {
  return Object.freeze({
    list: (folderPath) => desktop.listFolderChildren({ rootPath, folderPath }),
    read: (path) => desktop.readFile({ rootPath, path }),
    write: (path, content, expectedVersion) =>
      desktop.writeFile({ rootPath, path, content, expectedVersion }),
  } satisfies FolderFiles);
}

export function findPackageFile(entries: readonly WorkspaceNode[]): WorkspaceNode | undefined {
  return entries.find(({ name, type }) => name === 'package.json' && type !== 'folder');
}
