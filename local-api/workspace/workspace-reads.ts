import type { Stats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { askDriveAnew } from '../files/ask-drive.ts';
import { decodeText, findTextEncoding } from '../files/decode-text.ts';
import { explained } from '../files/explained-failure.ts';
import { classifyLocalFile, getMimeType } from '../files/file-format-policy.ts';
import { MAX_EDITOR_BYTES, MAX_LOCAL_FILE_BYTES, MAX_READER_BYTES } from '#shared/files/file-size-limits.ts';
import { formatFileSize } from '../files/format-file-size.ts';
import { openFileRange, type FileRange, type RangeRequest } from '../files/open-file-range.ts';
import { normalizeEntryPath } from '../files/path-policy.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import { isOpenForWriting } from '../files/open-for-writing.ts';
import { openRegularFile, readOpenFile } from '../files/regular-file.ts';
import { getWorkspaceFileVersion, serializeWorkspaceWrite } from '../files/versioned-write.ts';
import { codedError } from '#shared/coded-error.ts';
import type { TextEncoding, WorkspaceTextFile } from '#shared/files/workspace-file-records.ts';
import { findWorkspaceFile } from './find-workspace-file.ts';

interface WorkspaceFileStatus {
  readonly path: string;
  readonly name: string;
  readonly size: number;
  readonly mimeType: string;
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
    revision: revisionOf(status),
  };
}

/** Many programs empty a file and write it anew. Nobody wants to see half of it, or have that taken for a change. */
const REWRITE_MS = 30;
/** A drive in a network takes its time to put one file in the place of another. */
const MAX_LATE_READS = 10;

/** A document for editing, or what it takes to read one. A save names the version that this read has given. */
export async function readWorkspaceTextFile(
  rootPath: string,
  relativePath: string,
): Promise<WorkspaceTextFile> {
  const { filePath, status } = await findWorkspaceFile(rootPath, relativePath);
  const isLong = status.size > MAX_EDITOR_BYTES;
  const { encoding, ...text } = isLong
    ? await describeLongText(filePath, status)
    : await readShortText(filePath, status);
  return {
    path: normalizeEntryPath(relativePath),
    name: path.basename(filePath),
    type: classifyLocalFile(filePath),
    mimeType: getMimeType(filePath) ?? (encoding && 'text/plain; charset=utf-8'),
    ...text,
    ...(text.content === null &&
      encoding && { readOnly: { reason: isLong ? 'size' : 'encoding', encoding } }),
  };
}

type ReadText = Pick<WorkspaceTextFile, 'content' | 'size' | 'version'> & {
  /** Null when the file holds no text. */
  readonly encoding: TextEncoding | null;
};

async function readShortText(filePath: string, { size }: Stats): Promise<ReadText> {
  const read = () => serializeWorkspaceWrite(filePath, () => inHeldFolder(filePath, readWithSigns));
  let found = await read();
  if (!found.isFinished || (found.bytes.length === 0 && size > 0)) {
    await delay(REWRITE_MS);
    found = await read(); // nobody waits longer: some programs write all the time
  }
  for (let reads = 1; found.isAway && reads <= MAX_LATE_READS; reads += 1) {
    await delay(reads * REWRITE_MS);
    found = await read();
  }
  const { bytes } = found;
  return {
    content: decodeText(bytes),
    encoding: findTextEncoding(bytes),
    size: formatFileSize(bytes.length),
    version: getWorkspaceFileVersion(bytes),
  };
}

/** Also tells whether a program seems to be in the middle of writing. */
async function readWithSigns(heldPath: string) {
  const now = Date.now();
  const file = await openRegularFile(heldPath);
  try {
    await askDriveAnew(file);
    const { mtimeMs, ctimeMs, size } = await file.stat();
    const bytes = await readOpenFile(file, size, MAX_EDITOR_BYTES);
    // Each sign alone means little: many a text is new or empty, and logs stay open.
    const [isNew, isEmpty] = [now - mtimeMs < REWRITE_MS, size === 0];
    const isBegun = isNew === isEmpty ? isNew : await isOpenForWriting(file);
    const after = await file.stat(); // in this order: whoever has closed it by now has written before
    const isFinished = !isBegun && after.mtimeMs === mtimeMs && after.size === size;
    // So GNOME shows a file of a network drive for the moment in which another one takes its place.
    const isAway = isEmpty && ctimeMs === 0;
    return { bytes, isFinished, isAway };
  } finally {
    await file.close();
  }
}

/** Zeros tell what is no text, and they come early. */
const SAMPLE_BYTES = 64 * 1024;

async function describeLongText(filePath: string, status: Stats): Promise<ReadText> {
  if (status.size > MAX_READER_BYTES) throw codedError('TOO_LARGE_TO_SHOW', 'File is too large to be shown.');
  return {
    content: null,
    encoding: findTextEncoding(await readSample(filePath)),
    size: formatFileSize(status.size),
    version: revisionOf(status),
  };
}

async function readSample(filePath: string): Promise<Uint8Array> {
  const file = await inHeldFolder(filePath, openRegularFile);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(SAMPLE_BYTES), 0, SAMPLE_BYTES, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Changes when the file does. */
function revisionOf({ mtimeMs, size }: Stats): string {
  return `${Math.floor(mtimeMs)}:${size}`;
}

/** Opens the file to read it. Fails with the code `revision-mismatch` when it is no longer as `revision` names it. */
export async function openWorkspaceFileRevision(
  rootPath: string,
  relativePath: string,
  revision: string,
): Promise<FileHandle> {
  const { filePath } = await findWorkspaceFile(rootPath, relativePath);
  const file = await inHeldFolder(filePath, openRegularFile);
  const status = await file.stat().catch(() => null);
  if (status && revisionOf(status) === revision) return file;
  await file.close();
  throw codedError('revision-mismatch', 'The document has changed.');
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
  return openFileRange(
    await explained('Unable to open file', inHeldFolder(filePath, openRegularFile)),
    request,
  );
}
