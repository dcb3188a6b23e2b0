import { MAX_LOCAL_FILE_BYTES } from '#shared/files/file-size-limits.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import { readRegularFile } from '../files/regular-file.ts';
import { getWorkspaceFileVersion } from '../files/versioned-write.ts';
import { findWorkspaceFile } from './find-workspace-file.ts';

/**
 * What an office document is before it is edited as bytes. A save names the version.
 * @public for the office editors
 */
export async function readWorkspaceBinaryFileVersion(
  rootPath: string,
  relativePath: string,
): Promise<{ readonly path: string; readonly size: number; readonly version: string }> {
  const { filePath, status } = await findWorkspaceFile(rootPath, relativePath);
  if (status.size > MAX_LOCAL_FILE_BYTES) throw new Error('Office file is too large to edit.');
  const bytes = await inHeldFolder(filePath, (file) => readRegularFile(file, MAX_LOCAL_FILE_BYTES));
  return { path: filePath, size: bytes.length, version: getWorkspaceFileVersion(bytes) };
}
