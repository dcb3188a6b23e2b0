/*
 * Walks the central directory of an archive, found through the end record, and returns one entry
 * for each header, or throws a coded error at the first thing it refuses. Within the walk,
 * findDirectory bounds the list, readCentralHeader reads one header and says where the next
 * begins, and checkLocalHeader compares it with the header before the content and returns where
 * that content starts. Only then are the names compared with what the kind of package requires.
 * Sizes remain mere declarations, so whoever expands an entry has to compare them with what comes
 * out.
 */
import { codedError, type CodedError } from '#shared/coded-error.ts';

/*
 * Judges a ZIP archive by what it says of itself, before anything in it is expanded. Archives come from anywhere, and
 * two programs must not read the same one differently.
 */

export interface ZipEntry {
  readonly name: string;
  readonly isFolder: boolean;
  readonly isCompressed: boolean;
  /** As declared, like all sizes here. */
  readonly uncompressedBytes: number;
  /** Where its content lies in the archive. */
  readonly start: number;
  /**
   * Exclusive: end minus start is the compressed length, and the two are equal when there is no
   * content.
   */
  readonly end: number;
}

/**
 * Both count expanded bytes as declared. A size equal to its limit still passes.
 */
export interface ZipLimits {
  readonly maxEntryBytes: number;
  readonly maxTotalBytes: number;
}

const MAX_ENTRIES = 4096;
/** For each entry and for all together, once they are large: the tables of a small document shrink to nearly nothing. */
const MAX_COMPRESSION_RATIO = 100;
const DENSE_FROM_BYTES = 16 * 1024 * 1024;

/**
 * Each length covers the fixed part of a record; names, extra fields and comments come after it.
 * The signatures are read as little-endian numbers, so 0x06054b50 stands in the file as 50 4b 05
 * 06.
 */
const END_RECORD = { signature: 0x06054b50, length: 22, maxComment: 0xffff };
const ZIP64_LOCATOR = { signature: 0x07064b50, length: 20 };
const CENTRAL_HEADER = { signature: 0x02014b50, length: 46 };
const LOCAL_HEADER = { signature: 0x04034b50, length: 30 };
const ZIP64_FIELD = 1;

/**
 * Masks for the flags of a header. Where two bits are joined, either of them is enough for a
 * refusal.
 */
const FLAGS = {
  encrypted: 0x0001 | 0x0040,
  sizesFollow: 0x0008,
  utf8Name: 0x0800,
  patchedOrMasked: 0x0020 | 0x2000,
};
const STORED = 0;
const DEFLATED = 8;

/** The packages of Word, Excel and PowerPoint, and the open formats. Each has certain entries. */
export type OfficePackageKind = 'ooxml' | 'opendocument';

const REQUIRED_ENTRIES: Readonly<Record<OfficePackageKind, readonly string[]>> = {
  ooxml: ['[Content_Types].xml', '_rels/.rels'],
  opendocument: ['mimetype', 'content.xml'],
};

export function preflightOfficePackage(
  archive: Uint8Array,
  kind: OfficePackageKind,
  limits: ZipLimits,
): readonly ZipEntry[] {
  const entries = preflightZip(archive, limits);
  const names = new Set(entries.map(({ name }) => name));
  // Has to come before the search for required entries, which would report a protected file as an
  // incomplete one.
  if (kind === 'opendocument' && names.has('encrypted-package')) throw passwordNeeded(); // nothing else is in it
  const missing = REQUIRED_ENTRIES[kind].find((name) => !names.has(name));
  if (missing !== undefined) {
    throw codedError(
      'missing-office-entry',
      `The archive is not a complete Office package: missing ${missing}.`,
    );
  }
  return entries;
}

/** The file can't be read without its password, which nobody is asked for. */
export function passwordNeeded(): Error {
  return codedError('OFFICE_PASSWORD', 'The file is protected with a password.');
}

