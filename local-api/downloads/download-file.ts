import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { codedError } from '#shared/coded-error.ts';

/** A file at its maker's, who has told what is in it. */
export interface PublishedFile {
  readonly url: string;
  readonly algorithm: 'sha256' | 'sha512';
  /** In Base64. */
  readonly digest: string;
}

export type Fetch = (address: string, options: RequestInit) => Promise<Response>;

interface DownloadOptions {
  readonly signal: AbortSignal;
  readonly fetch: Fetch;
  readonly maxBytes?: number;
  readonly silenceMs?: number;
  /** Which part of it is there, from 0 to 1. */
  readonly onProgress?: (share: number) => void;
}

const MAX_BYTES = 512 * 1024 * 1024;
/** A slow line may take as long as it needs, a dead one may not. */
const SILENCE_MS = 60_000;

/** Writes a published file to `destination`, and fails unless it is the one that is meant. */
export async function downloadFile(
  { url, algorithm, digest }: PublishedFile,
  destination: string,
  { signal, fetch, maxBytes = MAX_BYTES, silenceMs = SILENCE_MS, onProgress }: DownloadOptions,
): Promise<void> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('The server is silent.')), silenceMs);
  const hash = createHash(algorithm);
  let bytes = 0;
  let total = 0;
  const measure = new Transform({
    transform(part: Buffer, _, pass) {
      timer.refresh();
      hash.update(part);
      bytes += part.length;
      if (total > 0) onProgress?.(Math.min(1, bytes / total));
      pass(bytes > maxBytes ? codedError('DOWNLOAD_DAMAGED', 'The file is too large.') : null, part);
    },
  });
  try {
    const stop = AbortSignal.any([signal, silence.signal]);
    // What it leads to elsewhere is not what was meant.
    const answer = await fetch(url, { signal: stop, redirect: 'error', credentials: 'omit' });
    const { ok, status, body, headers } = answer;
    if (!ok || !body) throw new Error(`The server has answered ${status}.`);
    total = Number(headers.get('content-length'));
    const file = createWriteStream(destination, { flags: 'wx', mode: 0o600 });
    await pipeline(Readable.fromWeb(body), measure, file, { signal: stop });
  } catch (error) {
    signal.throwIfAborted();
    throw silence.signal.aborted ? silence.signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
  if (hash.digest('base64') !== digest) {
    throw codedError('DOWNLOAD_DAMAGED', 'The file is not the one that its maker has published.');
  }
}
