import { PDF_VIEWER_ORIGIN } from '../../engine-pages.ts';

/** Of another version of the browser, some of it may be missing. */
interface PdfViewerElement extends HTMLElement {
  readonly viewport_?: { readonly getMostVisiblePage?: () => number };
}

/** Tells that somebody has gone to a field of a form, or away from it. */
interface FormFocus {
  readonly type?: unknown;
  readonly focused?: unknown;
}

/** What the window learns of the browser's own viewer: what has happened, or the number of the page that is read. */
export function reportPdfViewer(): void {
  if (window === top || !PDF_VIEWER_ORIGIN.startsWith(`${location.origin}/`)) return;
  withholdScripts();
  const report = (marrovekPdfViewer: 'started' | 'reload' | 'form' | number) =>
    top?.postMessage({ marrovekPdfViewer }, '*');

  // It starts after the frame of a document has loaded, which can take seconds, and is dark until then. Here the part
  // that draws the document, or asks for its password, joins it.
  addEventListener('message', ({ data, ports }: MessageEvent<{ readonly type?: unknown } | null>) => {
    if (data?.type !== 'connect') return;
    report('started');
    followPages(report);
    ports[0]?.addEventListener('message', (event: MessageEvent<FormFocus | null>) => {
      if (event.data?.type === 'formFocusChange' && event.data.focused !== 'none') report('form');
    });
  });

  // It offers to load a damaged document again, but would load the whole window, which nobody may do.
  const reload = (event: MouseEvent) => {
    const names = event.composedPath().map((target) => (target instanceof Element ? target.localName : ''));
    if (!names.includes('cr-button') || !names.includes('viewer-error-dialog')) return;
    event.stopImmediatePropagation();
    report('reload');
  };
  addEventListener('click', reload, true);
}

/**
 * Those of a document could ask its reader something without end, who could then do nothing else in the window. The viewer
 * runs them only where it finds a setting that allows it.
 */
function withholdScripts(): void {
  const { chrome } = window as { readonly chrome?: object };
  if (chrome) Reflect.deleteProperty(chrome, 'contentSettings');
}

function followPages(report: (page: number) => void): void {
  const viewer = document.querySelector<PdfViewerElement>('pdf-viewer');
  let last = 1;
  const tell = () => {
    const page = readPage(viewer) ?? last;
    if (page !== last) report(page);
    last = page;
  };
  viewer?.shadowRoot?.addEventListener('scroll', tell, true);
}

function readPage(viewer: PdfViewerElement | null): number | null {
  try {
    return viewer!['viewport_']!.getMostVisiblePage!() + 1;
  } catch {
    return null; // there are no pages yet
  }
}
