import { expect, test, vi } from 'vitest';
import contract from '../../../fixtures/contract.docx?url';
import { ENDLESS_PICTURE } from '../../../fixtures/endless-picture.ts';
import { render } from '../../../fixtures/render.tsx';
import { makeWordDocument } from '../../../fixtures/word-document.ts';
import '../office-viewer.css';
import { MISSING_PICTURE } from '../packages/missing-picture.ts';
import { WordDocumentPreview } from './word-preview.tsx';
import type { WordPreviewZoom } from './word-zoom.ts';

const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const NAMESPACES = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${RELATIONS}"`;
const PAPER =
  '<w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1400" w:bottom="1400" w:left="1400" w:right="1400"/>';

/** A document with other parts: the kind of each, and what is in it. */
function makeDocument(body: string, parts: Readonly<Record<string, string>> = {}, links = '') {
  const names = Object.keys(parts);
  const relation = (name: string) =>
    `<Relationship Id="${name}" Type="${RELATIONS}/${name.replace(/\d/, '')}" Target="${name}.xml"/>`;
  return makeWordDocument(body.replaceAll('r:id', `xmlns:r="${RELATIONS}" r:id`), {
    ...Object.fromEntries(
      names.map((name) => {
        const root = { header: 'hdr', footer: 'ftr' }[name.replace(/\d/, '')] ?? name;
        return [`word/${name}.xml`, `<w:${root} ${NAMESPACES}>${parts[name]}</w:${root}>`];
      }),
    ),
    'word/_rels/document.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${names.map(relation).join('')}${links}</Relationships>`,
  });
}

const text = (words: string) => `<w:r><w:t xml:space="preserve">${words}</w:t></w:r>`;
const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`;

async function show(
  bytes: Uint8Array<ArrayBuffer> | ArrayBuffer,
  openExternalUrl = vi.fn<(href: string) => void>(),
) {
  const onScaleChange = vi.fn<(scale: number | null) => void>();
  const view = (document: Uint8Array<ArrayBuffer> | ArrayBuffer, zoom: WordPreviewZoom) => (
    <div style={{ display: 'flex', flexDirection: 'column', width: 900, height: 600 }}>
      <WordDocumentPreview
        bytes={document instanceof ArrayBuffer ? document : document.buffer}
        zoom={zoom}
        onScaleChange={onScaleChange}
        openExternalUrl={openExternalUrl}
        unavailable={(message) => <p role="alert">{message}</p>}
      />
    </div>
  );
  const draw = render(view(bytes, 'fit'));
  const root = document.querySelector('.office-docx-host')!.shadowRoot!;
  const pages = () =>
    [...root.querySelectorAll<HTMLElement>('section')].map((page) =>
      page.innerText.replace(/\s+/g, ' ').trim(),
    );
  await vi.waitFor(() => expect(document.querySelector('.document-surface-pending')).toBeNull());
  return {
    root,
    pages,
    openExternalUrl,
    onScaleChange,
    redraw: (document = bytes, zoom: WordPreviewZoom = 'fit') => draw(view(document, zoom)),
  };
}

test('a contract has its numbers, its notes and a header on each page', async () => {
  const { pages } = await show(await (await fetch(contract)).arrayBuffer());
  expect(pages()).toEqual([
    expect.stringMatching(
      /^Header of section 1 A contract .* I\. one I\.a\) below one II\. two .*The first footnote.* Page 1 of 2$/,
    ),
    expect.stringMatching(/^Header of section 2 .* Page 2 of 2$/),
  ]);
});

test('pages end where the word processor ended them, and no text is left out', async () => {
  const list = (id: number, level: number) =>
    `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${id}"/></w:numPr>`;
  const level = (number: number, format: string, label: string) =>
    `<w:lvl w:ilvl="${number}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${label}"/></w:lvl>`;
  const next = '<w:lastRenderedPageBreak/>';
  const row = (cell: string, properties = '') =>
    `<w:tr><w:trPr>${properties}</w:trPr><w:tc><w:sdt><w:sdtContent>${paragraph(cell)}</w:sdtContent></w:sdt></w:tc></w:tr>`;
  const { pages } = await show(
    await makeDocument(
      [
        paragraph(
          text('Preface'),
          `<w:sectPr><w:headerReference w:type="default" r:id="header1"/><w:pgNumType w:fmt="lowerRoman" w:start="3"/>${PAPER}</w:sectPr>`,
        ),
        paragraph(text('Terms'), list(1, 0)),
        paragraph(text('first'), list(1, 1)),
        paragraph(text('of another list'), list(2, 1)),
        paragraph(text('anew'), list(3, 0)),
        paragraph(text('bullet'), list(4, 0)),
        paragraph(`${text('A long one')}<w:r>${next}<w:t>goes on</w:t></w:r>`, list(1, 1)),
        paragraph('<w:r><w:br w:type="page"/></w:r>'),
        paragraph(
          `<w:r>${next}<w:t>Figure </w:t></w:r><w:fldSimple w:instr=" SEQ Figure ">${text('7')}</w:fldSimple><w:r><w:t>: e</w:t><w:noBreakHyphen/><w:t>mail</w:t></w:r>`,
        ),
        `<w:tbl>${row(text('Head'), '<w:tblHeader/>')}${row(text('one'))}${row(`<w:r>${next}<w:t>two</w:t></w:r>`)}</w:tbl>`,
        `<w:sectPr><w:pgNumType w:start="1"/>${PAPER}</w:sectPr>`,
      ].join(''),
      {
        header1: paragraph(`<w:fldSimple w:instr=" PAGE ">${text('?')}</w:fldSimple>`),
        numbering: `<w:abstractNum w:abstractNumId="0">${level(0, 'upperRoman', '%1.')}${level(1, 'decimal', '%1.%2')}</w:abstractNum><w:abstractNum w:abstractNumId="1">${level(0, 'bullet', '\uf0b7')}</w:abstractNum>${[
          0, 0, 0, 1,
        ]
          .map(
            (kind, index) =>
              `<w:num w:numId="${index + 1}"><w:abstractNumId w:val="${kind}"/>${index === 2 ? '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>' : ''}</w:num>`,
          )
          .join('')}`,
      },
    ),
  );
  expect(pages()).toEqual([
    'iii Preface',
    '1 I. Terms I.1 first I.2 of another list I. anew • bullet I.1 A long one',
    '2 goes on',
    '3 Figure 7: e‑mail Head one',
    '4 Head two',
  ]);
});

