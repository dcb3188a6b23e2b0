/*
 * Lists damaged and deceitful archives, each with a label, a function that builds the bytes and a
 * pattern for the reason of refusal. Many rows put one odd entry behind a good manifest through
 * `entry`; the others call `writeZip` themselves to spoil the set of entries or the end of the
 * archive, and the last is no archive at all. As the rows hold functions, the large bombs take
 * memory only when theirs is called.
 */
import { crc32 } from 'node:zlib';
import { makeManifest } from './test-pack.ts';
import { writeZip, type ZipEntry } from './write-zip.ts';

/**
 * Made from the faultless manifest, so that a refusal is owed to what a row adds or changes.
 */
const MANIFEST: ZipEntry = { name: 'manifest.json', bytes: JSON.stringify(makeManifest()) };
const zeros = (length: number) => Buffer.alloc(length);
/**
 * The names f0, f1 and so on all differ and the files are empty, so that their number is the one
 * thing wrong: `many(2000)` makes 2001 entries with the manifest.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `f${index}`, bytes: '' }));
/**
 * `says` carries what the archive claims of the entry, apart from the bytes given for it: `{
 * method: 0, size: 1 }` with 'four' claims one byte where there are four.
 */
const entry = (name: string, says: ZipEntry['says'] = {}, bytes: ZipEntry['bytes'] = 'x') =>
  writeZip([MANIFEST, { name, bytes, says }]);

/** Another name for readers that prefer it, in the field that was made for names in Unicode. */
function otherName(name: string, other: string): Buffer {
  const text = Buffer.from(other);
  const field = Buffer.alloc(9);
  field.writeUInt16LE(0x7075, 0);
  // The length leaves out the first four bytes of the field: '../evil.js' has 10, so 5 + 10 = 15
  // is written and the whole takes 19.
  field.writeUInt16LE(5 + text.length, 2);
  field.writeUInt8(1, 4);
  // The checksum is that of the ordinary name, not of the other one: readers ignore the field when
  // it does not match the name in the header.
  field.writeUInt32LE(crc32(Buffer.from(name)), 5);
  return Buffer.concat([field, text]);
}

/** Archives that must leave nothing behind, with a part of the reason. */
export const HOSTILE_PACKS: readonly (readonly [what: string, archive: () => Buffer, reason: RegExp])[] = [
  ['climbs out', () => entry('../evil.js'), /traversal/],
  ['climbs out from inside', () => entry('a/../../evil.js'), /traversal/],
  ['begins at the root', () => entry('/evil.js'), /absolute-or-drive/],
  ['names a drive', () => entry('C:evil.js'), /absolute-or-drive/],
  ['climbs with backslashes', () => entry('..\\evil.js'), /absolute-or-drive/],
  ['holds a control character', () => entry('a\tb.js'), /control-chars/],
  ['is a link', () => entry('link', { unixMode: 0o120777 }, '/etc/passwd'), /symlink/],
  ['is encrypted', () => entry('a.js', { flags: 0x801 }), /encrypted/],
  ['is packed in another way', () => entry('a.js', { method: 12 }), /unsupported-compression/],
  ['twice the same name', () => writeZip([MANIFEST, MANIFEST]), /Duplicate/],
  ['twins but for the case', () => writeZip([MANIFEST, { name: 'A.js' }, { name: 'a.js' }]), /colliding/],
  [
    'twins but for the accent',
    () => writeZip([MANIFEST, { name: 'é.js' }, { name: 'e\u0301.js' }]),
    /colliding/,
  ],
  ['a file that is also a folder', () => writeZip([MANIFEST, { name: 'x' }, { name: 'x/y' }]), /colliding/],
  ['a name that Windows gives to a device', () => entry('aux.js'), /not-portable/],
  ['a name that Windows cuts', () => entry('manifest.json.'), /not-portable/],
  ['a hidden stream of another file', () => entry('manifest.json:x'), /not-portable/],
  ['a bomb that says what it is', () => entry('bomb', {}, zeros(32 * 2 ** 20)), /hostile/],
  [
    'a bomb that says it is small',
    () => entry('bomb', { size: 1000 }, zeros(60 * 2 ** 20)),
    /size does not match/,
  ],
  ['larger than it says', () => entry('a', { method: 0, size: 1 }, 'four'), /size does not match/],
  ['other bytes than it says', () => entry('a', { crc: 1 }), /checksum/],
  ['another name where it lies', () => entry('a.js', { localName: '../evil.js' }), /local-header/],
  [
    'another name for some readers',
    () => entry('a.js', { extra: otherName('a.js', '../evil.js') }),
    /other-name/,
  ],
  ['lies behind the end', () => entry('a.js', { offset: 10_000_000 }), /bounds/],
  [
    'two entries on the same bytes',
    () => writeZip([MANIFEST, { name: 'manifest.jsoN', says: { offset: 0 } }]),
    /local-header|colliding/,
  ],
  ['too many files', () => writeZip([MANIFEST, ...many(2000)]), /too many/],
  ['nothing in it', () => writeZip([]), /empty/],
  ['no page', () => writeZip([MANIFEST]), /entry missing/],
  ['something behind it', () => writeZip([MANIFEST], { after: 'x' }), /trailing/],
  ['a comment that is cut', () => writeZip([MANIFEST], { commentLength: 9 }), /trailing/],
  ['another number of files', () => writeZip([MANIFEST], { total: 2 }), /truncated|length/],
  ['no archive', () => Buffer.from('PK, but no more'), /eocd/],
];
