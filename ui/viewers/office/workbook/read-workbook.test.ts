/*
 * Checks what the page is given for workbooks of many kinds, built in memory and passed as bytes
 * through parseSpreadsheetPreview. Small XML parts, JSZip archives, compound containers and files
 * written by the xlsx library serve as input, so the expected values can be traced to literals in
 * the same test. The tests share only the formats and styles at the top and the read helper, and
 * none depends on another having run. One test goes around the parser and hands raw records to
 * readBinaryViews.
 */
import { CFB, utils, write, type BookType } from '@e965/xlsx';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { packWorkbook } from '../../../fixtures/workbook.ts';
import { readBinaryViews } from './binary-views.ts';
import { parseSpreadsheetPreview } from './read-workbook.ts';

/**
 * These go into an XML attribute as they stand, which is why the quotes around kg are already
 * escaped. Their ids start at 164, where OOXML begins to count custom formats.
 */
const FORMATS = [
  'dd.mm.yyyy',
  '0.0 %',
  '#,##0.00 €',
  'd/ mmmm yyyy',
  '0 m²',
  'General&quot; kg&quot;',
  '[$-407]mmmm',
  '[$-F800]dddd, mmmm dd, yyyy',
];
/**
 * A cell names its style by the position in cellXfs, so the order counts: 0 is the built-in format
 * 22, 1 to 8 are FORMATS in turn, and 9 is the bold one with a fill. One more entry in FORMATS
 * would move the last to 10 and change what s="9" means below.
 */
const STYLES = `<numFmts>${FORMATS.map((code, index) => `<numFmt numFmtId="${164 + index}" formatCode="${code}"/>`).join('')}</numFmts>
  <fonts><font><sz val="11"/><name val="Calibri"/><color theme="1"/></font><font><b/></font></fonts>
  <fills><fill/><fill><patternFill patternType="solid"><fgColor theme="4" tint="0.5"/></patternFill></fill></fills>
  <cellXfs><xf numFmtId="22"/>${FORMATS.map((_, index) => `<xf numFmtId="${164 + index}"/>`).join('')}
  <xf fontId="1" fillId="1"/></cellXfs>`;

/**
 * The view spans the whole buffer, so a caller must pass a buffer that holds the file and nothing
 * else.
 */
async function read(bytes: ArrayBuffer, locale = 'en') {
  return parseSpreadsheetPreview(new Uint8Array(bytes), locale);
}

// Day 46,024 is Friday, 2 January 2026, and the extra half in the first value is 12:00. The format
// with the language code 407 gives January for en and Januar for de, so the language passed in
// wins over the one in the format.
test.each([
  [
    'en',
    [
      '1/2/2026 12:00',
      '02.01.2026',
      '2.5%',
      '-1,234.50 €',
      '2/ January 2026',
      '12.5',
      '0.5 kg',
      'January',
      'Friday, January 2, 2026',
    ],
  ],
  [
    'de',
    [
      '02.01.2026 12:00',
      '02.01.2026',
      '2,5%',
      '-1.234,50 €',
      '2. Januar 2026',
      '12,5',
      '0,5 kg',
      'Januar',
      'Freitag, 2. Januar 2026',
    ],
  ],
])('cells follow their formats, and the language of %s', async (locale, texts) => {
  const values = [46_024.5, 46_024, 0.025, -1234.495, 46_024, 12.5, 0.5, 46_024, 46_024];
  // The place of a value is also its style, so the values, FORMATS and the expected texts must
  // keep one order: 0.025 is third, gets s="2" and with it '0.0 %'.
  const cells = values.map((value, style) => `<c s="${style}"><v>${value}</v></c>`).join('');
  const workbook = await packWorkbook({
    sheets: { One: `<sheetData><row>${cells}</row></sheetData>` },
    styles: STYLES,
  });
  const { sheets } = await read(workbook, locale);
  expect(sheets[0]!.rows[0]!.values).toEqual(texts);
});