test('a document that no word processor has divided ends its pages where the paper does', async () => {
  // More than are laid out at once.
  const lines = Array.from({ length: 450 }, (_, index) => `Line ${index}.`);
  const heading = (index: number) => (index % 3 === 0 ? '<w:keepNext/>' : '');
  const rows = lines.slice(375).map((line) => `<w:tr><w:tc>${paragraph(text(line))}</w:tc></w:tr>`);
  const { root, pages } = await show(
    await makeDocument(
      `${lines
        .slice(0, 375)
        .map((line, index) => paragraph(text(line), heading(index)))
        .join(
          '',
        )}<w:tbl>${rows.join('')}</w:tbl><w:sectPr><w:headerReference w:type="default" r:id="header1"/>${PAPER}</w:sectPr>`,
      { header1: paragraph(text('Head')) },
    ),
  );
  const heights = Array.from(root.querySelectorAll('section'), ({ offsetHeight }) => offsetHeight);
  expect(heights.length).toBeGreaterThan(1);
  expect(Math.max(...heights)).toBeLessThan(1.05 * Math.min(...heights));
  expect(pages().flatMap((page) => page.match(/Head|Line \d+\./g) ?? [])).toEqual(
    expect.arrayContaining(lines),
  );
  expect(pages().every((page) => page.startsWith('Head Line'))).toBe(true);
  const lastOfFirst = Number(pages()[0]!.match(/\d+/g)!.at(-1));
  expect(lastOfFirst % 3).not.toBe(0); // a heading stays with its text
});

test('a document of a single page has its styles', async () => {
  const styles =
    '<w:docDefaults><w:rPrDefault><w:rPr><w:sz w:val="60"/></w:rPr></w:rPrDefault></w:docDefaults>';
  const { root } = await show(await makeDocument(paragraph(text('A letter')), { styles }));
  expect(getComputedStyle(root.querySelector('section span')!).fontSize).toBe('40px');
});

