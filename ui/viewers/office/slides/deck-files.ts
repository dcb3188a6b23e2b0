import type { MediaResolver, PptxFiles } from '@aiden0z/pptx-renderer';
import { isEndlessSvg } from '../../../core/endless-picture.ts';
import type { CheckedPresentation } from '../load-preview.ts';
import { MISSING_PICTURE } from '../packages/missing-picture.ts';
import { readOfficeEntry } from '../packages/office-package.ts';

/**
 * A checked package as the renderer takes it. The renderer could open packages itself, but might read the same bytes
 * differently from the check, and would expand all texts once more.
 */
export async function readDeckFiles(
  { bytes, texts, entries }: CheckedPresentation,
  /** Of the pictures and sounds that have one. */
  mediaUrls: ReadonlyMap<string, string>,
): Promise<PptxFiles> {
  const archive = new Uint8Array(bytes);
  const fonts = entries.filter(({ name }) => /^ppt\/fonts\/.*\.fntdata$/i.test(name));
  return {
    ...sortTexts(texts),
    media: new Map(),
    mediaResolver: createMediaResolver(archive, entries, mediaUrls),
    fonts: new Map(
      await Promise.all(
        fonts.map(async (font) => [font.name, await readOfficeEntry(archive, font)] as const),
      ),
    ),
  };
}

/** Where the renderer looks for the texts of a package. The first that fits. */
const PLACES = [
  ['slideRels', /^ppt\/slides\/_rels\//],
  ['slides', /^ppt\/slides\//],
  ['slideLayoutRels', /^ppt\/slideLayouts\/_rels\//],
  ['slideLayouts', /^ppt\/slideLayouts\//],
  ['slideMasterRels', /^ppt\/slideMasters\/_rels\//],
  ['slideMasters', /^ppt\/slideMasters\//],
  ['themeOverrides', /^ppt\/theme\/themeOverride/],
  ['themes', /^ppt\/theme\/(?!_rels\/)/],
  ['chartRels', /^ppt\/charts\/_rels\//],
  ['chartStyles', /^ppt\/charts\/style/],
  ['chartColors', /^ppt\/charts\/colors/],
  ['charts', /^ppt\/charts\//],
  ['diagramDrawings', /^ppt\/diagrams\/(?!_rels\/)/],
] as const;

function sortTexts(texts: ReadonlyMap<string, string>) {
  const sorted = Object.fromEntries(PLACES.map(([place]) => [place, new Map<string, string>()])) as Record<
    (typeof PLACES)[number][0],
    Map<string, string>
  >;
  for (const [name, text] of texts) {
    const [place] = PLACES.find(([, pattern]) => pattern.test(name)) ?? [];
    if (place) sorted[place].set(name, disarmBubbles(disarmStyles(text)));
  }
  const readText = (name: string): string => disarmStyles(texts.get(name) ?? '');
  return {
    ...sorted,
    contentTypes: '',
    presentation: readText('ppt/presentation.xml'),
    presentationRels: readText('ppt/_rels/presentation.xml.rels'),
    tableStyles: readText('ppt/tableStyles.xml'),
  };
}

/** It ends before the next tag: an open quote in a comment must not reach into the colour behind it. */
const COLOUR_TAG = /<(?:[^\s<>/:]+:)?(?:srgbClr|sysClr)\b(?:"[^"<]*"|'[^'<]*'|[^"'<>])*/g;
/** An attribute has only those that are written in this way. */
const LINE_END = /&#(?:0*1[03]|x0*[ad]);/gi;

/**
 * A colour goes into a style as it is written. None may bring an address with it, or come out of an entity: the format
 * allows no document types. The name of a font stands there in quotation marks, which a line end would close.
 */
function disarmStyles(text: string): string {
  if (text.includes('<!DOCTYPE')) return '';
  return text.replace(LINE_END, '\n').replace(COLOUR_TAG, (tag) => tag.replace(/[(&]/g, ''));
}

/**
 * Whoever points at a bubble of a chart reads its name, which goes into the page as HTML. An invisible letter behind what
 * could begin a tag keeps it a text.
 */
function disarmBubbles(text: string): string {
  if (!text.includes('bubbleChart')) return text;
  const part = new DOMParser().parseFromString(text, 'application/xml');
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_CDATA_SECTION);
  for (let node; (node = texts.nextNode());) {
    node.nodeValue = node.nodeValue!.replace(/<(?=[a-z/!?]|$)/gi, '<\u2060');
  }
  return new XMLSerializer().serializeToString(part);
}

/** Pictures and sounds are expanded when a slide needs them. */
function createMediaResolver(
  archive: Uint8Array<ArrayBuffer>,
  entries: CheckedPresentation['entries'],
  mediaUrls: ReadonlyMap<string, string>,
): MediaResolver {
  const media = new Map(
    entries
      .filter(({ name }) => name.startsWith('ppt/media/'))
      .map((entry) => [decodePath(entry.name), entry]),
  );
  return {
    async resolve(target) {
      const mediaPath = `ppt/media/${decodePath(target.replace(/^.*media\//s, ''))}`;
      const entry = media.get(mediaPath);
      if (!entry) return undefined;
      if (mediaUrls.has(mediaPath)) return { mediaPath, data: EMPTY }; // it is read no more
      const data = await readOfficeEntry(archive, entry);
      const isEndless = /\.svg$/i.test(mediaPath) && isEndlessSvg(data);
      return { mediaPath, data: isEndless ? new TextEncoder().encode(MISSING_PICTURE) : data };
    },
  };
}

const EMPTY = new Uint8Array();

/** Some programs write names as in addresses. */
function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
