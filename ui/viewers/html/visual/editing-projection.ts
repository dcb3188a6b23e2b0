/*
 * Turns a parsed source into the page shown in the editing frame. The tree is cleaned first:
 * elements that may not stay are detached, and the others get filtered attributes and their target
 * ids. Only then are the policy, the base, the editing style and the bridge script put in, since
 * cleaning would remove such elements. The result is serialized to a string.
 */
import { defaultTreeAdapter as tree, html, serialize, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { insertFirst, resolveHtmlBase } from '../preview/preview-document.ts';
import { escapeHtmlAttribute } from '../source/escape-html.ts';
import { HTML_TARGET_ATTRIBUTE, isHtmlElement, type HtmlSourceIndex } from '../source/source-index.ts';
import frameBridge from './frame-bridge.js?raw';

/*
 * The page as it is edited: it looks as it will, and runs nothing but our own script. Edits go to the source; this copy
 * is thrown away.
 */

const REMOVED = new Set(
  'script noscript iframe frame frameset object embed applet template base meta portal fencedframe'.split(
    ' ',
  ),
);
/**
 * For SVG the kept names are listed, for HTML the removed ones: an unknown SVG element goes, an
 * unknown HTML element stays.
 */
const SVG_KEPT = new Set(
  (
    'svg g path rect circle ellipse line polyline polygon text tspan defs linearGradient radialGradient stop clipPath ' +
    'mask pattern use title desc'
  ).split(' '),
);
const ATTRIBUTES_REMOVED = new Set(
  (
    'srcdoc nonce integrity action formaction target ping download autofocus contenteditable is srcset imagesrcset ' +
    'http-equiv'
  ).split(' '),
);
const ADDRESSES = new Set(['src', 'poster', 'background', 'xlink:href']);
const FIELDS = new Set(['input', 'textarea', 'select', 'button']);
/**
 * Fits "#a", but not "b.svg#a".
 */
const OWN_PART = /^#[a-z_][\w:.-]*$/i;
const PICTURE_IN_TEXT = /^data:image\/(?:png|jpeg|gif|webp);base64,/i;

// A paragraph without a word keeps a line, where it can be clicked.
const EDITING_CSS =
  `[${HTML_TARGET_ATTRIBUTE}] { cursor: default; } input, textarea, select { pointer-events: none; } ` +
  ':is(h1, h2, h3, h4, h5, h6, p, li, dt, dd):empty { min-height: 1lh; }';

/** Cleans the tree of the index in place: it serves one page. */
export function buildHtmlEditingProjection(
  { tree: document, nodes, baseHref }: HtmlSourceIndex,
  fileUrl: string | null,
  sessionId: string,
): string {
  const base = resolveHtmlBase(fileUrl, baseHref);
  // Without a base, relative addresses resolve against an https placeholder and are kept as they
  // stand. The file is resolved without the document's own base, so that base can't decide which
  // origin counts as beside the page.
  clean(document, { nodes, base: base ?? 'https://page.invalid/', file: resolveHtmlBase(fileUrl, null) });

  // A UUID has 36 characters; without its 4 hyphens, 32 are left.
  const nonce = crypto.randomUUID().replaceAll('-', '');
  const policy = `script-src 'nonce-${nonce}'; script-src-attr 'none'`; // the rest stands in the header of the file
  const place = base === null ? '' : `<base href="${escapeHtmlAttribute(base)}">`;
  const page = document.childNodes.find(isHtmlElement)!;
  const [head, body] = ['head', 'body'].map((name) =>
    page.childNodes.find((node) => isHtmlElement(node) && node.tagName === name),
  ) as [Tree.Element, Tree.Element | undefined];
  // Put first because a policy in a meta element governs only what comes after it.
  insertFirst(
    head,
    `<meta http-equiv="Content-Security-Policy" content="${policy}">${place}<style>${EDITING_CSS}</style>`,
  );
  const script = tree.createElement('script', html.NS.HTML, [{ name: 'nonce', value: nonce }]);
  tree.insertText(script, `const SESSION = ${JSON.stringify(sessionId)};\n${frameBridge}`);
  // A page with a frameset has no body, so the script goes into the head there.
  tree.appendChild(body ?? head, script);
  return serialize(document);
}

interface Cleaning {
  readonly nodes: HtmlSourceIndex['nodes'];
  readonly base: string;
  readonly file: string | null;
}

function clean(root: Tree.ParentNode, cleaning: Cleaning): void {
  const waiting: Tree.ParentNode[] = [root];
  for (let parent; (parent = waiting.pop());) {
    // Detaching changes childNodes, so the loop runs over a copy. A detached element is not put on
    // the waiting list, and its whole content goes with it.
    for (const node of parent.childNodes.slice()) {
      if (!tree.isElementNode(node)) continue;
      if (!isKept(node)) tree.detachNode(node);
      else {
        node.attrs = cleanAttributes(node, cleaning);
        waiting.push(node);
      }
    }
  }
}

function isKept(element: Tree.Element): boolean {
  const { tagName, namespaceURI } = element;
  if (namespaceURI === html.NS.SVG) return SVG_KEPT.has(tagName);
  // Elements of any other namespace, such as MathML, go too.
  if (namespaceURI !== html.NS.HTML || REMOVED.has(tagName)) return false;
  return (
    tagName !== 'link' ||
    element.attrs.some(({ name, value }) => name === 'rel' && /^stylesheet$/i.test(value))
  );
}

function cleanAttributes(element: Tree.Element, cleaning: Cleaning): Tree.Element['attrs'] {
  const { tagName } = element;
  // Looked up by the element object itself, so the tree must be the very one that was indexed.
  const id = cleaning.nodes.get(element);
  // Targets can be reached with the keyboard; other form fields are taken out of the tab order.
  const tabIndex = id !== undefined ? '0' : FIELDS.has(tagName) ? '-1' : null;
  const kept = element.attrs.filter(({ name, prefix, value }) => {
    const full = prefix ? `${prefix}:${name}` : name;
    // Target ids that the source brings along are dropped, so that only those from the index
    // remain.
    if (/^(?:on|data-marrovek-)/.test(full) || ATTRIBUTES_REMOVED.has(full)) return false;
    if (full === 'tabindex' && tabIndex !== null) return false;
    if (full === 'href' && tagName !== 'link') {
      return element.namespaceURI === html.NS.SVG && OWN_PART.test(value); // nothing leads away
    }
    if (!ADDRESSES.has(full) && full !== 'href') return true;
    return (
      isLoadable(value, cleaning) || (tagName === 'img' && full === 'src' && PICTURE_IN_TEXT.test(value))
    );
  });
  if (id !== undefined) kept.push({ name: HTML_TARGET_ATTRIBUTE, value: id });
  if (tabIndex !== null) kept.push({ name: 'tabindex', value: tabIndex });
  return kept;
}

/** From a safe site, or from beside the page. */
function isLoadable(value: string, { base, file }: Cleaning): boolean {
  const url = URL.parse(value, base);
  // For "a.mp4" beside an http page the origins match. Without a file there is no origin to match,
  // and only https passes.
  return url !== null && (url.protocol === 'https:' || url.origin === URL.parse(file ?? '')?.origin);
}