function preflightZip(archive: Uint8Array, { maxEntryBytes, maxTotalBytes }: ZipLimits): readonly ZipEntry[] {
  // The archive may be a window into a larger buffer. Without offset and length, all positions
  // would count from the start of that buffer.
  const view = new DataView(archive.buffer, archive.byteOffset, archive.byteLength);
  const directory = findDirectory(view);
  const entries: ZipEntry[] = [];
  const [names, places] = [new Set<string>(), new Set<number>()];
  let [cursor, compressed, uncompressed] = [directory.start, 0, 0];
  // The declared count ends the loop, not the position. If the count is too high,
  // readCentralHeader throws at the end of the directory; if it is too low, the cursor stops short
  // and the comparison after the loop throws.
  while (entries.length < directory.entryCount) {
    const header = readCentralHeader(archive, view, cursor, directory.end);
    const { name, method } = header;
    const refuse = (code: string, message: string): never => {
      throw codedError(code, message);
    };
    if (!isSafeName(name)) refuse('unsafe-entry-path', `Unsafe ZIP entry path: ${name || '(empty)'}.`);
    if (names.has(name)) refuse('duplicate-entry', `The archive contains a duplicate entry named ${name}.`);
    if (header.flags & FLAGS.encrypted)
      refuse('encrypted-entry-not-supported', `Encrypted ZIP entry ${name} is not supported for preview.`);
    if (header.flags & FLAGS.patchedOrMasked)
      refuse('unsupported-entry-flags', `ZIP entry ${name} uses ambiguous or unsupported header features.`);
    if (method !== STORED && method !== DEFLATED)
      refuse(
        'unsupported-compression-method',
        `ZIP entry ${name} uses unsupported compression method ${method}.`,
      );
    if (header.uncompressed > maxEntryBytes)
      refuse('entry-size-limit', `ZIP entry ${name} expands beyond the per-entry preview limit.`);
    if (isTooDense(header))
      refuse('compression-ratio-limit', `ZIP entry ${name} exceeds the allowed compression ratio.`);
    if (places.has(header.place))
      refuse('malformed-local-header', 'Multiple entries point at the same local header.');
    const start = checkLocalHeader(archive, view, header, directory.start);
    compressed += header.compressed;
    uncompressed += header.uncompressed;
    // Asked at each entry, so the walk stops at the one that takes the sum over the limit: with a
    // limit of 100, entries of 60 and 50 end at the second, though each is small enough alone.
    if (uncompressed > maxTotalBytes)
      refuse('total-size-limit', 'The archive expands beyond the total Office preview limit.');
    names.add(name);
    places.add(header.place);
    entries.push({
      name,
      isFolder: name.endsWith('/'),
      isCompressed: method === DEFLATED,
      uncompressedBytes: header.uncompressed,
      start,
      end: start + header.compressed,
    });
    cursor = header.end;
  }
  if (cursor !== directory.end) {
    throw malformedDirectory('The central-directory entry count does not match its declared byte length.');
  }
  // Entries too small for the ratio to count are measured together here: 300 of 1 MiB, packed to 1
  // KiB each, pass one by one, but 300 MiB out of 300 KiB is 1024 to 1.
  if (isTooDense({ compressed, uncompressed })) {
    throw codedError('compression-ratio-limit', 'The archive exceeds the allowed overall compression ratio.');
  }
  return entries;
}

/** The list of entries at the end of the archive. */
function findDirectory(view: DataView): { start: number; end: number; entryCount: number } {
  const end = findEndRecord(view);
  // The disk this record is on and the one where the directory starts, then the number of entries
  // on this disk and in all. An archive in one piece has two zeros and two equal counts.
  const [disk, startDisk, entriesHere, entryCount] = [4, 6, 8, 10].map((at) =>
    view.getUint16(end + at, true),
  );
  const [size, start] = [view.getUint32(end + 12, true), view.getUint32(end + 16, true)];
  // ZIP64 puts a locator right before the end record and fills fields that are too small with
  // ones. Either sign is enough, and both are looked for before the numbers are used, or 0xffff
  // would be taken for a real count. In a very short archive the locator would begin before the
  // first byte, hence the test for zero.
  const locator = end - ZIP64_LOCATOR.length;
  if (
    (locator >= 0 && view.getUint32(locator, true) === ZIP64_LOCATOR.signature) ||
    [entriesHere, entryCount].includes(0xffff) ||
    [size, start].includes(0xffffffff)
  ) {
    throw codedError('zip64-not-supported', 'ZIP64 archives are not accepted for Office preview.');
  }
  if (disk !== 0 || startDisk !== 0 || entriesHere !== entryCount) {
    throw codedError(
      'multi-disk-not-supported',
      'Multi-disk or internally inconsistent ZIP archives are not accepted.',
    );
  }
  if (entryCount! > MAX_ENTRIES) {
    throw codedError(
      'entry-count-limit',
      `The archive contains ${entryCount} entries; the preview limit is ${MAX_ENTRIES}.`,
    );
  }
  // The directory must end exactly where the end record begins, which also keeps start inside the
  // archive. With 100 bytes declared at 500, the record has to be at 600; ten bytes put in front
  // of the archive move it to 610, and it is refused.
  if (start + size !== end) {
    throw codedError(
      'central-directory-out-of-bounds',
      'The ZIP central directory is outside the archive or has unexplained trailing records.',
    );
  }
  return { start, end, entryCount: entryCount! };
}

