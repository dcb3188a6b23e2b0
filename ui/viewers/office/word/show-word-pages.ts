/*
 * Shows drawn pages in a shadow root, scales them and follows their links. New pages are attached
 * first, then measured at scale 1, and only then scaled to the zoom and the pane; a resize or a
 * new zoom repeats just the last step. Changes to pages that already stand go through one helper
 * that restores the reading position. These steps share the measured widths, so scaling makes
 * sense only after a layout.
 */
import type { WordPages } from './render-word.ts';
import {
  CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE,
  getControlledDocxExternalHref,
  WORD_PREVIEW_CLASS_NAME,
} from './sanitize-word.ts';
import { numberWordPages } from './word-fields.ts';
import { attachWordPages, layOutWordPages, SIDE_ALLOWANCE, WRAPPER_CLASS } from './word-sheets.ts';
import { alignWordTabs } from './word-tabs.ts';
import { resolveWordPreviewScale, type WordPreviewZoom } from './word-zoom.ts';

export interface ShownWordPages {
  /** The reader stays on the same page. Fails when `signal` says that nobody waits for the pages any more. */
  replace(pages: WordPages, signal: AbortSignal): Promise<void>;
  setZoom(zoom: WordPreviewZoom): void;
  dispose(): void;
}

interface WordReader {
  readonly onScale: (scale: number) => void;
  readonly openHref: (href: string) => void;
}

/** Puts the pages into an element that lies in one that scrolls. */
export function showWordPages(host: HTMLElement, reader: WordReader): ShownWordPages {
  // An element can get a shadow root only once, so a host that was used before keeps its own.
  const root = host.shadowRoot ?? host.attachShadow({ mode: 'open' });
  const scroller = host.parentElement!;
  let zoom: WordPreviewZoom = 'fit';
  let pageWidth = 0;
  let paneWidth = 0;
  let shown: WordPages | null = null;

  // Keys are handled too, because sanitized outside links have no `href` and the browser wouldn't
  // open them on Enter.
  const follow = (event: Event): void => {
    const key = event instanceof KeyboardEvent ? event.key : null;
    const target = event.target instanceof Element ? event.target : null;
    const link = target?.closest(`[${CONTROLLED_DOCX_EXTERNAL_HREF_ATTRIBUTE}], [href^="#"]`);
    if (!link || (key !== null && key !== 'Enter' && key !== ' ')) return;
    event.preventDefault();
    event.stopPropagation();
    const place = link.getAttribute('href');
    const href = getControlledDocxExternalHref(link);
    if (place !== null) findWordPreviewFragmentTarget(root, place)?.scrollIntoView();
    else if (href !== null) reader.openHref(href);
  };
  root.addEventListener('click', follow);
  root.addEventListener('keydown', follow);
  const resized = new ResizeObserver(() => fit());
  resized.observe(scroller);

  let ownFonts: readonly FontFace[] = [];
  const takeFonts = (fonts: readonly FontFace[]): void => {
    // Removes before it adds, so a face that is in both lists stays registered.
    for (const face of ownFonts) document.fonts.delete(face);
    for (const face of fonts) document.fonts.add(face);
    ownFonts = fonts;
  };

  async function replace(drawn: WordPages, signal: AbortSignal): Promise<void> {
    // Set before the first await: the font callback below compares with it and leaves pages alone
    // that have been replaced or disposed.
    shown = drawn;
    if (findPages().length > 0) {
      keepPlace(() => {
        attach(drawn);
        layOut(drawn);
      });
    } else {
      attach(drawn);
      await layOutWordPages(root, signal);
      layOut(drawn);
      await layOutWordPages(root, signal); // in their new size
    }
    if (document.fonts.status === 'loaded') return;
    void document.fonts.ready.then(() => {
      if (shown === drawn) keepPlace(() => layOut(drawn)); // the letters have other widths now
    });
  }

  function attach({ fonts, content, sections }: WordPages): void {
    takeFonts(fonts);
    attachWordPages(root, content);
    numberWordPages([...findPages()], sections);
  }

  function layOut({ tabStops, defaultTabStop }: WordPages): void {
    // Sizes must be taken unscaled: a page 800 wide under a zoom of 0.5 could measure 400, and the
    // next scale would be computed from that.
    setScale(1);
    fitDrawings(root);
    paneWidth = host.clientWidth;
    pageWidth = findPages()[0]?.getBoundingClientRect().width ?? 0;
    alignWordTabs(root, tabStops, defaultTabStop);
    scale();
  }

  function fit(): void {
    paneWidth = host.clientWidth;
    // Before the first layout the width is 0 and a new zoom is merely stored; `layOut` applies it
    // later.
    if (pageWidth > 0) keepPlace(scale);
  }

  function scale(): void {
    const availableWidth = paneWidth - SIDE_ALLOWANCE;
    const next = resolveWordPreviewScale(zoom, { availableWidth, pageWidth });
    setScale(next);
    reader.onScale(next);
  }

  function setScale(next: number): void {
    root.querySelector<HTMLElement>(`.${WRAPPER_CLASS}`)?.style.setProperty('zoom', String(next));
  }

  function findPages(): NodeListOf<Element> {
    return root.querySelectorAll(`.${WORD_PREVIEW_CLASS_NAME}`);
  }

  /** Whoever reads page 12 still does so when the pages have grown, or another program has saved the file. */
  function keepPlace(change: () => void): void {
    const top = scroller.getBoundingClientRect().top;
    const boxes = () => Array.from(findPages(), (page) => page.getBoundingClientRect());
    const before = boxes();
    const index = before.findIndex(({ bottom }) => bottom > top);
    const isAtTop = scroller.scrollTop === 0;
    change();
    // Undefined when the new file has fewer pages, or when no page reached below the top edge and
    // the index is -1.
    const page = boxes()[index];
    if (!page || isAtTop) return;
    // The share of the page above the pane's top edge. With that edge at 100 and a page from -300
    // to 700 it is 0.4. If the page is then 2000 high and still starts at -300, the scroller moves
    // by -300 + 800 - 100 = 400.
    const read = (top - before[index]!.top) / before[index]!.height;
    scroller.scrollTop += page.top + read * page.height - top;
  }

  return {
    replace,
    setZoom(next) {
      zoom = next;
      fit();
    },
    dispose() {
      shown = null;
      resized.disconnect();
      root.removeEventListener('click', follow);
      root.removeEventListener('keydown', follow);
      root.replaceChildren();
      takeFonts([]);
    },
  };
}

/** Old drawings are as large as what is in them, which shows only now. */
function fitDrawings(root: ShadowRoot): void {
  // Reads the boxes of all drawings before writing, since alternating would force a new layout for
  // one drawing after the other.
  const sizes = Array.from(
    root.querySelectorAll<SVGSVGElement>(`.${WORD_PREVIEW_CLASS_NAME} svg`),
    (drawing) => {
      const content = drawing.firstElementChild;
      return [drawing, content instanceof SVGGraphicsElement ? content.getBBox() : new DOMRect()] as const;
    },
  );
  for (const [drawing, { x, y, width, height }] of sizes) {
    drawing.setAttribute('width', String(Math.ceil(x + width)));
    drawing.setAttribute('height', String(Math.ceil(y + height)));
  }
}

function findWordPreviewFragmentTarget(root: ShadowRoot, href: string): Element | null {
  try {
    // Ids in a shadow root are found only through it, and the address may be encoded: `#a%20b`
    // looks for `a b`.
    return root.getElementById(decodeURIComponent(href.slice(1)));
  } catch {
    return null; // a broken address
  }
}
