/*
 * Gives a view random handles to its document and serves the bytes in two ways: as ranges returned
 * by a call, or as a response to an address that a page loads. Both ways look the handle up in the
 * same map and draw on the same byte budget. The document is opened anew for each use, so a handle
 * holds no open file, and a changed document is noticed at the next opening. A view has to call
 * openForDocument first, since reading, making an address and closing all need its handle.
 */
import { randomBytes } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { openFileRange } from '#local-api/files/open-file-range.ts';
import { codedError, codeOf } from '#shared/coded-error.ts';
import type {
  ViewerResourceHandleMeta,
  ViewerResourceRangeRequest,
} from '#shared/plug-ins/viewer-host-api.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import { createTurns } from '#shared/turns.ts';
import { answerFileRange } from '../files/addresses/answer-file-range.ts';

/** Lets one view read one version of its document, by handles that nobody else could use. */
export interface ViewerPackResourceBroker {
  openForDocument(): Promise<ViewerResourceHandleMeta>;
  /**
   * Returns fewer bytes than asked for where the document ends within the range.
   */
  readRange(request: Unchecked<ViewerResourceRangeRequest>): Promise<Uint8Array>;
  /** An address from which the page can load the document like a file of its own. */
  createRangeUrl(handle: unknown): string;
  /** False when there is no such handle. */
  close(handle: unknown): boolean;
  /** Answers those addresses. */
  answer(request: Request): Promise<Response>;
}

/**
 * The expiry is fixed when the handle is made, so use does not prolong it; the budget shrinks with
 * each read.
 */
interface ResourceHandle {
  readonly expiresAt: number;
  bytesLeft: number;
}

export const RESOURCE_PROTOCOL_SCHEME = 'marrovek-resource';

/**
 * A handle lasts 30 minutes and may read 8 GiB. With ranges of at most 8 MiB and four reads at a
 * time, the buffers being filled for one broker stay within 32 MiB.
 */
const VIEWER_PACK_RESOURCE_LIMITS = Object.freeze({
  maxHandles: 8,
  handleTtlMs: 30 * 60_000,
  maxBytesReadPerHandle: 8 * 2 ** 30,
  /** Each read is held in memory, so the others wait. */
  maxConcurrentReads: 4,
  maxRangeBytes: 8 * 2 ** 20,
});

/** Of the answers to a page that loads the document by its address. */
const STATUSES: Readonly<Record<string, number>> = {
  revoked: 403,
  expired: 403,
  'revision-mismatch': 409,
  'byte-budget-exhausted': 429,
};