/** The unchecked names of what is in an archive, with more around them. None of those in other archives that lie in it. */
export function findZipDirectory(archive: Uint8Array): Uint8Array {
  try {
    const { start, end } = findDirectory(
      new DataView(archive.buffer, archive.byteOffset, archive.byteLength),
    );
    // A view onto the same memory, not a copy. The headers in it have not been looked at.
    return archive.subarray(start, end);
  } catch {
    return new Uint8Array(); // whoever opens it says why
  }
}

/** It is the last thing in the archive but for a comment, which may hold anything. */
function findEndRecord(view: DataView): number {
  const last = view.byteLength - END_RECORD.length;
  for (let at = last; at >= Math.max(0, last - END_RECORD.maxComment); at -= 1) {
    if (view.getUint32(at, true) !== END_RECORD.signature) continue;
    // The signature may also occur inside a comment, so a match counts only if its comment reaches
    // exactly to the end of the archive. In 1000 bytes, last is 978, and a record at 968 must
    // declare a comment of 10.
    if (at + view.getUint16(at + 20, true) === last) return at;
  }
  throw codedError(
    'end-of-central-directory-not-found',
    'The file is not a complete, conventional ZIP archive.',
  );
}

interface Header {
  readonly name: string;
  /**
   * Kept beside the decoded name because checkLocalHeader compares bytes.
   */
  readonly nameBytes: Uint8Array;
  readonly flags: number;
  readonly method: number;
  readonly compressed: number;
  readonly uncompressed: number;
  /** Of the local header. */
  readonly place: number;
  readonly end: number;
}

function readCentralHeader(archive: Uint8Array, view: DataView, at: number, limit: number): Header {
  const nameStart = at + CENTRAL_HEADER.length;
  // Comes before the reads: once the 46 fixed bytes fit, none of the fixed fields below lies
  // outside the directory.
  if (nameStart > limit) throw malformedDirectory('A central-directory entry is truncated.');
  if (view.getUint32(at, true) !== CENTRAL_HEADER.signature) {
    throw malformedDirectory('A central-directory entry has an invalid signature.');
  }
  const [compressed, uncompressed, place] = [20, 24, 42].map((field) => view.getUint32(at + field, true));
  const disk = view.getUint16(at + 34, true);
  if ([compressed, uncompressed, place].includes(0xffffffff) || disk === 0xffff) throw zip64Entry();
  if (disk !== 0) {
    throw codedError(
      'multi-disk-not-supported',
      'A ZIP entry points at another disk, which is not supported for preview.',
    );
  }
  const extraStart = nameStart + view.getUint16(at + 28, true);
  const extraEnd = extraStart + view.getUint16(at + 30, true);
  const end = extraEnd + view.getUint16(at + 32, true);
  // Must stand before checkExtraField, which relies on the end it is given.
  if (end > limit) throw malformedDirectory('A central-directory entry exceeds its declared bounds.');
  checkExtraField(view, extraStart, extraEnd);
  const flags = view.getUint16(at + 8, true);
  const nameBytes = archive.subarray(nameStart, extraStart);
  return {
    name: decodeName(nameBytes, (flags & FLAGS.utf8Name) !== 0),
    nameBytes,
    flags,
    method: view.getUint16(at + 10, true),
    compressed: compressed!,
    uncompressed: uncompressed!,
    place: place!,
    end,
  };
}

