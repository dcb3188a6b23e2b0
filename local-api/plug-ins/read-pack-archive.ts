/*
 * Takes a ZIP archive held whole in memory and yields its files one at a time. The directory near
 * the archive's end is read first and gives the name, sizes, checksum and offset of each entry.
 * After the names have been compared with one another, each file's data is located through its
 * local header, inflated if needed and checked against the directory. The directory's start
 * travels along as the upper bound for file data. Faults found on the way are thrown with one
 * shared code, which the parsing of signature envelopes uses too.
 */
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { codedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';

interface PackedFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}
interface Entry {
  readonly name: string;
  readonly method: number;
  readonly crc: number;
  readonly packedSize: number;
  readonly size: number;
  readonly offset: number;
}

const MAX_FILES = 2000;
const MAX_FILE_BYTES = 64 * 2 ** 20;
const MAX_BYTES = 250 * 2 ** 20;
const MAX_RATIO = 200;
const MAX_NAME_LENGTH = 512;
/** Stands in a field whose number would be too large for it. */
const LARGE = 0xffffffff;

const inflate = promisify(inflateRaw);

/**
 * The files of a pack, one after another. Whoever made the archive may want harm: its directory is checked whole before
 * anything is unpacked, and no file can become larger than it says there.
 */
export async function* readPackArchive(archive: Buffer): AsyncGenerator<PackedFile> {
  const { entries, start } = readDirectory(archive);
  if (entries.length === 0) throw invalidPack('Viewer pack archive is empty.');
  checkTwins(entries);
  // A damaged file is noticed only when its turn comes, so a caller may already hold earlier files
  // when this throws. Folder entries are not yielded.
  for (const entry of entries) {
    if (!entry.name.endsWith('/')) yield { path: entry.name, bytes: await unpack(archive, entry, start) };
  }
}

/** What only those who make a pack can mend. */
export function invalidPack(message: string, cause?: unknown): Error {
  return codedError('VIEWER_PACK_INVALID', message, cause);
}

function reject(reason: string, name = ''): never {
  throw invalidPack(`Archive entry path rejected (${reason})${name && `: ${name}`}`);
}

function readDirectory(archive: Buffer): { entries: readonly Entry[]; start: number } {
  // The end record has 22 fixed bytes and then a comment of at most 0xffff bytes, so the search
  // runs backwards from the last place where it fits. With a comment of 10 bytes it begins at
  // length - 32.
  const end = archive.lastIndexOf('PK\x05\x06', Math.max(archive.length - 22, 0), 'latin1');
  if (end < 0 || archive.length < 22 || end < archive.length - 22 - 0xffff) reject('missing-eocd');
  if (end + 22 + archive.readUInt16LE(end + 20) !== archive.length) {
    reject('trailing-data-or-invalid-comment');
  }
  const total = archive.readUInt16LE(end + 10);
  const size = archive.readUInt32LE(end + 12);
  const start = archive.readUInt32LE(end + 16);
  const isWhole = archive.readUInt32LE(end + 4) === 0 && archive.readUInt16LE(end + 8) === total;
  if (!isWhole || total === 0xffff || size === LARGE || start === LARGE) {
    reject('multi-disk-or-zip64-unsupported');
  }
  if (total > MAX_FILES) throw invalidPack('Viewer pack archive has too many entries.');
  // Together with the check after the loop, this leaves no gap: the entries have to fill exactly
  // the space between start and the end record.
  if (start + size !== end) reject('central-directory-not-contiguous');

  const entries: Entry[] = [];
  let at = start;
  let sum = 0;
  for (let index = 0; index < total; index += 1) {
    const { entry, next } = readEntry(archive, at, end);
    // Adds up declared sizes, which is enough because unpack refuses a file whose real size
    // differs.
    sum += entry.size;
    if (sum > MAX_BYTES) throw invalidPack('Viewer pack archive exceeds declared extracted size budget.');
    entries.push(entry);
    at = next;
  }
  if (at !== end) reject('central-directory-length-mismatch');
  return { entries, start };
}

function readEntry(archive: Buffer, at: number, end: number): { entry: Entry; next: number } {
  // The fixed part must fit before its fields are read; the three variable lengths are checked
  // next, through their sum.
  if (at + 46 > end) reject('truncated-central-directory');
  if (archive.readUInt32LE(at) !== 0x02014b50) reject('bad-central-directory-signature');
  const extraAt = at + 46 + archive.readUInt16LE(at + 28);
  const commentAt = extraAt + archive.readUInt16LE(at + 30);
  const next = commentAt + archive.readUInt16LE(at + 32);
  if (next > end) reject('truncated-entry-name');
  const name = archive.toString('utf8', at + 46, extraAt);
  checkName(name);
  // The upper byte of "version made by" is 3 for Unix, and then the top four bits of the
  // attributes are the file type. Mode 0o120777 is 0xa1ff, stored as 0xa1ff0000; shifted by 28 it
  // gives 0xa, which is 0o12, a link.
  const isFromUnix = archive[at + 5] === 3;
  if (isFromUnix && archive.readUInt32LE(at + 38) >>> 28 === 0o12) reject('symlink-entry', name);
  if (archive.readUInt16LE(at + 8) & 1) reject('encrypted-entry', name);
  const entry: Entry = {
    name,
    method: archive.readUInt16LE(at + 10),
    crc: archive.readUInt32LE(at + 16),
    packedSize: archive.readUInt32LE(at + 20),
    size: archive.readUInt32LE(at + 24),
    offset: archive.readUInt32LE(at + 42),
  };
  if (entry.method !== 0 && entry.method !== 8) reject('unsupported-compression', name);
  if (hasOtherName(archive.subarray(extraAt, commentAt), name)) reject('other-name', name);
  if (entry.size > MAX_FILE_BYTES) {
    throw invalidPack(`Archive entry exceeds single-entry size budget: ${name}`);
  }
  // 1,000 packed bytes may declare up to 200,000. An entry with no packed bytes passes only if its
  // size is 0 as well.
  if (entry.size > entry.packedSize * MAX_RATIO) {
    throw invalidPack(`Archive entry compression ratio looks hostile: ${name}`);
  }
  return { entry, next };
}

