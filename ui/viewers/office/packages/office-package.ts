import { codedError } from '#shared/coded-error.ts';
import {
  passwordNeeded,
  preflightOfficePackage,
  type OfficePackageKind,
  type ZipEntry,
  type ZipLimits,
} from './zip-preflight.ts';

export interface OfficePackageLimits extends ZipLimits {
  /** Of all parts of a Word document together: each costs a parser many times its length. */
  readonly maxWordStartTags: number;
}

export interface OfficePackage {
  readonly entries: readonly ZipEntry[];
  /** Of its files, without the folders. */
  readonly names: readonly string[];
  /** Null when there is no such file in the package. */
  readonly readText: (name: string) => Promise<string | null>;
  /** The same in pieces, for what is too long to be held; whoever has enough may stop. */
  readonly readPieces: (name: string) => AsyncGenerator<string>;
}

/**
 * The way into a package for whoever also hands it to others: everything in it has been expanded once, and is as large as
 * it says. Belongs into a worker.
 */
export async function openOfficePackage(
  archive: Uint8Array<ArrayBuffer>,
  limits: OfficePackageLimits,
  kind: OfficePackageKind = 'ooxml',
): Promise<OfficePackage> {
  const entries = preflightOfficePackage(archive, kind, limits);
  let startTags = 0;
  for (const entry of entries) {
    const countTags = /^word\/.*\.xml$/is.test(entry.name) ? createStartTagCounter() : null;
    // oxlint-disable-next-line no-await-in-loop -- never more than one is expanded
    for await (const chunk of expand(archive, entry)) {
      startTags += countTags?.(chunk) ?? 0;
      if (startTags > limits.maxWordStartTags) {
        throw codedError(
          'docx-xml-start-tag-limit',
          'The DOCX package contains too many XML start tags for a safe preview.',
        );
      }
    }
  }
  return createReader(archive, entries);
}

/** For whoever reads it only here: each file is checked while it is expanded. */
export function openOfficePackageToRead(
  archive: Uint8Array<ArrayBuffer>,
  limits: ZipLimits,
  kind: OfficePackageKind,
): OfficePackage {
  return createReader(archive, preflightOfficePackage(archive, kind, limits));
}

function createReader(archive: Uint8Array<ArrayBuffer>, entries: readonly ZipEntry[]): OfficePackage {
  const files = new Map(entries.filter(({ isFolder }) => !isFolder).map((entry) => [entry.name, entry]));
  async function* readPieces(name: string): AsyncGenerator<string> {
    const entry = files.get(name);
    if (!entry) return;
    const decoder = new TextDecoder();
    for await (const chunk of expand(archive, entry)) yield decoder.decode(chunk, { stream: true });
    yield decoder.decode();
  }
  return {
    entries,
    names: [...files.keys()],
    readPieces,
    async readText(name) {
      if (!files.has(name)) return null;
      let text = '';
      for await (const piece of readPieces(name)) text += piece;
      return text;
    },
  };
}

/** In open formats each file may be encrypted by itself; the list of them is not. */
export async function assertNoPassword({ readText }: Pick<OfficePackage, 'readText'>): Promise<void> {
  const manifest = await readText('META-INF/manifest.xml');
  if (manifest?.includes(':encryption-data')) throw passwordNeeded();
}

/** For a package that has been opened elsewhere. */
export async function readOfficeEntry(
  archive: Uint8Array<ArrayBuffer>,
  entry: ZipEntry,
): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array(entry.uncompressedBytes);
  let length = 0;
  for await (const chunk of expand(archive, entry)) {
    bytes.set(chunk, length);
    length += chunk.length;
  }
  return bytes;
}

/** A thousand times as much can come out of a piece at once. */
const PIECE_BYTES = 16 * 1024;

/** Ends with an error as soon as more comes out than the archive declares, or when it was less. */
async function* expand(archive: Uint8Array<ArrayBuffer>, entry: ZipEntry): AsyncGenerator<Uint8Array> {
  let at = entry.start;
  const content = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      pull(controller) {
        if (at === entry.end) return controller.close();
        const next = Math.min(at + PIECE_BYTES, entry.end);
        controller.enqueue(archive.subarray(at, next));
        at = next;
      },
    },
    { highWaterMark: 0 },
  );
  const expanded = entry.isCompressed ? content.pipeThrough(new DecompressionStream('deflate-raw')) : content;
  const reader = expanded.getReader();
  let length = 0;
  const mismatch = () =>
    codedError(
      'actual-entry-size-mismatch',
      `ZIP entry ${entry.name} produced ${length} bytes but declared ${entry.uncompressedBytes}.`,
    );
  try {
    while (true) {
      // oxlint-disable-next-line no-await-in-loop -- a stream
      const { value, done } = await reader.read();
      if (done) break;
      length += value.length;
      if (length > entry.uncompressedBytes) throw mismatch();
      yield value;
    }
  } finally {
    await reader.cancel().catch(() => {}); // it may have failed already
  }
  if (length !== entry.uncompressedBytes) throw mismatch();
}

const LESS_THAN = 0x3c;

/** Counts across the borders of chunks. */
function createStartTagCounter(): (chunk: Uint8Array) => number {
  let isAfterLessThan = false;
  return (chunk) => {
    let count = 0;
    for (const byte of chunk) {
      if (isAfterLessThan && canBeginName(byte)) count += 1;
      isAfterLessThan = byte === LESS_THAN;
    }
    return count;
  };
}

function canBeginName(byte: number): boolean {
  const lowerCase = byte | 0x20;
  return (lowerCase >= 0x61 && lowerCase <= 0x7a) || byte === 0x3a || byte === 0x5f || byte >= 0x80;
}
