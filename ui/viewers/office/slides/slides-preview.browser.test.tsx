import JSZip from 'jszip';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ENDLESS_PICTURE } from '../../../fixtures/endless-picture.ts';
import { makePictureShape, makePresentation, makeTextShape } from '../../../fixtures/presentation.ts';
import { render } from '../../../fixtures/render.tsx';
import { packWorkbook } from '../../../fixtures/workbook.ts';
import { loadOfficePreview, type CheckedPresentation } from '../load-preview.ts';
import '../office-viewer.css';
import { MISSING_PICTURE } from '../packages/missing-picture.ts';
import { PptxPresentationPreview } from './slides-preview.tsx';

/** Takes the way of a file: it is fetched and checked. */
async function load(bytes: ArrayBuffer): Promise<CheckedPresentation> {
  const fileUrl = URL.createObjectURL(new Blob([bytes]));
  onTestFinished(() => URL.revokeObjectURL(fileUrl));
  const result = await loadOfficePreview({
    path: '/plans.pptx',
    name: 'plans.pptx',
    extension: 'pptx',
    fileUrl,
    maxSourceBytes: 10_000_000,
    convert: null,
    locale: 'en',
    signal: new AbortController().signal,
  });
  if (result.kind !== 'presentation') throw new Error(JSON.stringify(result));
  return result;
}

async function show(bytes: ArrayBuffer) {
  const openExternalUrl = vi.fn<(href: string) => void>();
  const view = (presentation: CheckedPresentation) => (
    <div style={{ display: 'flex', flexDirection: 'column', width: 900, height: 500 }}>
      <PptxPresentationPreview
        presentation={presentation}
        openExternalUrl={openExternalUrl}
        unavailable={(message) => <p role="alert">{message}</p>}
      />
    </div>
  );
  const draw = render(view(await load(bytes)));
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  const showsSlide = (text: string) =>
    vi.waitFor(() => expect(find('.office-slide').innerText.trim()).toBe(text));
  return {
    openExternalUrl,
    find,
    showsSlide,
    save: async (next: ArrayBuffer) => draw(view(await load(next))),
  };
}

const text = (words: string) => ({ shapes: makeTextShape(words) });

test('slides fill their place, keys and swipes lead through them, and a newer file shows the same one', async () => {
  const { find, showsSlide, save } = await show(
    await makePresentation([text('One'), text('Two'), text('Three')]),
  );
  await showsSlide('One');
  const [slide, room] = ['.office-slide > *', '.office-slide-room'].map((each) =>
    find(each).getBoundingClientRect(),
  );
  expect(slide!.width).toBeLessThanOrEqual(room!.width);
  expect(slide!.width).toBeGreaterThan(room!.width - 1);
  await vi.waitFor(() =>
    expect(find('.office-slide-rail').innerText.replace(/\s+/g, ' ').trim()).toBe('1 One 2 Two 3 Three'),
  );

  find('.office-slide-stage').focus();
  await userEvent.keyboard('{End}');
  await showsSlide('Three');
  find('.office-slide').dispatchEvent(new WheelEvent('wheel', { deltaY: -50, bubbles: true }));
  await showsSlide('Two');
  await save(await makePresentation([text('One'), text('Two, mended')]));
  await showsSlide('Two, mended');
});

test('nothing outside is fetched, however it is hidden, and only links for people open', async () => {
  const address = (name: string) => new URL(`/spy-${name}.png`, location.href).href;
  const colour = (name: string) => `val="000), url(${address(name)}), linear-gradient(#000"`;
  const background = (first: string) =>
    `<p:bg><p:bgPr><a:gradFill><a:gsLst><a:gs pos="0">${first}</a:gs><a:gs pos="100000"><a:srgbClr val="FFFFFF"/></a:gs></a:gsLst><a:lin ang="0"/></a:gradFill></p:bgPr></p:bg>`;
  const { find, showsSlide, openExternalUrl } = await show(
    await makePresentation([
      {
        background: background(`<a:srgbClr ${colour('colour')}/>`),
        shapes: [
          ...['picture', 'link'].map(makePictureShape),
          ...['link', 'mail', 'secret', 'file'].map((id) => makeTextShape(id, { link: id })),
        ].join(''),
        outside: {
          picture: ['image', address('picture')],
          link: ['hyperlink', address('link')],
          mail: ['hyperlink', 'mailto:a@example.org'],
          secret: ['hyperlink', 'https://name:word@example.org/'],
          file: ['hyperlink', 'file:///etc/passwd'],
        },
      },
      {
        ...text('Next'),
        background: background(`<!--<a:srgbClr '--><a:srgbClr other='>' ${colour('comment')}/>`),
      },
    ]),
  );
  await vi.waitFor(() => expect(find('.office-slide img')).not.toBeNull());
  for (const run of document.querySelectorAll<HTMLElement>('.office-slide a, .office-slide span'))
    run.click();
  expect(openExternalUrl.mock.calls).toEqual([[address('link')], ['mailto:a@example.org']]);
  find('.office-slide-stage').focus();
  await userEvent.keyboard('{ArrowDown}');
  await showsSlide('Next');
  const requests = performance.getEntriesByType('resource').map(({ name }) => name);
  expect(requests.filter((name) => name.includes('spy-'))).toEqual([]);
});

test('a bullet from a font of signs is a bullet where that font is missing', async () => {
  const bullet = '<a:buFont typeface="Wingdings"/><a:buChar char="§"/>';
  const { find } = await show(await makePresentation([{ shapes: makeTextShape('One', { bullet }) }]));
  await vi.waitFor(() => expect(find('.office-slide').textContent.trim()).toMatch(/^▪\s*One$/));
});