test('what is hidden stays hidden, what is one cell stays one, and formulas read as in their own cell', async () => {
  const workbook = await packWorkbook({
    hidden: ['Secret'],
    strings: ['Title', 'Text'],
    styles: STYLES,
    sheets: {
      Secret: '<sheetData><row><c><v>1</v></c></row></sheetData>',
      Open: `<sheetViews><sheetView showGridLines="0" zoomScale="200" rightToLeft="1">
          <pane xSplit="1" ySplit="3" state="frozen"/><selection activeCell="D4"/></sheetView></sheetViews>
        <cols><col min="2" max="2" hidden="1"/><col min="3" max="4" width="10"/></cols><sheetData>
        <row r="1" ht="30"><c r="A1" s="9" t="s"><v>0</v></c><c r="B1"/><c r="C1"/></row>
        <row r="2" hidden="1"><c r="A2"><v>2</v></c></row>
        <row r="3"><c r="A3"><f t="shared" si="0">$A1+B1*SUM(C$1:C1)&amp;"A1"</f><v>3</v></c></row>
        <row r="4"><c r="C4"><f t="shared" si="0"/></c><c r="D4" t="e"><v>#DIV/0!</v></c></row>
        </sheetData><mergeCells><mergeCell ref="A1:C2"/></mergeCells>`,
    },
  });
  const { sheets, styles, ...rest } = await read(workbook);
  expect(rest).toMatchObject({ hiddenSheetCount: 1, totalVisibleSheets: 1, defaultFontFamily: 'Calibri' });
  expect(sheets).toHaveLength(1);
  const [sheet] = sheets;
  // Frozen counts and merges are in visible places, the selection in indices of the sheet. The
  // pane freezes three rows, but row 2 is hidden, so two remain. A1:C2 loses row 2 and column B
  // and covers row 0 and columns 0 to 1, while D4 stays at row 3, column 3. Column A names no
  // width and gets the default of 96.
  expect(sheet).toMatchObject({
    showGridLines: false,
    displayScale: 2,
    rightToLeft: true,
    frozenRows: 2,
    frozenColumns: 1,
    initialSelection: { rowIndex: 3, columnIndex: 3 },
    hiddenRowCount: 1,
    hiddenColumnCount: 1,
    columns: [
      { columnIndex: 0, width: 96 },
      { columnIndex: 2, width: 70 },
      { columnIndex: 3, width: 70 },
    ],
    merges: [{ startRow: 0, endRow: 0, startColumn: 0, endColumn: 1, value: 'Title' }],
  });
  expect(sheet!.rows.map(({ rowIndex }) => rowIndex)).toEqual([0, 2, 3]);
  // The file gives heights in points: 30 of them, at 96 pixels to 72 points, are 40 pixels.
  expect(sheet!.rows[0]!.height).toBe(40);
  expect(sheet!.rows[1]!.formulas[0]).toBe('$A1+B1*SUM(C$1:C1)&"A1"');
  // C4 is two columns right of and one row below A3, where the shared formula is written. Relative
  // parts move along, B1 to D2 and C1 to E2, parts behind a $ stay, and the A1 in quotes is text.
  // As C4 has no saved value, its formula is shown with an equals sign. Hidden column B has no
  // place here.
  expect(sheet!.rows[2]!.values).toEqual(['', '=$A2+D2*SUM(E$1:E2)&"A1"', '#DIV/0!']);
  // The id points into the styles of the result, not to position 9 in the file.
  expect(styles[sheet!.merges[0]!.styleId]).toEqual({ bold: true, backgroundColor: '#a2b9e2' });
});