const FORMATS = 'http://schemas.openxmlformats.org';
const drawing = (content: string, wrap = '') =>
  `<w:p><w:r><w:drawing><wp:inline xmlns:wp="${FORMATS}/drawingml/2006/wordprocessingDrawing"><wp:extent cx="900000" cy="900000"/>${wrap}<a:graphic xmlns:a="${FORMATS}/drawingml/2006/main"><a:graphicData>${content}</a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`;

test('a document shows with pictures in two forms, and a sign stands where one or a chart is missing', async () => {
  const fill = `<pic:blipFill><a:blip xmlns:r="${RELATIONS}" r:embed="lost"/></pic:blipFill>`;
  const twice = `<pic:pic xmlns:pic="${FORMATS}/drawingml/2006/picture"><mc:AlternateContent><mc:Choice Requires="own">${fill}</mc:Choice><mc:Fallback>${fill}</mc:Fallback></mc:AlternateContent><pic:spPr/></pic:pic>`;
  const { root, pages } = await show(
    await makeWordDocument(
      `${paragraph(text('A letter'))}${drawing(twice)}${drawing('<chart/>')}${drawing('<chart/>', '<wp:wrapNone/>')}<w:sectPr>${PAPER}</w:sectPr>`,
    ),
  );
  expect(pages()).toEqual(['A letter']);
  const signs = [...root.querySelectorAll('img')];
  await Promise.all(signs.map(async (sign) => sign.decode()));
  expect(signs.map(({ width }) => width)).toEqual([94, 94, 94]);
});

/** A document with one picture, and that in several places. */
function makePictures(content: string, kind: string, places = 1) {
  const picture = `<pic:pic xmlns:pic="${FORMATS}/drawingml/2006/picture"><pic:blipFill><a:blip xmlns:r="${RELATIONS}" r:embed="picture"/></pic:blipFill><pic:spPr/></pic:pic>`;
  return makeWordDocument(`${drawing(picture).repeat(places)}<w:sectPr>${PAPER}</w:sectPr>`, {
    '[Content_Types].xml': `<Types xmlns="${FORMATS}/package/2006/content-types"><Default Extension="svg" ContentType="${kind}"/></Types>`,
    'word/_rels/document.xml.rels': `<Relationships xmlns="${FORMATS}/package/2006/relationships"><Relationship Id="picture" Type="${RELATIONS}/image" Target="picture.svg"/></Relationships>`,
    'word/picture.svg': content,
  });
}

test.each(['', ';of=&quot;me', ";of='me"])(
  'a sign stands in place of a picture that would stop the window: %s',
  async (type) => {
    const { root } = await show(await makePictures(ENDLESS_PICTURE, `image/svg+xml${type}`));
    expect(root.querySelector('img')!.src).toContain(encodeURIComponent(MISSING_PICTURE));
  },
);

test('a letterhead is read once, however many pages have it', async () => {
  const read = vi.spyOn(FileReader.prototype, 'readAsDataURL');
  const { root } = await show(await makePictures(MISSING_PICTURE, 'image/svg+xml', 3));
  expect(root.querySelectorAll('img[src*="base64"]')).toHaveLength(3);
  expect(read).toHaveBeenCalledOnce();
});

test('a small document that names a large font thousands of times does not fill the memory', async () => {
  const relations = (kind: string, target: string) =>
    `<Relationships xmlns="${FORMATS}/package/2006/relationships"><Relationship Id="font" Type="${RELATIONS}/${kind}" Target="${target}"/></Relationships>`;
  const key = '{00000000-0000-0000-0000-000000000000}';
  const fonts = `<w:font w:name="Own"><w:embedRegular r:id="font" w:fontKey="${key}"/></w:font>`.repeat(
    2_000,
  );
  const read = vi.spyOn(FileReader.prototype, 'readAsDataURL');
  const { pages } = await show(
    await makeWordDocument(['A letter'], {
      'word/_rels/document.xml.rels': relations('fontTable', 'fontTable.xml'),
      'word/fontTable.xml': `<w:fonts ${NAMESPACES}>${fonts}</w:fonts>`,
      'word/_rels/fontTable.xml.rels': relations('font', 'own.odttf'),
      'word/own.odttf': 'no font'.repeat(10),
    }),
  );
  expect(pages()).toEqual(['A letter']);
  expect(read).toHaveBeenCalled();
  expect(read.mock.calls.length).toBeLessThan(200);
});

