import { PDF_VIEWER_ORIGIN } from '../../engine-pages.ts';

/** What the window learns of the browser's own viewer. */
export function reportPdfViewer(): void {
  if (window === top || !PDF_VIEWER_ORIGIN.startsWith(`${location.origin}/`)) return;
  tellWhenItStarts();
  tellWhenItShouldReload();
}

/**
 * It starts after the frame of a document has loaded, which can take seconds, and is dark until
 * then. The window learns here when the part that draws the document, or asks for its password, has joined the viewer.
 */
function tellWhenItStarts(): void {
  addEventListener('message', ({ data }: MessageEvent<{ readonly type?: unknown } | null>) => {
    if (data?.type === 'connect') top?.postMessage('marrovek-pdf-viewer-started', '*');
  });
}

/** It offers to load a damaged document again, but would load the whole window, which nobody may do. */
function tellWhenItShouldReload(): void {
  const listener = (event: MouseEvent) => {
    const names = event.composedPath().map((target) => (target instanceof Element ? target.localName : ''));
    if (!names.includes('cr-button') || !names.includes('viewer-error-dialog')) return;
    event.stopImmediatePropagation();
    top?.postMessage('marrovek-pdf-viewer-reload', '*');
  };
  addEventListener('click', listener, true);
}