test('a text reads as it was written, whatever XML has no place for', async () => {
  // Here _x005F_ is an escaped underscore. Decoded once, the whole gives the text _x000D_; a
  // second pass would wrongly make a carriage return of it.
  const own = '<c t="inlineStr"><is><t>_x005F_x000D_</t></is></c>';
  const workbook = await packWorkbook({
    strings: ['one_x000D_\ntwo'],
    sheets: { One: `<sheetData><row><c t="s"><v>0</v></c>${own}</row></sheetData>` },
  });
  // In the shared string the escape is a real carriage return, and together with the line break
  // after it one line break is left.
  expect((await read(workbook)).sheets[0]!.rows[0]!.values).toEqual(['one\ntwo', '_x000D_']);
});

test('of a long sheet the first rows are read, and the others counted', async () => {
  const rows = Array.from({ length: 60_000 }, (_, index) => `<row><c><v>${index}</v></c></row>`).join('');
  // The merges follow the rows in the XML, so the reader can't stop at the 5000th row: it must go
  // on to find them and to count the rest.
  const merge = '<mergeCells><mergeCell ref="A1:B2"/></mergeCells>';
  const sheet = `<sheetData>${rows}</sheetData>${merge}`;
  const { sheets } = await read(await packWorkbook({ sheets: { Long: sheet } }));
  expect(sheets[0]!.rows).toHaveLength(5000);
  expect(sheets[0]!.rows.at(-1)!.values[0]).toBe('4999');
  expect(sheets[0]!.totalVisibleRows).toBe(60_000);
  expect(sheets[0]!.merges).toHaveLength(1);
});

// The biff8 and xlml files don't begin like a package and go straight to the binary reader, while
// xlsb and ods are packages and have to be told apart by what is in them.
test.each<BookType>(['biff8', 'xlsb', 'ods', 'xlml'])(
  'a workbook of the kind %s opens too',
  async (bookType) => {
    const book = utils.book_new();
    // The name holds characters that XML has to escape, so it also shows whether a reader decodes
    // names.
    utils.book_append_sheet(book, utils.aoa_to_sheet([['Plant', 2.5]]), 'Garden & <b>');
    utils.book_append_sheet(book, utils.aoa_to_sheet([[1]]), 'Secret');
    book.Workbook = { Sheets: [{}, { Hidden: 1 }] };
    const { sheets } = await read(write(book, { bookType, type: 'array' }));
    expect(sheets[0]).toMatchObject({ name: 'Garden & <b>', rows: [{ values: ['Plant', '2.5'] }] });
  },
);

test('an old workbook shows its own sheets beside what was inserted, and is refused where a part of it is missing', async () => {
  // Gives the bare workbook stream of a complete file, to be stored under other paths. A thousand
  // rows make each stream so large that half of the container can't hold them all.
  const contentOf = (name: string) => {
    const book = utils.book_new();
    const rows = Array.from({ length: 1000 }, (_, index) => [index]);
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name);
    const file = write(book, { bookType: 'biff8', type: 'buffer' }) as Uint8Array;
    return CFB.find(CFB.read(file, { type: 'buffer' }), '/Workbook')!.content;
  };
  const container = CFB.utils.cfb_new();
  // The stream at the root is the workbook to show, even with its name in capitals. Those in MBD1
  // and MBD2 belong to inserted objects and must not be taken for it.
  CFB.utils.cfb_add(container, '/WORKBOOK', contentOf('Own'));
  CFB.utils.cfb_add(container, '/MBD1/Workbook', contentOf('Inserted'));
  CFB.utils.cfb_add(container, '/MBD2/WordDocument', contentOf('Inserted'));
  const file = Uint8Array.from(CFB.write(container) as number[]);
  expect((await read(file.buffer)).sheets).toMatchObject([{ name: 'Own', totalVisibleRows: 1000 }]);
  // Since slice copies, its buffer really is half as long. A subarray would share the full buffer,
  // and read would get the complete file.
  await expect(read(file.slice(0, file.length / 2).buffer)).rejects.toThrow('not complete');
});