test('a hostile document sends nothing, and only links to the web and to mail open', async () => {
  const spy = `${location.origin}/spy`;
  const addresses = [
    'javascript:alert(1)',
    'file:///etc/passwd',
    'https://name:word@example.org/',
    'mailto:a@example.org',
    'https://example.org/a b',
  ];
  const links = addresses.map(
    (address, index) =>
      `<Relationship Id="link${index}" Type="${RELATIONS}/hyperlink" Target="${address}" TargetMode="External"/>`,
  );
  const style = (id: string, color: string) =>
    `<w:style w:type="character" w:styleId="${id}"><w:rPr><w:color w:val="${color}"/></w:rPr></w:style>`;
  for (const css of [
    `background:url(${spy})`,
    `background:\\75 rl(${spy})`,
    `background:\\75&#13;&#10;rl(${spy})`,
    `content:'/*';background:url(${spy});content:'*/'`,
    `background:image-set('${spy}' 1x)`,
    `background:url(&quot;data:image/svg+xml,'${spy}&quot;)`,
  ]) {
    // oxlint-disable-next-line no-await-in-loop -- one after the other
    const { root, openExternalUrl } = await show(
      await makeDocument(
        addresses
          .map((_, index) =>
            paragraph(`<w:hyperlink r:id="link${index}">${text(`link ${index}`)}</w:hyperlink>`),
          )
          .join(''),
        { styles: style('Spy', `000} p {${css}} x{`) },
        links.join(''),
      ),
    );
    expect([...root.querySelectorAll('style')].map((sheet) => sheet.textContent).join()).not.toContain(spy);
    for (const link of root.querySelectorAll<HTMLElement>('a')) link.click();
    expect(openExternalUrl.mock.calls.flat()).toEqual(['mailto:a@example.org', 'https://example.org/a%20b']);
  }
  expect(performance.getEntriesByType('resource').filter(({ name }) => name.startsWith(spy))).toEqual([]);
});

test('a newer file is read on at the same page and size, and a damaged one says so', async () => {
  const pagesOf = (word: string) =>
    makeDocument(
      `${Array.from({ length: 6 }, (_, page) => paragraph(`${text(`${word} ${page}`)}<w:r><w:br w:type="page"/></w:r>`)).join('')}<w:sectPr>${PAPER}</w:sectPr>`,
    );
  const old = await pagesOf('Old');
  const { root, redraw, pages, onScaleChange } = await show(old);
  redraw(old, 1.5);
  const scroller = document.querySelector('.office-document-preview--docx')!;
  const findTop = () => {
    const { top } = scroller.getBoundingClientRect();
    return [...root.querySelectorAll('section')].findIndex(
      (page) => page.getBoundingClientRect().bottom > top + 1,
    );
  };
  root.querySelectorAll('section')[3]!.scrollIntoView();
  expect(findTop()).toBe(3);
  redraw(old, 0.5);
  expect(findTop()).toBe(3);

  redraw(await pagesOf('New'), 0.5);
  await vi.waitFor(() => expect(pages()[0]).toBe('New 0'));
  expect(findTop()).toBe(3);
  expect(onScaleChange).toHaveBeenLastCalledWith(0.5);

  redraw(new TextEncoder().encode('no package'), 0.5);
  await vi.waitFor(() => expect(document.querySelector('[role=alert]')).not.toBeNull());
  redraw(old, 0.5);
  await vi.waitFor(() => expect(pages()[0]).toBe('Old 0'));
  await vi.waitFor(() => expect(document.querySelector('[role=alert]')).toBeNull());
});

test.each([
  ['pages', paragraph('<w:r><w:br w:type="page"/></w:r>'.repeat(5000))],
  ['tables within tables', `${'<w:tbl><w:tr><w:tc>'.repeat(200)}${'</w:tc></w:tr></w:tbl>'.repeat(200)}`],
])('a small file with %s without end is not drawn, which would stop or crash the window', async (_, body) => {
  await show(await makeDocument(body));
  expect(document.querySelector('[role="alert"]')?.textContent).toContain('too many pages');
});

test('a list whose level is a huge number shows its text', async () => {
  const level = 2_000_000_000;
  const { pages } = await show(
    await makeDocument(
      paragraph(text('one'), `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>`),
      {
        numbering: `<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="${level}"><w:start w:val="1"/></w:lvl></w:abstractNum>
          <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`,
      },
    ),
  );
  expect(pages()).toEqual(['one']);
});