/** Programs that know this field would take the entry for another file than the rest do. */
function hasOtherName(extra: Buffer, name: string): boolean {
  for (let at = 0; at + 4 <= extra.length;) {
    const next = at + 4 + extra.readUInt16LE(at + 2);
    // In this Unicode path field the name follows 4 bytes of header, 1 of version and 4 of
    // checksum, hence 9.
    if (extra.readUInt16LE(at) === 0x7075 && extra.toString('utf8', at + 9, next) !== name) return true;
    at = next;
  }
  return false;
}

function checkName(name: string): void {
  if (name === '' || name.length > MAX_NAME_LENGTH) reject('empty-or-too-long', name || '(empty)');
  // oxlint-disable-next-line no-control-regex -- these are what it looks for
  if (/[\0-\x1f\x7f]/.test(name)) reject('control-chars', name);
  if (/^\/|\\|^[a-z]:/i.test(name)) reject('absolute-or-drive', name);
  // Only one closing slash is dropped: "a/" becomes "a", while "a//" keeps an empty segment and is
  // refused.
  const segments = name.replace(/\/$/, '').split('/');
  if (segments.some((segment) => ['', '.', '..'].includes(segment))) reject('traversal', name);
  if (segments.some(isNotPortable)) reject('not-portable', name);
}

/** Windows cuts, refuses or redirects these names. */
function isNotPortable(segment: string): boolean {
  return (
    segment.length > 255 ||
    /[<>:"|?*]|[. ]$|^ |^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³])(?:\.|$)/i.test(segment)
  );
}

/** Some drives take two names for one that differ only in case, or in how an accent is written. */
function checkTwins(entries: readonly Entry[]): void {
  const files = new Set<string>();
  const folders = new Set<string>();
  const refuse = (name: string): never => {
    throw invalidPack(`Duplicate/case-colliding archive entry: ${name}`);
  };
  for (const { name } of entries) {
    const folded = name.normalize('NFC').toLowerCase();
    for (let slash = folded.indexOf('/'); slash !== -1; slash = folded.indexOf('/', slash + 1)) {
      folders.add(folded.slice(0, slash));
    }
    if (folded.endsWith('/')) continue;
    if (files.has(folded)) refuse(name);
    files.add(folded);
  }
  // Waits until all names are known, so that the order of entries doesn't matter: "A/b" and "a"
  // clash either way round. A folder listed twice is no fault.
  for (const file of files) if (folders.has(file)) refuse(file);
}

async function unpack(archive: Buffer, entry: Entry, directory: number): Promise<Uint8Array> {
  const { name, offset, size, packedSize } = entry;
  if (offset + 30 > directory) reject('bounds', name);
  const nameEnd = offset + 30 + archive.readUInt16LE(offset + 26);
  // The local header has its own length for the extra field, so the start of the data can't be
  // worked out from the directory.
  const start = nameEnd + archive.readUInt16LE(offset + 28);
  if (start + packedSize > directory) reject('bounds', name);
  const isNamedSo = archive.toString('utf8', offset + 30, nameEnd) === name;
  if (archive.readUInt32LE(offset) !== 0x04034b50 || !isNamedSo) reject('local-header', name);
  const packed = archive.subarray(start, start + packedSize);
  // A stored file is a view into the archive's memory, not a copy.
  const bytes = entry.method === 0 ? packed : await inflateEntry(packed, entry);
  if (bytes.length !== size) throw sizeMismatch(name);
  if (crc32(bytes) !== entry.crc) throw invalidPack(`Archive entry has a wrong checksum: ${name}`);
  return bytes;
}

async function inflateEntry(packed: Buffer, { name, size }: Entry): Promise<Uint8Array> {
  try {
    // zlib accepts no limit below 1. A file declared empty could thus yield one byte, which the
    // length check in unpack then refuses.
    return await inflate(packed, { maxOutputLength: Math.max(size, 1) });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') throw sizeMismatch(name);
    throw invalidPack(`Archive entry can’t be unpacked (${describeError(error)}): ${name}`, error);
  }
}

const sizeMismatch = (name: string) =>
  invalidPack(`Archive entry size does not match central directory: ${name}`);
