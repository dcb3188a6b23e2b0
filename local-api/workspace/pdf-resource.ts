import { lstat, type FileHandle } from 'node:fs/promises';
import { openFileRange, type FileRange, type RangeRequest } from '../files/open-file-range.ts';
import { resolveExistingWorkspacePath } from '../files/path-policy.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import { openRegularFile } from '../files/regular-file.ts';

/** A file that may not be shown as a PDF document. `status` is for the answer to a request. */
export class PdfResourceError extends Error {
  override name = 'PdfResourceError';
  readonly status: 413 | 415;
  readonly code: string;

  constructor(status: 413 | 415, message: string) {
    super(message);
    this.status = status;
    this.code = status === 413 ? 'TOO_LARGE_TO_SHOW' : 'NOT_PDF';
  }
}

const PDF_MAX_SOURCE_BYTES = 512 * 1024 * 1024;
/** The header may stand after other bytes, but not far behind. */
const HEADER_WITHIN_BYTES = 1024;
const PDF_HEADER = /%PDF-[12]\.\d/;

/**
 * Opens a PDF document for the engine's own viewer. The open file that passes the checks is the one that is sent.
 * Without a request it is only checked.
 */
export async function openPdfResource(
  rootPath: string,
  relativePath: string,
  request: RangeRequest = { rangeHeader: null, withBody: false },
): Promise<FileRange> {
  const filePath = await resolveExistingWorkspacePath(rootPath, relativePath);
  if (!(await lstat(filePath)).isFile()) {
    throw new PdfResourceError(415, 'PDF resource must be a regular file.');
  }
  const file = await inHeldFolder(filePath, openRegularFile);
  try {
    await assertPdf(file);
  } catch (error) {
    await file.close();
    throw error;
  }
  return openFileRange(file, request);
}

async function assertPdf(file: FileHandle): Promise<void> {
  const { size } = await file.stat();
  if (size > PDF_MAX_SOURCE_BYTES) {
    throw new PdfResourceError(413, 'PDF exceeds the 512 MiB preview limit.');
  }
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_WITHIN_BYTES), 0, HEADER_WITHIN_BYTES, 0);
  if (!PDF_HEADER.test(buffer.toString('latin1', 0, bytesRead))) {
    throw new PdfResourceError(415, 'Resource does not have a PDF header.');
  }
}
