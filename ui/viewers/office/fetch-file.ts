import { codedError } from '#shared/coded-error.ts';

const NO_SUCH_RANGE = 416;

/** Reads a file into a buffer that can never grow past the limit. A file of the machine is asked for its size first. */
export async function fetchOfficeArrayBuffer(
  fileUrl: string,
  maxBytes: number,
  signal: AbortSignal,
): Promise<ArrayBuffer> {
  if (URL.parse(fileUrl)?.protocol === 'marrovek-local:') {
    const probe = await fetch(fileUrl, { headers: { Range: 'bytes=0-0' }, signal });
    if (probe.status === NO_SUCH_RANGE) return new ArrayBuffer(0); // an empty file has not even a first byte
    assertAnswered(probe);
    const [, total] = /^\s*bytes\s+\d+-\d+\/(\d+)\s*$/i.exec(probe.headers.get('content-range') ?? '') ?? [];
    void probe.body?.cancel().catch(() => {});
    if (Number(total ?? 0) > maxBytes) throw tooLarge();
  }
  const response = await fetch(fileUrl, { signal });
  assertAnswered(response);
  const declared = Number(response.headers.get('content-length') ?? 0);
  if (declared > maxBytes) {
    void response.body?.cancel().catch(() => {});
    throw tooLarge();
  }
  const buffer = new ArrayBuffer(Math.max(declared, 1), { maxByteLength: maxBytes });
  let length = 0;
  for await (const chunk of response.body ?? []) {
    signal.throwIfAborted();
    const end = length + chunk.length;
    if (end > maxBytes) throw tooLarge(); // leaving the loop ends the request
    if (end > buffer.byteLength) buffer.resize(Math.min(maxBytes, Math.max(end, 2 * buffer.byteLength)));
    new Uint8Array(buffer).set(chunk, length);
    length = end;
  }
  return buffer.transferToFixedLength(length); // others refuse one that can still grow
}

function assertAnswered({ ok, status }: Response): void {
  if (!ok) throw new Error(`Office resource request failed with HTTP ${status}.`);
}

function tooLarge(): Error {
  return codedError('OFFICE_FILE_TOO_LARGE', 'The file is larger than the limit of the Office preview.');
}
