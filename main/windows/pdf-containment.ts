import { ENGINE_PAGE_SCHEMES, PDF_VIEWER_ORIGIN } from '#runtime/engine-pages.ts';
import type { Frame } from '#runtime/port.ts';

/** The name that the page gives each frame in which the engine's own viewer shows a PDF document. */
const PDF_PREVIEW_FRAME_NAME = 'marrovek-pdf-preview';

/** Whether the frame shows a PDF document or belongs to its viewer. */
export function isEmbeddedPdfFrame(frame: Frame | null): boolean {
  for (let current = frame; current && !current.gone; current = current.parent) {
    if (current.name === PDF_PREVIEW_FRAME_NAME || isPdfViewerAddress(current.address)) return true;
  }
  return false;
}

export function isPdfViewerAddress(address: string): boolean {
  return address.startsWith(PDF_VIEWER_ORIGIN);
}

/** What a PDF frame may load: the viewer itself and the document that it was given, but nothing from any network. */
export function isAllowedPdfResource(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  return isPdfViewerAddress(address) || ENGINE_PAGE_SCHEMES.includes(url.protocol) || isPdfDocument(url);
}

/** Whether the token in the path admits anything is decided where the file is served. */
function isPdfDocument(url: URL): boolean {
  return (
    url.protocol === 'marrovek-local:' &&
    url.host === 'file' && // no port either
    url.username === '' &&
    url.password === '' &&
    url.search === '' &&
    /^\/[^/]+\/file-preview\/[^/]+\.pdf$/i.test(url.pathname)
  );
}