test('a page of the web under the name of a workbook keeps its numbers as they are written', async () => {
  // The page is in English here, where a comma parts thousands, so a reader that guessed at
  // numbers could make 125 of this text.
  const table = '<html><table><tr><td>Weiß</td><td>12,5</td></tr></table></html>';
  const { sheets } = await read(new TextEncoder().encode(table).buffer);
  expect(sheets[0]!.rows[0]!.values).toEqual(['Weiß', '12,5']);
});

test('a package that would grow without end is refused by what it says of itself', async () => {
  // These 17 million bytes are below the 64 MiB allowed for one entry, so it isn't size that
  // refuses the file. Blanks pack down to very little, and the ratio gives them away.
  const blanks = ' '.repeat(17_000_000);
  const bomb = await packWorkbook({ sheets: { One: `<sheetData>${blanks}</sheetData>` } });
  await expect(read(bomb)).rejects.toThrow('compression ratio');
});

test('a workbook with a password is told from a damaged one', async () => {
  const container = CFB.utils.cfb_new();
  CFB.utils.cfb_add(container, '/EncryptionInfo', new Uint8Array([3, 0, 3, 0, 0, 0, 0, 0]));
  CFB.utils.cfb_add(container, '/EncryptedPackage', new Uint8Array(5000));
  // The mimetype entry has to be added first, as openWorkbook looks for it at the very start of
  // the file.
  const open = new JSZip().file('mimetype', 'x').file('content.xml', '?');
  open.file('META-INF/manifest.xml', '<manifest:encryption-data/>');
  // A password shows in three ways: a compound container around an encrypted package, a manifest
  // that tells of encryption data, and an open document packed whole into one entry. The last has
  // no content.xml and must still not count as damaged.
  const files = [
    Uint8Array.from(CFB.write(container) as number[]).buffer,
    await open.generateAsync({ type: 'arraybuffer' }),
    await new JSZip()
      .file('mimetype', 'x')
      .file('encrypted-package', '?')
      .generateAsync({ type: 'arraybuffer' }),
  ];
  for (const file of files) await expect(read(file)).rejects.toMatchObject({ code: 'OFFICE_PASSWORD' });
});

test('of a workbook from before 2007 the headings stay where they were', async () => {
  // A record is its kind, the length of its data in bytes and the data, all in 16-bit words, hence
  // two bytes for each value.
  const record = (kind: number, ...values: readonly number[]) => [kind, 2 * values.length, ...values];
  // Of the two blocks, each between 0x0809 and 0x000a, only the second gives a view. Its 1 and 2
  // come out as frozen columns and rows, 3 over 2 as the scale 1.5, and the cleared bit 0x02 as
  // hidden grid lines.
  const stream = [
    record(0x0809, 0x0600, 5),
    record(0x000a),
    record(0x0809, 0x0600, 0x10),
    record(0x023e, 0x00be & ~0x02),
    record(0x0041, 1, 2),
    record(0x00a0, 3, 2),
    record(0x000a),
  ];
  const records = new Uint8Array(Uint16Array.from(stream.flat()).buffer);
  expect(readBinaryViews(records)).toMatchObject([
    { frozenColumns: 1, frozenRows: 2, displayScale: 1.5, showGridLines: false },
  ]);
});

