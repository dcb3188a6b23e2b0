import { PDF_VIEWER_ORIGIN } from '../../engine-pages.ts';

/**
 * Keeps the browser's own answer from an event without the page noticing: its scripts still see an event that
 * nobody has taken. `untaken` runs when they let it pass.
 */
function holdBack(event: Event, untaken: () => void = () => {}): void {
  let taken = event.defaultPrevented;
  event.preventDefault();
  Object.defineProperties(event, {
    defaultPrevented: { get: () => taken, configurable: true },
    preventDefault: { value: () => void (taken = true), configurable: true },
  });
  setTimeout(() => taken || untaken());
}

/** It speaks of pages and websites, in the browser's own language. */
export function guardContextMenu(): void {
  addEventListener('contextmenu', (event) => holdBack(event), true);
}

/** On a part of the page: the keys for searching are then the browser's, unless the page takes them. */
const SEARCHED_BY_BROWSER = 'data-searched-by-browser';

interface KeyOptions {
  readonly developerTools: boolean;
  readonly mac: boolean;
}

/** An application window has no tabs, no address bar and no page to save, print or load again. */
export function guardBrowserKeys(options: KeyOptions): void {
  const isPdf = isInPdfViewer();
  /** Nobody but the browser can search in a PDF, or in the pages of an office program. */
  const isForBrowser = (event: KeyboardEvent) =>
    isFindKey(event) && (isPdf || document.querySelector(`[${SEARCHED_BY_BROWSER}]`) !== null);
  addEventListener(
    'keydown',
    (event) => isBrowserKey(event, options) && !isForBrowser(event) && holdBack(event),
    true,
  );
}

function isInPdfViewer(): boolean {
  const origin = PDF_VIEWER_ORIGIN.replace(/\/$/, '');
  return location.origin === origin || [...location.ancestorOrigins].includes(origin);
}

function isFindKey({ key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return key === 'F3' || ((ctrlKey || metaKey) && /^[fg]$/i.test(key));
}

function isBrowserKey(event: KeyboardEvent, { developerTools, mac }: KeyOptions): boolean {
  const key = event.key.toLowerCase();
  const { shiftKey, altKey } = event;
  const command = mac ? event.metaKey : event.ctrlKey;
  if (developerTools && (key === 'f12' || (command && shiftKey && key === 'i'))) return false;
  if (/^(f[13579]|f12|browser.*)$/.test(key)) return true;
  if (altKey && !command) return !mac && /^(arrowleft|arrowright|home|[def])$/.test(key);
  if (!command) return false;
  if (/^(tab|pageup|pagedown|f\d+)$/.test(key) || (shiftKey && key === 'delete')) return true;
  // What is left are letters and numbers, but for those that edit text and a Mac's own.
  return (
    /^[a-z1-9]$/.test(key) && !(shiftKey ? /[vz]/ : /[abcivxyz]/).test(key) && !(mac && /[hmq]/.test(key))
  );
}

/** Whatever would open another window, or another program, is reported and opens nothing. */
export function guardNewWindows(report: (address: string) => void): void {
  const open = (address: string | URL = '') => {
    if (address !== '') report(new URL(address, document.baseURI).href);
    return null;
  };
  Object.defineProperty(window, 'open', {
    value: open,
    writable: true,
    configurable: true,
    enumerable: true,
  });

  const listener = (event: MouseEvent) => {
    const link = event.composedPath().find(isLink);
    const address = link && addressOf(link);
    if (address && (leavesWindow(link, event) || leavesBrowser(address)))
      holdBack(event, () => report(address));
  };
  addEventListener('click', listener, true);
  addEventListener('auxclick', listener, true);

  // Scripts like to click on links that lie outside the document, where no event passes the window.
  const { click } = HTMLElement.prototype;
  HTMLAnchorElement.prototype.click = function () {
    if (!this.isConnected) this.addEventListener('click', listener, { capture: true, once: true });
    click.call(this);
  };
}

type Link = HTMLAnchorElement | HTMLAreaElement | SVGAElement;
function isLink(target: EventTarget): target is Link {
  return (
    target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement || target instanceof SVGAElement
  );
}

function addressOf(link: Link): string | null {
  const address = typeof link.href === 'string' ? link.href : link.href.baseVal;
  return address === '' ? null : (URL.parse(address, document.baseURI)?.href ?? null);
}

function leavesWindow(link: Link, event: MouseEvent): boolean {
  if (link.hasAttribute('download') || event.altKey || event.button > 1) return false;
  const target =
    link.getAttribute('target') ?? document.querySelector('base[target]')?.getAttribute('target');
  const modified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
  return modified || !['', '_self', '_parent', '_top'].includes(target?.toLowerCase() ?? '');
}

/** Mail addresses, for instance: the browser would ask the user which program may open them. */
function leavesBrowser(address: string): boolean {
  return !/^(https?|blob|data|javascript|about|marrovek-[a-z]+):/.test(address);
}

/** A file or a link that is dropped where nobody takes it would open in a window of its own. */
export function guardDrops(): void {
  addEventListener('dragover', listenLast, true);
}

/** Behind every listener that the page has by now. */
function listenLast(): void {
  removeEventListener('dragover', refuseUntaken);
  addEventListener('dragover', refuseUntaken);
}

function refuseUntaken(event: DragEvent): void {
  const { target, dataTransfer } = event;
  const isField =
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
  if (dataTransfer === null || event.defaultPrevented || isField) return;
  if (!dataTransfer.types.includes('Files') && !dataTransfer.types.includes('text/uri-list')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
}