/** The header before the content must say the same as the directory. Returns where the content begins. */
function checkLocalHeader(archive: Uint8Array, view: DataView, header: Header, limit: number): number {
  const { place, flags } = header;
  const refuse = (message: string): never => {
    throw codedError('malformed-local-header', message);
  };
  const nameStart = place + LOCAL_HEADER.length;
  // The limit is the start of the directory, so neither a local header nor its content may reach
  // into the list.
  if (nameStart > limit) refuse('A local ZIP header is outside the file-data region.');
  if (view.getUint32(place, true) !== LOCAL_HEADER.signature) {
    refuse('A local ZIP header has an invalid signature.');
  }
  const extraStart = nameStart + view.getUint16(place + 26, true);
  const start = extraStart + view.getUint16(place + 28, true);
  // Bounds all that is read below: the name and the extra field lie before start. For a header at
  // 0 with a name of 10 bytes and no extra field, content of 100 bytes runs from 40 to 140.
  if (start + header.compressed > limit) refuse('A local ZIP entry exceeds the file-data region.');
  if (view.getUint16(place + 6, true) !== flags || view.getUint16(place + 8, true) !== header.method) {
    refuse('Local and central ZIP metadata disagree.');
  }
  const sizesFollow = (flags & FLAGS.sizesFollow) !== 0;
  // A writer that puts the sizes behind the content may leave zeros here. If the directory says
  // 1234, a local 1234 passes in any case, a 0 only with that flag.
  const agrees = (field: number, size: number): boolean => {
    const local = view.getUint32(place + field, true);
    return local === size || (sizesFollow && local === 0);
  };
  if (!agrees(18, header.compressed) || !agrees(22, header.uncompressed)) {
    refuse(
      sizesFollow
        ? 'Data-descriptor ZIP sizes are internally inconsistent.'
        : 'Local and central ZIP sizes disagree.',
    );
  }
  const name = archive.subarray(nameStart, extraStart);
  // The lengths are needed too: some runs over the local name alone, so a local "a" would pass for
  // "ab".
  if (name.length !== header.nameBytes.length || name.some((byte, at) => byte !== header.nameBytes[at])) {
    refuse('Local and central ZIP entry names disagree.');
  }
  // The local header has an extra field of its own, which may differ from the one in the
  // directory.
  checkExtraField(view, extraStart, start);
  return start;
}

function checkExtraField(view: DataView, start: number, end: number): void {
  // A record is an id and a length of two bytes each, then its content. From 100 to 113, a record
  // with 5 bytes of content leads to 109 and an empty one from there to 113. An empty field is
  // passed over.
  for (let at = start; at < end; at += 4 + view.getUint16(at + 2, true)) {
    // Stands before the length is read; one to three bytes left over are no record.
    if (at + 4 > end) throw malformedDirectory('A ZIP extra field is truncated.');
    if (at + 4 + view.getUint16(at + 2, true) > end) {
      throw malformedDirectory('A ZIP extra field exceeds its declared bounds.');
    }
    if (view.getUint16(at, true) === ZIP64_FIELD) throw zip64Entry();
  }
}

function decodeName(bytes: Uint8Array, isUtf8: boolean): string {
  try {
    // Invalid UTF-8 must fail, or different bytes could become the same replacement character. The
    // other encoding has a character for each byte.
    return new TextDecoder(isUtf8 ? 'utf-8' : 'windows-1252', { fatal: isUtf8 }).decode(bytes);
  } catch {
    throw malformedDirectory('A ZIP entry name is not valid text.');
  }
}

/** Whether the name stays inside the package on every system. */
function isSafeName(name: string): boolean {
  // oxlint-disable-next-line no-control-regex -- they are what is looked for
  if (/[\u0000-\u001f\u007f\\]|^[a-z]:/i.test(name)) return false;
  // The slash that marks a folder goes first, or its last part would be empty. "a/b/" passes as a
  // and b; "/a", "a//b" and an empty name each leave an empty part, and "a/../b" fails at its
  // middle.
  const parts = name.replace(/\/$/, '').split('/');
  return parts.every((part) => part !== '' && part !== '.' && part !== '..');
}

/**
 * Multiplied, not divided, so a compressed size of zero needs no case of its own. 10 MiB out of 20
 * KiB passes because it is below the threshold; 20 MiB needs about 205 KiB.
 */
function isTooDense({ compressed, uncompressed }: Pick<Header, 'compressed' | 'uncompressed'>): boolean {
  return uncompressed > DENSE_FROM_BYTES && uncompressed > MAX_COMPRESSION_RATIO * compressed;
}

function malformedDirectory(message: string): CodedError {
  return codedError('malformed-central-directory', message);
}

function zip64Entry(): CodedError {
  return codedError('zip64-not-supported', 'ZIP64 entry metadata is not accepted for Office preview.');
}
