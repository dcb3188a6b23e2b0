import { codedError } from '#shared/coded-error.ts';
import { isEndlessAddress } from '../../../core/endless-picture.ts';

/** On links to the web and to mail addresses, which do nothing by themselves. */
export const CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE = 'data-marrovek-docx-external-href';
const CONTROLLED_ATTRIBUTE_PREFIX = 'data-marrovek-docx-';
export const WORD_PREVIEW_CLASS_NAME = 'office-docx';

const MAX_DOCX_RENDERED_ELEMENTS = 150_000;
export const MAX_DOCX_RENDERED_PAGES = 400;
/** As deep as the browser's own reader of pages goes. */
const MAX_DOCX_LEVELS = 512;

const BLOCKED_ELEMENTS = new Set(
  'base button embed form iframe input link meta object script select textarea'.split(' '),
);
const NAVIGATION_ATTRIBUTES = new Set(
  'action background cite download formaction longdesc ping target usemap xml:base'.split(' '),
);
const CSS_ATTRIBUTES = new Set(
  'clip-path cursor fill filter marker-end marker-mid marker-start mask stroke style'.split(' '),
);
/** The document itself, and what comes with it. */
const SAFE_RESOURCE =
  /^(?:#|about:blank$|blob:|data:(?:image\/(?:avif|bmp|gif|jpe?g|png|svg\+xml|webp)|font\/(?:otf|ttf|woff2?)|application\/(?:font-woff|vnd\.ms-fontobject|x-font-ttf))[;,])/i;
// oxlint-disable-next-line no-control-regex -- they are what it looks for
const CONTROL_CHARACTER = /[\0-\x1f\x7f]|%(?:[01][\da-f]|7f)/i;

type DocxLinkPolicy =
  | { readonly kind: 'internal' | 'external'; readonly href: string }
  | { readonly kind: 'remove' };

/** A huge document must never be laid out. */
export function assertDocxDomWithinBudget(root: ParentNode): void {
  const elements = root.querySelectorAll('*').length;
  const pages = root.querySelectorAll(`.${WORD_PREVIEW_CLASS_NAME}`).length;
  const isSmall = elements <= MAX_DOCX_RENDERED_ELEMENTS && pages <= MAX_DOCX_RENDERED_PAGES;
  if (isSmall && !root.querySelector(`*${'>*'.repeat(MAX_DOCX_LEVELS)}`)) return;
  throw codedError('TOO_MANY_PAGES', `The document has ${elements} elements on ${pages} pages.`);
}

/** Takes out whatever could run, load, send or lead away. Links to the web keep their address in an attribute of ours. */
export function sanitizeDocxDom(root: ParentNode): void {
  for (const element of root.querySelectorAll('*')) {
    const name = element.localName.toLowerCase();
    const isUnsafeStyle = name === 'style' && containsUnsafeDocxCss(element.textContent);
    if (BLOCKED_ELEMENTS.has(name) || isUnsafeStyle) element.remove();
    else sanitizeAttributes(element, name);
  }
}

function sanitizeAttributes(element: Element, elementName: string): void {
  let outside: string | null = null;
  for (const attribute of Array.from(element.attributes)) {
    const { value } = attribute;
    const name = attribute.name.toLowerCase();
    const localName = attribute.localName.toLowerCase();
    if (localName === 'href') {
      const link = classifyDocxLink(value);
      const isImage = elementName === 'image' || elementName === 'img';
      if (link.kind === 'external' && elementName === 'a' && name === 'href') outside = link.href;
      if (link.kind === 'internal' || (isImage && isSafeDocxResourceUrl(value)))
        attribute.value = value.trim();
      else element.removeAttributeNode(attribute);
    } else if (
      name.startsWith(CONTROLLED_ATTRIBUTE_PREFIX) ||
      localName.startsWith('on') ||
      localName === 'srcdoc' ||
      localName === 'srcset' ||
      NAVIGATION_ATTRIBUTES.has(name) ||
      (CSS_ATTRIBUTES.has(localName) && containsUnsafeDocxCss(value)) ||
      ((localName === 'src' || localName === 'poster') && !isSafeDocxResourceUrl(value))
    ) {
      element.removeAttributeNode(attribute);
    }
  }
  if (outside === null) return;
  element.setAttribute(CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE, outside);
  element.setAttribute('role', 'link');
  element.setAttribute('tabindex', '0');
}

/** The address behind a link, judged once more; null for one that must not open. */
export function getControlledDocxExternalHref(element: Element): string | null {
  const link = classifyDocxLink(element.getAttribute(CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE) ?? '');
  return link.kind === 'external' ? link.href : null;
}

/** Links may lead to places of the document, to the web and to mail addresses. */
export function classifyDocxLink(raw: string): DocxLinkPolicy {
  const value = raw.trim();
  if (CONTROL_CHARACTER.test(value)) return { kind: 'remove' };
  if (value.startsWith('#')) return { kind: 'internal', href: value };
  const url = URL.parse(value);
  const isWeb = /^https?:$/.test(url?.protocol ?? '') && url!.username + url!.password === '';
  const isMail = url?.protocol === 'mailto:' && url.pathname !== '';
  return isWeb || isMail ? { kind: 'external', href: url!.href } : { kind: 'remove' };
}

function isSafeDocxResourceUrl(raw: string): boolean {
  const value = raw.trim();
  const start = value.slice(0, 64); // the rest is megabytes of a picture that may stand on each page
  if (!SAFE_RESOURCE.test(start) || CONTROL_CHARACTER.test(start)) return false;
  return !/^data:image\/svg/i.test(start) || !isEndlessAddress(value);
}

/** A picture of a style is a bullet, which Word never has as an SVG file. */
const UNSAFE_CSS =
  /@import(?!\w)|expression\s*\(|(?:^|[;{\s])behavior\s*:|-moz-binding\s*:|javascript\s*:|image-set\s*\(|data:image\/svg/i;

/** Whether a style could load or run anything. */
function containsUnsafeDocxCss(css: string): boolean {
  if (!/[\\(@]|script|behavior|binding/i.test(css)) return false; // most of them, by far
  // What looks like a comment may stand in a text: it is judged too.
  const text = resolveEscapes(css);
  if (UNSAFE_CSS.test(text)) return true;
  return [...text.matchAll(/url\s*\(\s*["']?([^"')]*)/gi)].some(
    ([, address = '']) => !isSafeDocxResourceUrl(address),
  );
}

/** Letters may be written as numbers: `\75 rl(` loads like `url(`. */
function resolveEscapes(css: string): string {
  return css.replace(
    /\\(?:([\da-f]{1,6})(?:\r\n|\s)?|(.))/gis,
    (_, code: string | undefined, letter = '') => {
      const number = Number.parseInt(code ?? '', 16);
      return number > 0 && number <= 0x10_ff_ff ? String.fromCodePoint(number) : letter;
    },
  );
}