test.each([
  ['en', ['-1,234.50 €', '2.5 %', '1,234', '1/2/2026', '0.5']],
  ['de', ['-1.234,50 €', '2,5 %', '1.234', '02.01.2026', '0,5']],
])(
  'numbers and dates of the open format read as at home in %s, wherever they were written',
  async (locale, texts) => {
    // The texts mix German and English habits. What carries over is the form, such as two decimals
    // or the blank before the percent sign; separators and the order of a date follow the page's
    // language.
    const cells = [
      ['currency', 'value="-1234.5"', '-1.234,50 €'],
      ['percentage', 'value="0.025"', '2.5 %'],
      ['float', 'value="1234"', '1,234'],
      ['date', 'date-value="2026-01-02"', '01/02/26'],
      ['float', 'value="0.5"'], // not every program writes how it is shown
    ].map(([kind, value, text]) => {
      const shown = text === undefined ? '' : `<text:p>${text}</text:p>`;
      return `<table:table-cell office:value-type="${kind}" office:${value}>${shown}</table:table-cell>`;
    });
    // The date style reaches the cells only as the default of their columns. All five columns have
    // it, yet the float 1234 reads 1,234, so the kind of a cell goes before that style.
    const content = `<office:document-content><office:automatic-styles><number:date-style style:name="N1" number:automatic-order="true"/>
    <style:style style:name="day" style:family="table-cell" style:data-style-name="N1"/></office:automatic-styles><office:body><office:spreadsheet>
    <table:table table:name="One"><table:table-column table:number-columns-repeated="5" table:default-cell-style-name="day"/>
    <table:table-row>${cells.join('')}</table:table-row></table:table></office:spreadsheet></office:body></office:document-content>`;
    const archive = new JSZip().file('mimetype', 'x').file('content.xml', content);
    const { sheets } = await read(await archive.generateAsync({ type: 'arraybuffer' }), locale);
    expect(sheets[0]!.rows[0]!.values).toEqual(texts);
  },
);

test('a workbook in the open format shows what its program shows, however long its sheets are', async () => {
  // The value is 1 in every cell, whatever its text, so an expected 4999 shows that the text was
  // read.
  const cell = (text: string | number, more = '') =>
    `<table:table-cell office:value-type="float" office:value="1" ${more}><text:p>${text}</text:p></table:table-cell>`;
  const rows = Array.from(
    { length: 30_000 },
    (_, index) => `<table:table-row>${cell(index)}</table:table-row>`,
  );
  // One element stands for a million rows. They and the row after them are empty, so the total
  // must stay at 30,000.
  const empty = '<table:table-row table:number-rows-repeated="1000000"><table:table-cell/></table:table-row>';
  const last = '<table:table-row><table:table-cell/></table:table-row>';
  const sheet = (name: string, style: string, content: string) =>
    `<table:table table:name="${name}" table:style-name="${style}">${content}</table:table>`;
  // The cell in the second row spans A to C with B collapsed, which leaves two values and a merge
  // over places 0 to 1. The first row is filtered out and counts as hidden.
  const short = `<table:table-column/><table:table-column table:visibility="collapse"/>
    <table:table-row table:visibility="filter">${cell('no')}</table:table-row>
    <table:table-row>${cell('a <text:span>b</text:span>', 'table:formula="of:=SUM([.A1:.B2];2)" table:number-columns-spanned="3"')}</table:table-row>`;
  const content = `<office:document-content><office:automatic-styles><style:style style:family="table" style:name="gone">
    <style:table-properties table:display="false"/></style:style></office:automatic-styles><office:body><office:spreadsheet>
    ${sheet('Secret', 'gone', rows.join(''))}${sheet('Long', '', rows.join('') + empty + last)}${sheet('A &amp; B', '', short)}
    </office:spreadsheet></office:body></office:document-content>`;
  const archive = new JSZip().file('mimetype', 'x').file('content.xml', content);
  const { sheets } = await read(await archive.generateAsync({ type: 'arraybuffer', compression: 'DEFLATE' }));
  // Secret comes first and is hidden only through its table style. The object with length and 4999
  // checks the array of rows at two spots without listing 5000 of them.
  expect(sheets).toMatchObject([
    { name: 'Long', totalVisibleRows: 30_000, rows: { length: 5000, 4999: { values: ['4999'] } } },
    {
      name: 'A & B',
      hiddenRowCount: 1,
      hiddenColumnCount: 1,
      rows: [{ values: ['a b', ''], formulas: ['SUM(A1:B2,2)', null] }],
      merges: [{ startColumn: 0, endColumn: 1 }],
    },
  ]);
});
