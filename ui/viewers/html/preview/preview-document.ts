import {
  defaultTreeAdapter as tree,
  html,
  parse,
  parseFragment,
  serialize,
  type DefaultTreeAdapterTypes as Tree,
} from 'parse5';
import { SAFE_HTML_PREVIEW_CSP } from '#shared/files/html-preview-policy.ts';
import { toLoadableAddress } from '../../../core/loadable-address.ts';
import type { MarkdownHtmlTrustMode } from '../../markdown-workspace.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../source/escape-html.ts';
import { parsePage } from '../source/parse-page.ts';
import { attribute, isHtmlElement } from '../source/source-index.ts';
import { getHtmlPreviewInteractionCss } from './interaction-css.ts';

/** What a page may do in its frame; nowhere has it the rights of the window. */
export const FRAME_RIGHTS: Readonly<Record<MarkdownHtmlTrustMode, string>> = {
  safe: 'allow-popups allow-popups-to-escape-sandbox',
  localTrusted:
    'allow-downloads allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-scripts',
};

/** The page as it is looked at: it finds what lies beside its file, and its links lead out of the frame. */
export function buildHtmlPreviewDocument(
  text: string,
  fileUrl: string | null,
  trustMode: MarkdownHtmlTrustMode,
): string {
  const isSafe = trustMode !== 'localTrusted';
  const reading = { scriptingEnabled: !isSafe }; // without scripts, what is in <noscript> is shown
  const document = parsePage(text, reading) ?? parse(`<pre>${escapeHtmlText(text)}</pre>`);
  const links: Tree.Element[] = [];
  let ownBase: string | null = null;
  let head: Tree.Element | null = null;

  for (const element of allElements(document)) {
    const { tagName } = element;
    if (tagName === 'head') head ??= element;
    if (tagName === 'base') ownBase ??= attribute(element, 'href');
    const refreshes =
      isSafe && tagName === 'meta' && /^refresh$/i.test(attribute(element, 'http-equiv') ?? '');
    if (tagName === 'base' || refreshes) tree.detachNode(element);
    else if (tagName === 'a' || tagName === 'area') links.push(element);
  }

  const base = resolveHtmlBase(fileUrl, ownBase);
  for (const link of links) aimLink(link, base ?? NOWHERE, resolveHtmlBase(fileUrl, null) ?? NOWHERE);
  const policy = `<meta http-equiv="Content-Security-Policy" content="${escapeHtmlAttribute(SAFE_HTML_PREVIEW_CSP)}">`;
  const place = base === null ? '' : ` href="${escapeHtmlAttribute(base)}"`;
  const interaction = getHtmlPreviewInteractionCss('body');
  const prefix = `${isSafe ? policy : ''}<base${place} target="_blank"><style id="marrovek-html-preview-interaction">${interaction}</style>`;
  insertFirst(head!, prefix); // the parser supplies one
  return serialize(document, reading);
}

/**
 * The address from which a page loads what it names; null when it has none that may be used.
 */
export function resolveHtmlBase(fileUrl: string | null, ownBase: string | null): string | null {
  const file = fileUrl === null ? undefined : toLoadableAddress(fileUrl);
  const base = ownBase === null ? null : URL.parse(ownBase, file);
  const isKept =
    base !== null && (base.protocol === 'https:' || base.origin === URL.parse(file ?? '')?.origin);
  return isKept ? base.href : (file ?? null);
}

export function insertFirst(parent: Tree.Element, markup: string): void {
  const [first] = parent.childNodes;
  for (const node of parseFragment(markup).childNodes.slice()) {
    tree.detachNode(node);
    if (first) tree.insertBefore(parent, node, first);
    else tree.appendChild(parent, node);
  }
}

/** Stands for the address of a page that has none. */
const NOWHERE = 'https://page.invalid/';

/** Contents lists and other pages of the same folder stay in the frame. What leads elsewhere opens outside, as the base says. */
function aimLink(link: Tree.Element, base: string, file: string): void {
  const target = URL.parse(attribute(link, 'href') ?? 'about:blank', base);
  const { protocol, host } = new URL(file);
  link.attrs = link.attrs.filter(({ name }) => name !== 'target');
  if (target?.protocol === protocol && target.host === host) {
    link.attrs.push({ name: 'target', value: '_self' });
  }
}

function* allElements(root: Tree.ParentNode): Generator<Tree.Element> {
  const waiting: Tree.Node[] = [root];
  for (let node; (node = waiting.pop());) {
    if (isHtmlElement(node) || (tree.isElementNode(node) && node.namespaceURI === html.NS.SVG)) yield node;
    if ('childNodes' in node) waiting.push(...node.childNodes.toReversed());
  }
}
