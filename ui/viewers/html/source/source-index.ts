import type { ChangeDesc, EditorState } from '@codemirror/state';
import { defaultTreeAdapter as tree, html, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { parsePage } from './parse-page.ts';
import { isPlainText } from './seen-text.ts';

/**
 * Carries the id of a target in the page that is edited.
 */
export const HTML_TARGET_ATTRIBUTE = 'data-marrovek-html-target';
export const HTML_VISUAL_MAX_CHARS = 512 * 1024;
const HTML_VISUAL_MAX_NODES = 12_000;
const MAX_DEPTH = 256;
const MAX_OPENING_TAG = 32 * 1024;
const MAX_TEXT = 64 * 1024;
const MAX_ERRORS = 100;

const TEXT_TAGS: ReadonlySet<string> = new Set(
  (
    'h1 h2 h3 h4 h5 h6 p span a button label li dt dd td th caption figcaption strong em b i u s small mark sub sup pre ' +
    'code blockquote div section header footer main article aside nav'
  ).split(' '),
);
/** Nothing within them can be edited on the page. */
const CLOSED_TAGS: ReadonlySet<string> = new Set(
  'template script style noscript select textarea svg math head iframe object applet portal fencedframe'.split(
    ' ',
  ),
);
const TEMPLATE_MARKS = /<[%?]|\{[{%#]/;

/** An element that can be edited on the page. Its places are those of the text that was parsed. */
export interface HtmlTarget {
  readonly id: string;
  readonly tag: string;
  /** Its opening tag. */
  readonly start: number;
  readonly openEnd: number;
  /** Where its closing tag begins; null without one. */
  readonly textEnd: number | null;
  readonly textEditable: boolean;
  /** Spaces and line breaks in its text are seen as they are written. */
  readonly keepsSpace: boolean;
  /** Its picture can be exchanged. */
  readonly image: boolean;
}

export interface HtmlSourceIndex {
  readonly tree: Tree.Document;
  readonly targets: ReadonlyMap<string, HtmlTarget>;
  /** By the elements of the tree. */
  readonly nodes: ReadonlyMap<Tree.Element, string>;
  /** As the page writes it; null without a base of its own. */
  readonly baseHref: string | null;
  /** Whether the page can be edited as it looks. */
  readonly editable: boolean;
}

interface Place {
  readonly depth: number;
  readonly isClosed: boolean;
  readonly isInPicture: boolean;
  readonly isInPre: boolean;
}

interface Candidate extends Place {
  readonly element: Tree.Element;
}

/** Finds what of a page can be edited on it, and where that stands in its source. */
export function parseHtmlSource(text: string, path: string): HtmlSourceIndex {
  const errors: string[] = [];
  const document = parsePage(text, {
    sourceCodeLocationInfo: true,
    scriptingEnabled: true,
    onParseError({ code }) {
      if (errors.length < MAX_ERRORS) errors.push(code);
    },
  });
  if (!document) {
    return {
      tree: tree.createDocument(),
      targets: new Map(),
      nodes: new Map(),
      baseHref: null,
      editable: false,
    };
  }
  const candidates: Candidate[] = [];
  const starts = new Map<number, number>();
  let count = 0;
  let isTooDeep = false;
  let isForeignText = false;
  let baseHref: string | null = null;

  const waiting: [Tree.Node, Place][] = [
    [document, { depth: 0, isClosed: false, isInPicture: false, isInPre: false }],
  ];
  for (let next; (next = waiting.pop());) {
    const [node, place] = next;
    count += 1;
    isTooDeep ||= place.depth > MAX_DEPTH;
    if (count > HTML_VISUAL_MAX_NODES || isTooDeep) break;
    const inside = { ...place, depth: place.depth + 1 };
    if (isHtmlElement(node)) {
      const { tagName } = node;
      if (!place.isClosed) candidates.push({ ...place, element: node });
      if (tagName === 'base') baseHref ??= attribute(node, 'href');
      isForeignText ||= tagName === 'meta' && declaresForeignText(node);
      const start = node.sourceCodeLocation?.startOffset;
      if (start !== undefined) starts.set(start, (starts.get(start) ?? 0) + 1);
      inside.isClosed ||= CLOSED_TAGS.has(tagName);
      inside.isInPicture ||= tagName === 'picture';
      inside.isInPre ||= tagName === 'pre';
    } else if (tree.isElementNode(node)) inside.isClosed = true;
    const children = 'childNodes' in node ? node.childNodes : [];
    for (const child of children.toReversed()) waiting.push([child, inside]);
  }

  const editable =
    /\.html?$/i.test(path) &&
    text.length <= HTML_VISUAL_MAX_CHARS &&
    count <= HTML_VISUAL_MAX_NODES &&
    !isTooDeep &&
    !isForeignText &&
    !TEMPLATE_MARKS.test(text) &&
    errors.every((code) => code === 'missing-doctype');
  const targets = new Map<string, HtmlTarget>();
  const nodes = new Map<Tree.Element, string>();
  for (const candidate of editable ? candidates : []) {
    const { element } = candidate;
    // An element that was made twice from one tag can't be told from its twin.
    if (starts.get(element.sourceCodeLocation?.startOffset ?? -1) !== 1) continue;
    const target = describeTarget(candidate, text, `t${targets.size.toString(36)}`);
    if (!target) continue;
    targets.set(target.id, target);
    nodes.set(element, target.id);
  }
  return { tree: document, targets, nodes, baseHref, editable };
}

function describeTarget({ element, isInPicture, isInPre }: Candidate, text: string, id: string) {
  const { tagName: tag, sourceCodeLocation: place } = element;
  const isText = TEXT_TAGS.has(tag);
  if (!place?.startTag || (!isText && tag !== 'img')) return null;
  const { startOffset: start, endOffset: openEnd } = place.startTag;
  if (openEnd - start > MAX_OPENING_TAG) return null;
  const textEnd = place.endTag?.startOffset ?? null;
  const keepsSpace = isInPre || tag === 'pre';
  const isShort = isText && textEnd !== null && textEnd - openEnd <= MAX_TEXT;
  return {
    id,
    tag,
    start,
    openEnd,
    textEnd,
    // Only a source without any other tag: one that the parser ignored would be lost with an edit.
    textEditable: isShort && isPlainText(text.slice(openEnd, textEnd)),
    keepsSpace,
    image:
      tag === 'img' && !isInPicture && !['srcset', 'sizes'].some((name) => attribute(element, name) !== null),
  } satisfies HtmlTarget;
}

/** The text is read as UTF-8, and written so. */
function declaresForeignText(meta: Tree.Element): boolean {
  const declared =
    attribute(meta, 'charset') ?? /charset=\s*([^;\s]+)/i.exec(attribute(meta, 'content') ?? '')?.[1] ?? null;
  return declared !== null && !/^utf-?8$/i.test(declared.trim());
}

export interface CurrentTarget extends HtmlTarget {
  /** Its opening tag as it reads now. */
  readonly opening: string;
}

/** Where the target stands after the changes since its page was parsed. */
export function currentTarget(
  target: HtmlTarget,
  changes: ChangeDesc | null,
  { doc }: EditorState,
): CurrentTarget {
  // What is put right before the element is not part of it; at the other edges it belongs to the text between the tags.
  const start = changes?.mapPos(target.start, 1) ?? target.start;
  const openEnd = changes?.mapPos(target.openEnd, -1) ?? target.openEnd;
  const textEnd = target.textEnd === null ? null : (changes?.mapPos(target.textEnd, 1) ?? target.textEnd);
  if (openEnd - start > MAX_OPENING_TAG) throw new Error('unsupported');
  return { ...target, start, openEnd, textEnd, opening: doc.sliceString(start, openEnd) };
}

export function isHtmlElement(node: Tree.Node): node is Tree.Element {
  return tree.isElementNode(node) && node.namespaceURI === html.NS.HTML;
}

export function attribute({ attrs }: Tree.Element, name: string): string | null {
  return attrs.find((each) => each.name === name)?.value ?? null;
}
