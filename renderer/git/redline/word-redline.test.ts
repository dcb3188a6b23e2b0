/*
 * Checks `buildWordRedline` from the packed document to the marked words. Small helpers write the
 * XML of runs, paragraphs and tables; `compare` packs two such bodies, compares them and flattens
 * each change into one string, so that a case is just two bodies and the expected lines. Further
 * tests cover the cut list, XML that is refused and a protected file.
 */
import { expect, test } from 'vitest';
import { makeWordDocument } from '#ui/fixtures/word-document.ts';
import { buildWordRedline } from './word-redline.ts';

/** "A [-red-][+blue+] rose", with one line for each changed paragraph. */
async function compare(before: string | null, after: string | null): Promise<readonly string[]> {
  // Null is passed on as null, not as an empty document, so that a side without a file is tested
  // as such.
  const { changes } = await buildWordRedline({
    before: before === null ? null : await makeWordDocument(before),
    after: after === null ? null : await makeWordDocument(after),
  });
  // Each pair is joined with the text between its two marks: `['[-', '-]'].join('red')` gives
  // "[-red-]", and the empty pair leaves equal text as it is.
  const marks = { equal: ['', ''], remove: ['[-', '-]'], add: ['[+', '+]'] } as const;
  return changes.map(({ blockKind, segments }) => {
    const text = segments.map(({ kind, text: part }) => marks[kind].join(part)).join('');
    // Only other kinds are named in front, which keeps the many paragraph cases short.
    return blockKind === 'paragraph' ? text : `${blockKind}: ${text}`;
  });
}

/**
 * The spaces at the ends of a run matter, since runs are joined without anything between them.
 * `extractWordBlocks` trims whole paragraphs, not single runs.
 */
const run = (text: string): string => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const paragraph = (...content: readonly string[]): string => `<w:p>${content.join('')}</w:p>`;
/**
 * The properties come before the run, as `<w:numPr/>` or a `<w:pStyle>`; they make the paragraph a
 * list item or a heading.
 */
const line = (text: string, properties = ''): string => paragraph(`<w:pPr>${properties}</w:pPr>`, run(text));
const cell = (...content: readonly string[]): string => `<w:tc>${content.join('')}</w:tc>`;
/**
 * Each argument is one row, with its cells already joined into a string.
 */
const table = (...rows: readonly string[]): string =>
  `<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`;

