/*
 * Programs from before 2007 keep their documents in a small file system within the file. Its sectors are numbered, and a
 * table tells of each which one comes next.
 */

const HEADER = { sectorShift: 30, directory: 48, smallTable: 60, moreTable: 68, table: 76, tableLength: 109 };
const ENTRY = { length: 128, nameLength: 64, before: 68, after: 72, firstChild: 76, start: 116, size: 120 };
/** The number of the entry that holds all others. */
const ROOT = 0;
/** A shorter stream lies in the sectors of 64 bytes that the root has. */
const SMALL = { most: 4096, shift: 6 };
/** Numbers from here on are no sectors. */
const NO_SECTOR = 0xfffffffa;

export function isCompoundFile(bytes: Uint8Array): boolean {
  return [0xd0, 0xcf, 0x11, 0xe0].every((byte, index) => bytes[index] === byte);
}

/**
 * By their names in small letters, since programs differ there. What lies in a folder is left out: it belongs to a
 * document that somebody has inserted. Only those that are asked for are put together.
 */
export function openCompoundFile(bytes: Uint8Array): ReadonlyMap<string, () => Uint8Array> {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const shift = data.getUint16(HEADER.sectorShift, true);
  const perSector = 2 ** (shift - 2);
  const getPlace = (sector: number) => (sector + 1) * 2 ** shift;

  const tables = Array.from({ length: HEADER.tableLength }, (_, index) =>
    data.getUint32(HEADER.table + 4 * index, true),
  );
  let more = data.getUint32(HEADER.moreTable, true);
  while (more < NO_SECTOR && tables.length * 2 ** shift < bytes.length) {
    const place = getPlace(more);
    for (let index = 0; index < perSector - 1; index += 1)
      tables.push(data.getUint32(place + 4 * index, true));
    more = data.getUint32(place + 4 * (perSector - 1), true);
  }
  const findNext = (sector: number) =>
    data.getUint32(getPlace(tables[Math.floor(sector / perSector)]!) + 4 * (sector % perSector), true);

  function join(
    source: Uint8Array,
    first: number,
    size: number,
    bits: number,
    getStart: (sector: number) => number,
    getNext: (sector: number) => number,
  ): Uint8Array {
    const joined = new Uint8Array(Math.min(size, source.length));
    let at = 0;
    for (let sector = first; at < joined.length && sector < NO_SECTOR; sector = getNext(sector)) {
      const start = getStart(sector);
      if (start >= source.length) throw new Error('The file is not complete.');
      joined.set(source.subarray(start, start + Math.min(2 ** bits, joined.length - at)), at);
      at += 2 ** bits;
    }
    return joined;
  }
  const readStream = (first: number, size: number) => join(bytes, first, size, shift, getPlace, findNext);

  let length = 0;
  const directoryStart = data.getUint32(HEADER.directory, true);
  for (let sector = directoryStart; sector < NO_SECTOR && length < bytes.length; sector = findNext(sector)) {
    length += 2 ** shift;
  }
  const directory = readStream(directoryStart, length);
  const entries = new DataView(directory.buffer);
  const read = (entry: number, field: number) => entries.getUint32(entry * ENTRY.length + field, true);
  const root = readStream(read(ROOT, ENTRY.start), read(ROOT, ENTRY.size));
  const streams = new Map<string, () => Uint8Array>();
  // Each entry names up to two others of its folder.
  const found = new Set([read(ROOT, ENTRY.firstChild)]);
  for (const entry of found) {
    if (entry >= directory.length / ENTRY.length) continue;
    found.add(read(entry, ENTRY.before)).add(read(entry, ENTRY.after));
    const at = entry * ENTRY.length;
    const nameBytes = Math.max(0, entries.getUint16(at + ENTRY.nameLength, true) - 2);
    const name = new TextDecoder('utf-16le').decode(directory.subarray(at, at + nameBytes));
    const [first, size] = [read(entry, ENTRY.start), read(entry, ENTRY.size)];
    streams.set(name.toLowerCase(), () => {
      if (size >= SMALL.most) return readStream(first, size);
      const smallTable = readStream(data.getUint32(HEADER.smallTable, true), root.length / 16);
      const small = new DataView(smallTable.buffer);
      const getNext = (sector: number) => small.getUint32(4 * sector, true);
      return join(root, first, size, SMALL.shift, (sector) => sector * 2 ** SMALL.shift, getNext);
    });
  }
  return streams;
}