/** @param openFile Fails when the document is another version by now. */
export function createViewerPackResourceBroker(
  openFile: () => Promise<FileHandle>,
  contentType: string,
  revision: string,
): ViewerPackResourceBroker {
  const limits = VIEWER_PACK_RESOURCE_LIMITS;
  const handles = new Map<string, ResourceHandle>();
  const inTurn = createTurns(limits.maxConcurrentReads);

  // An address without a readable handle arrives as null, becomes the text "null" and is refused
  // like any unknown handle. An expired handle is reported as expired once and then deleted, so
  // the next use finds it unknown.
  function find(id: unknown): ResourceHandle {
    const handle = handles.get(String(id));
    if (!handle) throw codedError('revoked', 'Unknown or revoked resource handle.');
    if (handle.expiresAt > Date.now()) return handle;
    handles.delete(String(id));
    throw codedError('expired', 'Resource handle expired.');
  }

  // Compares before it subtracts, so the budget never falls below zero, and a refused read leaves
  // the rest for a smaller one.
  function spend(handle: ResourceHandle, bytes: number): void {
    if (bytes > handle.bytesLeft)
      throw codedError('byte-budget-exhausted', 'Resource read budget is exhausted.');
    handle.bytesLeft -= bytes;
  }

  async function openForDocument(): Promise<ViewerResourceHandleMeta> {
    const now = Date.now();
    // Expired handles go first, or they would still count against the limit of eight.
    for (const [id, { expiresAt }] of handles) if (expiresAt <= now) handles.delete(id);
    const sizeBytes = await withFile(async (file) => (await file.stat()).size);
    // Checked after the file has been read: no wait lies between this and the insertion, so
    // several calls at once can't get past the limit together.
    if (handles.size >= limits.maxHandles)
      throw codedError('too-many-handles', 'Too many open resources for this Viewer Pack instance.');
    // 24 random bytes give 32 characters of letters, digits, "-" and "_", which the pattern for
    // addresses accepts unchanged.
    const handle = `vpr_${randomBytes(24).toString('base64url')}`;
    handles.set(handle, { expiresAt: now + limits.handleTtlMs, bytesLeft: limits.maxBytesReadPerHandle });
    return { handle, sizeBytes, supportsRange: true, revision };
  }

  async function readRange(request: Unchecked<ViewerResourceRangeRequest>): Promise<Uint8Array> {
    const handle = find(request.handle);
    // A missing or unreadable number becomes NaN, which the checks for safe integers refuse.
    const [offset, length] = [Number(request.offset), Number(request.length)];
    if (!Number.isSafeInteger(offset) || offset < 0) {
      throw codedError('invalid-range', 'Range offset must be a non-negative safe integer.');
    }
    if (!Number.isSafeInteger(length) || length < 1) {
      throw codedError('invalid-range', 'Range length must be a positive safe integer.');
    }
    if (length > limits.maxRangeBytes)
      throw codedError('range-too-large', 'Range length exceeds host maximum.');
    // The checks that need no file are done by now, so a malformed request does not take up one of
    // the four turns.
    return inTurn(() =>
      withFile(async (file) => {
        const { size } = await file.stat();
        if (offset >= size) throw codedError('range-not-satisfiable', 'Range is beyond end of resource.');
        // Cuts the range at the end: with 10 bytes, offset 8 and length 5, it reads 2 and charges
        // 2.
        const wanted = Math.min(length, size - offset);
        spend(handle, wanted);
        // The buffer has memory of its own instead of a slice of Node's shared pool. It is not
        // cleared first, so the part beyond bytesRead must be cut off below.
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafeSlow(wanted), 0, wanted, offset);
        return buffer.subarray(0, bytesRead);
      }),
    );
  }

  // The await before the return matters: without it the file would be closed while the action
  // still reads.
  async function withFile<Result>(act: (file: FileHandle) => Promise<Result>): Promise<Result> {
    const file = await openFile();
    try {
      return await act(file);
    } finally {
      await file.close();
    }
  }

  /** Sends all that was asked for, however long it is: a page would take a part for the whole. */
  async function answer({ method, url, headers }: Request): Promise<Response> {
    if (method !== 'GET' && method !== 'HEAD') return refuse(405, 'Method not allowed');
    try {
      const handle = find(parseHandleUrl(url));
      const request = { rangeHeader: headers.get('range'), withBody: method === 'GET' };
      // Not done through withFile, which would close the file as soon as the content is described,
      // before its stream has been read.
      const content = await openFileRange(await openFile(), request);
      if (!('stream' in content)) return answerFileRange(content, HEADERS);
      // Charges each chunk as it passes, so a load that stops early pays for what came through. If
      // the budget runs out midway, the stream fails, since the status of the response is already
      // settled.
      const counted = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(chunk, stream) {
          spend(handle, chunk.length);
          stream.enqueue(chunk);
        },
      });
      const stream = content.stream?.pipeThrough(counted) ?? null;
      return answerFileRange({ ...content, stream }, { ...HEADERS, 'content-type': contentType });
    } catch (error) {
      // Refusals with a known code get their own status and no log entry; anything else is logged
      // and answered with 500.
      const status = STATUSES[codeOf(error) ?? ''];
      if (status === undefined) console.warn(`${RESOURCE_PROTOCOL_SCHEME} request failed:`, error);
      return refuse(status ?? 500, 'Resource error');
    }
  }

  return Object.freeze({
    openForDocument,
    readRange,
    // Looks the handle up first, so an unknown or expired one throws here instead of giving an
    // address that would fail later.
    createRangeUrl(handle: unknown) {
      find(handle);
      return `${RESOURCE_PROTOCOL_SCHEME}://handle/${String(handle)}`;
    },
    close: (handle: unknown) => handles.delete(String(handle)),
    answer,
  });
}

/**
 * Refusals carry these headers too. A script of another origin can read Content-Range only because
 * it is exposed here.
 */
const HEADERS = {
  'accept-ranges': 'bytes',
  'access-control-allow-origin': '*', // only the pages of this session can ask at all
  'access-control-expose-headers': 'Accept-Ranges, Content-Range',
  'cache-control': 'no-store',
  'cross-origin-resource-policy': 'cross-origin',
  'x-content-type-options': 'nosniff',
};

function refuse(status: number, reason: string): Response {
  return new Response(reason, { status, headers: HEADERS });
}

function parseHandleUrl(address: string): string | null {
  const [, handle = null] = /^[^:]+:\/\/handle\/([\w-]+)$/.exec(address) ?? [];
  return handle;
}
