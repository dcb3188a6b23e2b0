import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { decodeText } from '../files/decode-text.ts';
import { explained } from '../files/explained-failure.ts';
import { classifyLocalFile, getMimeType } from '../files/file-format-policy.ts';
import { MAX_EDITOR_BYTES, MAX_LOCAL_FILE_BYTES } from '../files/file-size-limits.ts';
import { formatFileSize } from '../files/format-file-size.ts';
import { openFileRange, type FileRange, type RangeRequest } from '../files/open-file-range.ts';
import { normalizeEntryPath } from '../files/path-policy.ts';
import { openRegularFile, readRegularFile } from '../files/regular-file.ts';
import { getWorkspaceFileVersion } from '../files/versioned-write.ts';
import type { WorkspaceTextFile } from '#shared/files/workspace-file-records.ts';
import { findWorkspaceFile } from './find-workspace-file.ts';

interface WorkspaceFileStatus {
  readonly path: string;
  readonly name: string;
  readonly size: number;
  readonly mimeType: string;
  /** Changes when the file does. */
  readonly revision: string;
}

/** What a file is, without reading it; it may have any size. */
export async function statWorkspaceFile(
  rootPath: string,
  relativePath: string,
): Promise<WorkspaceFileStatus> {
  const { filePath, status } = await findWorkspaceFile(rootPath, relativePath);
  return {
    path: normalizeEntryPath(relativePath),
    name: path.basename(filePath),
    size: status.size,
    mimeType: getMimeType(filePath) ?? 'application/octet-stream',
    revision: `${Math.floor(status.mtimeMs)}:${status.size}`,
  };
}

/** Many programs empty a file before they write it anew. Nobody wants to see it then, or have it taken for a change. */
const REWRITE_MS = 30;

/** A document for editing. A save names the version that this read has given. */
export async function readWorkspaceTextFile(
  rootPath: string,
  relativePath: string,
): Promise<WorkspaceTextFile> {
  const { filePath, status } = await findWorkspaceFile(rootPath, relativePath);
  if (status.size > MAX_EDITOR_BYTES) throw new Error('File is too large to edit in MarroVek Desktop.');
  let bytes = await readRegularFile(filePath, MAX_EDITOR_BYTES);
  const wasJustWritten = status.size > 0 || Date.now() - status.mtimeMs < REWRITE_MS;
  if (bytes.length === 0 && wasJustWritten) {
    await delay(REWRITE_MS);
    bytes = await readRegularFile(filePath, MAX_EDITOR_BYTES);
  }
  const content = decodeText(bytes);
  return {
    path: normalizeEntryPath(relativePath),
    name: path.basename(filePath),
    type: classifyLocalFile(filePath),
    content,
    mimeType: getMimeType(filePath) ?? (content === null ? null : 'text/plain; charset=utf-8'),
    size: formatFileSize(bytes.length),
    version: getWorkspaceFileVersion(bytes),
  };
}

/** The bytes of a file that a request asks for, read as fast as they are taken. */
export async function openWorkspaceFileRangeStream(
  rootPath: string,
  relativePath: string,
  request: RangeRequest,
): Promise<FileRange> {
  const { filePath, status } = await findWorkspaceFile(rootPath, relativePath);
  if (request.withBody && !request.rangeHeader && status.size > MAX_LOCAL_FILE_BYTES) {
    throw new Error('File is too large to serve without a Range request.');
  }
  return openFileRange(await explained('Unable to open file', openRegularFile(filePath)), request);
}