// Some results follow from how blocks are read. "My best col" and "our" are joined before the
// comparison, so the border between runs leaves no trace. A moved paragraph is a removal and an
// addition. An inner table makes no rows of its own: its text joins the outer cell, giving "Fern |
// in a pot". The paragraph in a text box ends before the one around it and is a block of its own,
// while the copy under `mc:Fallback` is read as empty and dropped.
test.each<[string, string | null, string | null, readonly string[]]>([
  ['a word', line('The red rose'), line('The blue rose'), ['The [-red-][+blue+] rose']],
  [
    'several words in a row',
    line('Mown every fortnight since 2009.'),
    line('Mown twelve times a year since 2009.'),
    ['Mown [-every fortnight-][+twelve times a year+] since 2009.'],
  ],
  [
    'a word in pieces',
    line('My best color'),
    paragraph(run('My best col'), run('our')),
    ['My best [-color-][+colour+]'],
  ],
  ['new and removed files', null, line('One') + line('Two'), ['[+One+]', '[+Two+]']],
  ['a removed file', line('One'), null, ['[-One-]']],
  [
    'a moved paragraph',
    ['A', 'B', 'C'].map((text) => line(text)).join(''),
    ['B', 'C', 'A'].map((text) => line(text)).join(''),
    ['[-A-]', '[+A+]'],
  ],
  [
    'tracked changes read as accepted',
    line('We water the old roses'),
    paragraph(
      run('We water the '),
      '<w:del><w:r><w:delText>old </w:delText></w:r></w:del>',
      `<w:ins>${run('young ')}</w:ins>`,
      `<w:moveFrom>${run('gone ')}</w:moveFrom>`,
      run('roses'),
    ),
    ['We water the [-old-][+young+] roses'],
  ],
  [
    'accepting a tracked change alters no text',
    paragraph(run('A '), `<w:ins>${run('new ')}</w:ins>`, run('rose')),
    line('A new rose'),
    [],
  ],
  [
    'items and headings',
    line('Buy rope', '<w:numPr/>') + line('Our garden', '<w:pStyle w:val="Heading1"/>'),
    line('Buy long rope', '<w:numPr/>') + line('Our new garden', '<w:pStyle w:val="Heading1"/>'),
    ['list-item: Buy [+long +]rope', 'heading: Our [+new +]garden'],
  ],
  [
    'a cell, and a table in another',
    table(cell(line('Rose')) + cell(line('9')), cell(line('Fern')) + cell(table(cell(line('in a pot'))))),
    table(cell(line('Rose')) + cell(line('12')), cell(line('Fern')) + cell(table(cell(line('in a bed'))))),
    ['table-row: Rose | [-9-][+12+]', 'table-row: Fern | in a [-pot-][+bed+]'],
  ],
  [
    'the text around a box, and that in it once',
    line('Before the box after'),
    paragraph(
      run('Before the '),
      `<w:r><mc:AlternateContent><mc:Choice><w:txbxContent>${line('Boxed')}</w:txbxContent></mc:Choice>`,
      `<mc:Fallback><w:txbxContent>${line('Boxed')}</w:txbxContent></mc:Fallback></mc:AlternateContent></w:r>`,
      run('box after'),
    ),
    ['[+Boxed+]'],
  ],
  [
    'a hyphen and a line that belong to the text',
    line('From 2010 to 2015 it was dry'),
    paragraph(
      run('From 2010'),
      '<w:r><w:noBreakHyphen/></w:r>',
      run('2015'),
      '<w:r><w:br/></w:r>',
      run('it was dry'),
    ),
    ['From 2010[- to -][+‑+]2015[- -][+\n+]it was dry'],
  ],
])('%s', async (_, before, after, expected) => {
  expect(await compare(before, after)).toEqual(expected);
});

test('counts every change and shows the first ones', async () => {
  const long = Array.from({ length: 1300 }, (_, index) => `Line ${index}`);
  const redline = await buildWordRedline({ before: null, after: await makeWordDocument(long) });
  const { changes, truncated, wordsAdded, blocksChanged } = redline;
  expect({ shown: changes.length, truncated, wordsAdded, blocksChanged }).toEqual({
    shown: 1200,
    truncated: true,
    wordsAdded: 2600,
    blocksChanged: 1300,
  });
});

/**
 * `nested(2)` gives `<x2><x1></x1></x2>`, so the argument is the number of levels.
 */
const nested = (depth: number): string => (depth === 0 ? '' : `<x${depth}>${nested(depth - 1)}</x${depth}>`);

// The entity that nobody declares and the missing end tags are reported by the parser, whose
// message is put behind "malformed". The depth of 513 is one more than `extractWordBlocks` allows;
// these elements are not Word's, but depth is counted before the namespace is looked at.
test.each([
  ['that names entities', '<!DOCTYPE d [<!ENTITY a "b">]><d/>', 'must not contain a document type'],
  ['with an entity of nobody', '<d>&a;</d>', 'malformed'],
  ['that ends too early', '<d><p>', 'malformed'],
  ['with elements in elements without end', nested(513), 'nesting'],
])('refuses a document %s', async (_, xml, reason) => {
  // The raw XML takes the place of the document's main part, since the helpers above could not
  // write such bodies.
  const after = await makeWordDocument([], { 'word/document.xml': xml });
  await expect(buildWordRedline({ before: null, after })).rejects.toThrow(reason);
});

test('says that a protected document cannot be compared', async () => {
  // These bytes have to satisfy `isCompoundFile`, which is asked before the package is opened; the
  // error therefore speaks of protection and not of a package that cannot be read.
  const after = Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1, 0, 0);
  await expect(buildWordRedline({ before: null, after })).rejects.toThrow('password-protected');
});
