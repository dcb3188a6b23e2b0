/*
 * Tests that openOfficePackage reads sound packages and refuses harmful or broken ones. Most cases
 * build a small archive with pack and either add a bad file or alter bytes of the finished
 * archive, then expect a certain part of the error message.
 */
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { openOfficePackage } from './office-package.ts';

/**
 * Small enough that the tests can exceed each limit with little data.
 */
const LIMITS = { maxEntryBytes: 1_000_000, maxTotalBytes: 1_500_000, maxWordStartTags: 1000 };
const TYPES = '[Content_Types].xml';
const LOCAL_HEADER = 'PK\x03\x04';
const CENTRAL_HEADER = 'PK\x01\x02';

async function pack(files: Readonly<Record<string, string>> = {}): Promise<Buffer<ArrayBuffer>> {
  const archive = new JSZip();
  const content = {
    [TYPES]: '<Types/>',
    '_rels/.rels': '<r/>',
    'word/document.xml': '<d>Text</d>',
    ...files,
  };
  // Without this option JSZip would add entries for the folders as well.
  for (const [name, text] of Object.entries(content)) archive.file(name, text, { createFolders: false });
  return Buffer.from(await archive.generateAsync({ type: 'arraybuffer', compression: 'DEFLATE' }));
}

/** Changes a field of the last entry, in one of its two headers. */
function patch(archive: Buffer, header: string, offset: number, value: number): void {
  // All central headers follow the local ones, and each kind keeps the order of the files, so the
  // last match belongs to the file added last.
  const at = archive.lastIndexOf(header, undefined, 'latin1') + offset;
  archive.writeUInt16LE(value, at);
}

/** Text that cannot be pressed into almost nothing. */
function makeText(length: number): string {
  // A fixed start gives the same text on each run. The first state is 48271, whose remainder by 36
  // is 31, hence the letter v.
  let state = 1;
  const next = (): string => ((state = (state * 48_271) % 2_147_483_647) % 36).toString(36);
  return Array.from({ length }, next).join('');
}

test('gives the files of a package, and knows no others', async () => {
  const { readText } = await openOfficePackage(await pack({ 'word/': '' }), LIMITS);
  expect(await readText('word/document.xml')).toBe('<d>Text</d>');
  expect(await readText('word/')).toBeNull();
  expect(await readText('word/notes.xml')).toBeNull();
});

// The long file is one byte over the limit for an entry. The pair of 800,000 each stays below it,
// but together they make 1,600,000 against a total of 1,500,000.
test.each<[string, Readonly<Record<string, string>>, string]>([
  ['that leads out of the folder', { 'word/../../evil': 'x' }, 'Unsafe ZIP entry path'],
  ['that leads to a drive', { 'C:evil': 'x' }, 'Unsafe ZIP entry path'],
  ['that is too long', { 'word/a.xml': makeText(1_000_001) }, 'per-entry preview limit'],
  [
    'beside another, both too long together',
    { 'word/a.xml': makeText(800_000), 'word/b.xml': makeText(800_000) },
    'total Office preview limit',
  ],
  [
    'with more elements than a reader can hold',
    { 'word/a.xml': Array.from({ length: 1000 }, (_, index) => `<e${index}/>`).join('') },
    'too many XML start tags',
  ],
])('refuses a package with a file %s', async (_, files, reason) => {
  await expect(openOfficePackage(await pack(files), LIMITS)).rejects.toThrow(reason);
});

// In the ZIP format the unpacked size is at offset 22 of a local header and 24 of a central one.
// The flags are at offset 8 of the central header, where the lowest bit means encrypted.
test.each<[string, (archive: Buffer) => unknown, string]>([
  [
    'holds more than it says',
    (archive) =>
      [LOCAL_HEADER, CENTRAL_HEADER].map((header, index) => patch(archive, header, [22, 24][index]!, 3)),
    'but declared 3',
  ],
  ['says two things of one file', (archive) => patch(archive, LOCAL_HEADER, 22, 3), 'sizes disagree'],
  ['is encrypted', (archive) => patch(archive, CENTRAL_HEADER, 8, 1), 'Encrypted ZIP entry'],
  [
    'has two files of one name',
    (archive) => {
      // Both names have 17 characters, so the overwriting moves nothing. The loop catches the name
      // in the local and in the central header.
      for (let at = 0; (at = archive.indexOf('word/other000.xml', at)) >= 0; at += 1) {
        archive.write('word/document.xml', at);
      }
    },
    'duplicate entry',
  ],
])('refuses a package that %s', async (_, change, reason) => {
  // The added file comes last, so it is the one that patch alters. Its text has 12 bytes, not 3.
  const archive = await pack({ 'word/other000.xml': 'Another text' });
  change(archive);
  await expect(openOfficePackage(archive, LIMITS)).rejects.toThrow(reason);
});

test('refuses a large file of nothing but zeros, though a small one is let through', async () => {
  // The limits are raised so that 17 MiB stays within them and only the compression ratio can be
  // the reason.
  const limits = { ...LIMITS, maxEntryBytes: 32 * 1024 ** 2, maxTotalBytes: 64 * 1024 ** 2 };
  const read = async (length: number) =>
    openOfficePackage(await pack({ 'word/a.xml': '0'.repeat(length) }), limits);
  await expect(read(17 * 1024 ** 2)).rejects.toThrow('compression ratio');
  await expect(read(900_000)).resolves.toBeDefined();
});

test('refuses what is no whole package', async () => {
  const archive = await pack();
  // One byte less cuts into the record that ends the archive.
  await expect(openOfficePackage(archive.subarray(0, -1), LIMITS)).rejects.toThrow('not a complete');
  // A sound archive, but with no list of content types.
  const empty = Buffer.from(await new JSZip().file('a', '').generateAsync({ type: 'arraybuffer' }));
  await expect(openOfficePackage(empty, LIMITS)).rejects.toThrow(`missing ${TYPES}`);
});
