import { readSafeHtmlElement, type SafeHtmlAttributes } from './html-profiles.ts';

/** An element that shows something as soon as the broker has found it. */
export interface HtmlMedia {
  readonly element: HTMLImageElement | HTMLVideoElement | HTMLSourceElement;
  /** What it would load is here alone, and not in the page. */
  readonly safe: SafeHtmlAttributes;
}

export type SanitizedHtml =
  | { readonly supported: true; readonly fragment: DocumentFragment; readonly media: readonly HtmlMedia[] }
  | { readonly supported: false; readonly reason: string };

/**
 * Builds anew what a document's HTML may show. Nothing that was parsed ever gets into the page, so that no parser's whim
 * matters; and nothing here loads anything.
 */
export function sanitizeHtml(source: string): SanitizedHtml {
  const template = document.createElement('template'); // inert: no script of it runs, no picture loads
  template.innerHTML = source;
  const fragment = document.createDocumentFragment();
  const media: HtmlMedia[] = [];
  /** Why it cannot be shown. */
  let refusal: string | null = null;

  /** As deep as the browser's parser nests, which is some hundred elements. */
  function copyChildren(from: Node, to: Node): void {
    for (let node = from.firstChild; node && refusal === null; node = node.nextSibling) {
      if (node.nodeType === Node.TEXT_NODE) to.appendChild(document.createTextNode(node.nodeValue!));
      else if (node instanceof Element) copyElement(node, to);
    }
  }

  function copyElement(authored: Element, to: Node): void {
    const { localName, namespaceURI, attributes } = authored;
    const isHtml = namespaceURI === 'http://www.w3.org/1999/xhtml';
    const safe = isHtml
      ? readSafeHtmlElement(localName, attributes, 'block')
      : `<${localName}> is not supported`;
    if (typeof safe === 'string') {
      refusal = safe;
      return;
    }
    const element = document.createElement(localName);
    for (const [name, value] of Object.entries(safe.attributes)) element.setAttribute(name, value);
    if (element instanceof HTMLVideoElement) {
      element.controls = true;
      if (element.preload !== 'none') element.preload = 'metadata';
    }
    const isMedia =
      element instanceof HTMLImageElement ||
      element instanceof HTMLVideoElement ||
      element instanceof HTMLSourceElement;
    if (isMedia) media.push({ element, safe });
    copyChildren(authored, element);
    to.appendChild(element);
  }

  copyChildren(template.content, fragment);
  return refusal === null ? { supported: true, fragment, media } : { supported: false, reason: refusal };
}
