import { MAX_LOCAL_FILE_BYTES } from '../files/file-size-limits.ts';
import { formatFileSize } from '../files/format-file-size.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import { openRegularFile, readRegularFile } from '../files/regular-file.ts';
import { getWorkspaceFileVersion } from '../files/versioned-write.ts';
import { findWorkspaceFile } from './find-workspace-file.ts';

interface WorkspaceFileRange {
  readonly bytes: Uint8Array;
  /** Of the whole file. */
  readonly size: number;
  /** The first and the last byte, which both belong to it. */
  readonly start: number;
  readonly end: number;
  readonly partial: boolean;
  /** Nothing of the file lies there. */
  readonly unsatisfiable: boolean;
}

/** @public for viewer plug-ins */
export const RESOURCE_MAX_RANGE_READ_BYTES = 8 * 1024 * 1024;

/**
 * A part of a file of any size, held in memory.
 * @public for viewer plug-ins
 */
export async function readWorkspaceFileRange(
  rootPath: string,
  relativePath: string,
  request: { readonly start: number; readonly end: number; readonly maxLength?: number },
): Promise<WorkspaceFileRange> {
  const { filePath } = await findWorkspaceFile(rootPath, relativePath);
  const { start, end, maxLength = 0 } = request;
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end)) {
    throw new Error('Range start and end must be integers.');
  }
  if (start < 0 || end < start) throw new Error('Range is invalid.');
  const limit = Math.min(Math.max(maxLength, 0) || Infinity, RESOURCE_MAX_RANGE_READ_BYTES);

  const file = await inHeldFolder(filePath, openRegularFile);
  try {
    const { size } = await file.stat();
    if (start >= size) {
      return { bytes: new Uint8Array(), size, start: 0, end: 0, partial: false, unsatisfiable: true };
    }
    const length = Math.min(end, size - 1) - start + 1;
    if (length > limit) {
      throw new Error(
        `Requested range (${length} bytes) exceeds the ${formatFileSize(limit)} per-read limit.`,
      );
    }
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafeSlow(length), 0, length, start);
    const bytes = buffer.subarray(0, bytesRead); // the file may have become shorter
    return { bytes, size, start, end: start + bytesRead - 1, partial: true, unsatisfiable: false };
  } finally {
    await file.close();
  }
}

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