test('slides that cannot be drawn are shown as text', async () => {
  const { find } = await show(await makePresentation([text('Only words')], { width: 0 }));
  await vi.waitFor(() => expect(find('.office-slide-text')).not.toBeNull());
  expect(find('.office-slide-text').innerText).toContain('Only words');
  expect(find('[role="note"]').innerText).toContain('The slides have no size.');
});

test('a slide of groups within groups, which would crash the window, says that it has too many shapes', async () => {
  const group = '<p:grpSp><p:nvGrpSpPr/><p:grpSpPr/>';
  await show(
    await makePresentation([
      { shapes: `${group.repeat(600)}${makeTextShape('One')}${'</p:grpSp>'.repeat(600)}` },
    ]),
  );
  await vi.waitFor(() => expect(document.body.innerText).toContain('too many shapes'));
});

test('a sign stands in place of a picture that would stop the window', async () => {
  const pictures = { endless: new Uint8Array() };
  const archive = await JSZip.loadAsync(
    await makePresentation([{ shapes: makePictureShape('endless'), pictures }]),
  );
  const relations = 'ppt/slides/_rels/slide1.xml.rels';
  const related = await archive.file(relations)!.async('string');
  archive.file(relations, related.replace('.png', '.svg'));
  archive.file('ppt/media/0-endless.svg', ENDLESS_PICTURE);
  const { find } = await show(await archive.generateAsync({ type: 'arraybuffer' }));
  const picture = await vi.waitUntil(() => find('.office-slide img[src]') as HTMLImageElement | null);
  expect(await (await fetch(picture.src)).text()).toBe(MISSING_PICTURE);
});

test('a presentation is known by its own parts, not by those of a workbook that lies in it', async () => {
  const archive = await JSZip.loadAsync(await makePresentation([text('Sales')]));
  archive.file('ppt/embeddings/sheet.xlsx', await packWorkbook({ sheets: { Sales: '' } }));
  const { showsSlide } = await show(await archive.generateAsync({ type: 'arraybuffer' }));
  await showsSlide('Sales');
});

/** Shows a chart, and points at all places of it until `isSeen`. */
async function pointAtChart(chart: string, isSeen: (slide: HTMLElement) => boolean): Promise<HTMLElement> {
  const kind = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
  const shapes = `<p:graphicFrame><p:xfrm><a:off x="0" y="0"/><a:ext cx="9144000" cy="5143500"/></p:xfrm><a:graphic><a:graphicData uri="${kind}"><c:chart xmlns:c="${kind}" r:id="chart"/></a:graphicData></a:graphic></p:graphicFrame>`;
  const archive = await JSZip.loadAsync(
    await makePresentation([{ shapes, outside: { chart: ['chart', '../charts/chart1.xml'] } }]),
  );
  const relations = 'ppt/slides/_rels/slide1.xml.rels';
  const related = await archive.file(relations)!.async('string');
  archive.file(relations, related.replace(' TargetMode="External"', ''));
  archive.file(
    'ppt/charts/chart1.xml',
    `<c:chartSpace xmlns:c="${kind}" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><c:chart>${chart}</c:chart></c:chartSpace>`,
  );
  const { find } = await show(await archive.generateAsync({ type: 'arraybuffer' }));
  const canvas = await vi.waitUntil(() => find('.office-slide canvas'));
  const { left, top, width, height } = canvas.getBoundingClientRect();
  await vi.waitUntil(() => {
    for (let step = 0; step < 400; step += 1) {
      const clientX = left + (width * (step % 20)) / 20;
      const clientY = top + (height * Math.floor(step / 20)) / 20;
      canvas.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY, bubbles: true }));
    }
    return isSeen(find('.office-slide'));
  });
  return find('.office-slide');
}

const makeValues = (name: string): string =>
  `<c:${name}><c:numLit><c:pt idx="0"><c:v>5</c:v></c:pt></c:numLit></c:${name}>`;

test('the name of a bubble in a chart is a text, also when it looks like HTML', async () => {
  const name = '&lt;i>one &#60;i>two <![CDATA[<i>three]]> &lt;<!-- -->i>four';
  const values = ['xVal', 'yVal', 'bubbleSize'].map(makeValues);
  const series = `<c:ser><c:tx><c:v>${name}</c:v></c:tx>${values.join('')}</c:ser>`;
  const slide = await pointAtChart(
    `<c:plotArea><c:bubbleChart>${series}</c:bubbleChart></c:plotArea>`,
    ({ textContent }) => textContent.includes('size: 5'),
  );
  expect(slide.textContent.replaceAll('\u2060', '')).toContain('<i>one <i>two <i>three <i>four');
});

test('whoever points at a chart fetches nothing that the name of a font holds', async () => {
  const spy = new URL('/spy-font.png', location.href).href;
  const font = `<a:latin typeface="Arial&#10;;background:url(${spy});x:"/>`;
  const legend = `<c:legend><c:txPr><a:p><a:pPr><a:defRPr>${font}</a:defRPr></a:pPr></a:p></c:txPr></c:legend>`;
  const series = `<c:ser><c:tx><c:v>Beans</c:v></c:tx>${makeValues('cat')}${makeValues('val')}</c:ser>`;
  const slide = await pointAtChart(
    `<c:plotArea><c:barChart>${series}</c:barChart></c:plotArea>${legend}`,
    ({ textContent }) => textContent.includes('Beans5'),
  );
  expect(slide.innerHTML).not.toContain('background: url');
});
