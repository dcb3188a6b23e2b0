import { parseAsync, renderDocument, type Options } from 'docx-preview';
import { assertDocxDomWithinBudget, sanitizeDocxDom, WORD_PREVIEW_CLASS_NAME } from './sanitize-word.ts';
import { completeWordXml } from './complete-word-xml.ts';
import { takeKnownPictures } from './known-pictures.ts';
import { showMissingPictures } from './missing-pictures.ts';
import { markWordFields } from './word-fields.ts';
import { readWordFonts } from './word-fonts.ts';
import { numberWordLists } from './word-lists.ts';
import { findPageStarts, hasPageMarks, markPageStarts, nameWordBlocks } from './word-long-pages.ts';
import {
  createWordStyleLookup,
  findWordRoots,
  type WordModel,
  type WordSection,
  type WordTabStop,
} from './word-model.ts';
import { markWordNotes, numberWordNotes } from './word-notes.ts';
import { divideIntoWordPages } from './word-pages.ts';
import { measureWordPages } from './word-sheets.ts';
import { markWordTabs } from './word-tabs.ts';

export interface WordPages {
  /** Styles, then the pages in one element. Nothing in it can run or load anything. */
  readonly content: DocumentFragment;
  readonly fonts: readonly FontFace[];
  readonly sections: readonly WordSection[];
  /** By the numbers of the tabs. */
  readonly tabStops: readonly (readonly WordTabStop[])[];
  /** In points. */
  readonly defaultTabStop: number;
}

/** A longer document keeps its long pages: nobody could draw so many. */
const MOST_NEW_PAGES = 300;

const OPTIONS: Partial<Options> & { readonly keepOrigin: true } = {
  keepOrigin: true, // for `completeWordXml`
  ignoreFonts: true, // `readWordFonts` takes them
  className: WORD_PREVIEW_CLASS_NAME,
  ignoreLastRenderedPageBreak: false,
  renderAltChunks: false,
  useBase64URL: true,
  // It would measure and write one tab after the other: a long price list would stop the window for a minute.
  experimental: false,
};

/** Draws a checked document outside the page. */
export async function renderWordPages(bytes: ArrayBuffer, signal: AbortSignal): Promise<WordPages> {
  const drawn = await draw(bytes, signal);
  if (drawn.isDivided) return drawn;
  const starts = await measureWordPages(drawn.content, findPageStarts, signal);
  return starts.size === 0 || starts.size > MOST_NEW_PAGES ? drawn : draw(bytes, signal, starts);
}

async function draw(
  bytes: ArrayBuffer,
  signal: AbortSignal,
  pageStarts?: ReadonlySet<number>,
): Promise<WordPages & { readonly isDivided: boolean }> {
  const parse = async (input: ArrayBuffer) => (await parseAsync(input, OPTIONS)) as WordModel;
  // It may change what it reads.
  const model = await parse(bytes.slice(0)).catch(async () => parse(await takeKnownPictures(bytes)));
  await answerWindow(signal);
  loadPicturesOnce(model);
  completeWordXml(model);
  const { body } = model.documentPart;
  const isDivided = hasPageMarks(body);
  const findProperties = createWordStyleLookup(model);
  if (pageStarts) markPageStarts(body, pageStarts);
  else if (!isDivided) nameWordBlocks(body, findProperties);
  const sections = divideIntoWordPages(model, findProperties);
  const roots = findWordRoots(model);
  numberWordLists(model, roots, findProperties);
  roots.forEach(markWordFields);
  roots.forEach(markWordNotes);
  const fonts = await readWordFonts(model, roots);
  const tabStops = markWordTabs(roots, findProperties);
  await answerWindow(signal);
  // It loads nothing: a picture of this page would load before anybody has judged it.
  const quiet = document.implementation.createHTMLDocument();
  const content = quiet.createDocumentFragment();
  content.append(...(await renderDocument(model, { ...OPTIONS, h: makeNodesOf(quiet) })));
  await answerWindow(signal);
  numberWordNotes([...content.querySelectorAll(`.${WORD_PREVIEW_CLASS_NAME}`)], model);
  assertDocxDomWithinBudget(content);
  sanitizeDocxDom(content);
  showMissingPictures(content);
  const defaultTabStop = Number.parseFloat(model.settingsPart?.settings?.defaultTabStop ?? '') || 36;
  return { content, fonts, sections, tabStops, defaultTabStop, isDivided };
}

/** A letterhead stands on hundreds of pages. */
function loadPicturesOnce(model: WordModel): void {
  const load = model.loadDocumentImage.bind(model);
  const addresses = new Map<string | null, Promise<string | null>>();
  // It fails where nothing says which file a picture is. Only the picture is missing then.
  model.loadDocumentImage = async (id, part) => {
    const path = model.getPathById(part ?? model.documentPart, id);
    const address = addresses.get(path) ?? load(id, part);
    addresses.set(path, address);
    return address;
  };
}

/** Between two steps that take long in a book. */
async function answerWindow(signal: AbortSignal): Promise<void> {
  await scheduler.yield();
  signal.throwIfAborted();
}

function makeNodesOf(quiet: Document): Options['h'] {
  return function create(part): Node {
    if (part instanceof Node) return part;
    if (typeof part === 'string') return quiet.createTextNode(part);
    const { ns = 'http://www.w3.org/1999/xhtml', tagName, className, style, children = [], ...rest } = part;
    if (tagName === '#comment') return quiet.createComment('');
    const element = quiet.createElementNS(ns, tagName) as HTMLElement;
    if (className) element.setAttribute('class', className);
    if (typeof style === 'string') element.setAttribute('style', style);
    else Object.assign(element.style, style);
    for (const [name, value] of Object.entries(rest)) {
      if (value !== undefined) Object.assign(element, { [name]: value as unknown });
    }
    element.append(...children.map(create));
    return element;
  };
}
