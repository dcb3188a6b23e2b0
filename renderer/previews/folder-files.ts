import type { WorkspaceFileBridge, WriteFileResult } from '#shared/files/workspace-file-bridge.ts';
import type { WorkspaceNode, WorkspaceTextFile } from '#shared/files/workspace-file-records.ts';

/** The file operations that setting up an app needs. */
export interface FolderFiles {
  /** Null lists the top level. */
  list(folderPath: string | null): Promise<readonly WorkspaceNode[]>;
  read(path: string): Promise<WorkspaceTextFile>;
  /** Fails with a conflict when the file no longer has the expected version. */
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
