import { PDF_VIEWER_ORIGIN } from '../../engine-pages.ts';

/**
 * The browser's own viewer starts after the frame of a document has loaded, which can take seconds, and is dark until
 * then. The window learns here when the part that draws the document, or asks for its password, has joined the viewer.
 */
export function tellWhenPdfViewerStarts(): void {
  if (window === top || !PDF_VIEWER_ORIGIN.startsWith(`${location.origin}/`)) return;
  addEventListener('message', ({ data }: MessageEvent<{ readonly type?: unknown } | null>) => {
    if (data?.type === 'connect') top?.postMessage('marrovek-pdf-viewer-started', '*');
  });
}
