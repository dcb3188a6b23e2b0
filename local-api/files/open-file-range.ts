import type { FileHandle } from 'node:fs/promises';
import type { ReadableStream as ByteStream } from 'node:stream/web';
import { parseSingleByteRange, type ByteRange, type UnsatisfiableRange } from './byte-range.ts';

export interface RangeRequest {
  readonly rangeHeader: string | null;
  /** False when only the size and the range are wanted. */
  readonly withBody: boolean;
}
interface OpenRange extends ByteRange {
  readonly stream: ByteStream<Uint8Array<ArrayBuffer>> | null;
}
export type FileRange = OpenRange | UnsatisfiableRange;

/** Held in memory for each reader, whatever the size of the file. */
const CHUNK_BYTES = 256 * 1024;

/** Takes the open file over: it is closed when the stream ends or is cancelled, and at once when there is none. */
export async function openFileRange(file: FileHandle, request: RangeRequest): Promise<FileRange> {
  let stream: OpenRange['stream'] = null;
  try {
    const { size } = await file.stat();
    const range = parseSingleByteRange(request.rangeHeader, size);
    if ('unsatisfiable' in range) return range;
    if (request.withBody && size > 0) stream = streamRange(file, range);
    return { ...range, stream };
  } finally {
    if (stream === null) await file.close();
  }
}

function streamRange(file: FileHandle, { start, end }: ByteRange): ByteStream<Uint8Array<ArrayBuffer>> {
  let position = start;
  return new ReadableStream({
    async pull(stream) {
      try {
        const length = Math.min(CHUNK_BYTES, end - position + 1);
        const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
        // The answer has promised more bytes: ending here would leave its reader waiting for them.
        if (bytesRead === 0) throw new Error('The file became shorter while it was being sent.');
        stream.enqueue(buffer.subarray(0, bytesRead));
        position += bytesRead;
        if (position <= end) return;
        stream.close();
      } catch (error) {
        stream.error(error);
      }
      await file.close();
    },
    cancel: () => file.close(),
  });
}
