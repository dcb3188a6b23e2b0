import {
  buildPresentation,
  parseZipLazyMedia,
  renderSlide,
  type PptxFiles,
  type PresentationData,
} from '@aiden0z/pptx-renderer';

/** An open presentation. Its slides are drawn in their own size, and whoever shows one scales it. */
export interface Deck {
  readonly width: number;
  readonly height: number;
  readonly slideCount: number;
  readonly drawSlide: (index: number, follow: (target: SlideLinkTarget) => void) => DrawnSlide;
  /** After the last drawn slide has gone. */
  readonly close: () => void;
}

export interface DrawnSlide {
  readonly element: HTMLElement;
  /** Charts and pictures come a little later. */
  readonly ready: Promise<void>;
  readonly dispose: () => void;
}

/** Where a shape leads when it is clicked: to a slide, or out of the presentation. */
export interface SlideLinkTarget {
  readonly slideIndex?: number;
  readonly url?: string;
}

/** Opens a package that has been checked. */
export async function openDeck(bytes: ArrayBuffer, signal: AbortSignal): Promise<Deck> {
  const files = await parseZipLazyMedia(bytes);
  signal.throwIfAborted();
  disarmColours(files);
  const presentation = buildPresentation(files, { lazySlides: true });
  dropOutsideFiles(presentation);
  const mediaUrlCache = new Map<string, string>();
  return {
    width: presentation.width,
    height: presentation.height,
    slideCount: presentation.slides.length,
    drawSlide: (index, onNavigate) =>
      renderSlide(presentation, presentation.slides[index]!, { onNavigate, mediaUrlCache, pdfjs: false }),
    close() {
      for (const url of mediaUrlCache.values()) URL.revokeObjectURL(url);
      mediaUrlCache.clear();
    },
  };
}

const COLOUR_TAG = /<(?:[^\s<>/:]+:)?(?:srgbClr|sysClr)\b(?:"[^"]*"|'[^']*'|[^"'>])*/g;

/** A colour goes into a style as it is written. None may bring an address with it. */
function disarmColours(files: PptxFiles): void {
  for (const part of Object.values(files)) {
    if (!(part instanceof Map)) continue;
    for (const [name, text] of part as Map<string, unknown>) {
      if (typeof text !== 'string') continue;
      (part as Map<string, unknown>).set(
        name,
        text.replace(COLOUR_TAG, (tag) => tag.replace(/[(&]/g, '')),
      );
    }
  }
}

/** Pictures and sounds that lie elsewhere would tell their owner who reads this. */
function dropOutsideFiles({ slides, layouts, masters }: PresentationData): void {
  for (const { rels } of [...slides, ...layouts.values(), ...masters.values()]) {
    for (const [id, { targetMode }] of rels) {
      if (targetMode?.trim().toLowerCase() === 'external') rels.delete(id);
    }
  }
}
