import {
  buildPresentation,
  parseZipLazyMedia,
  renderSlide,
  type PptxFiles,
  type PresentationData,
} from '@aiden0z/pptx-renderer';
import { classifyDocxLink } from '../word/sanitize-word.ts';
import { applyOfficeCjkFontFallbacks } from './east-asian-fonts.ts';

/** An open presentation. Its slides are drawn in their own size, and whoever shows one scales it. */
export interface Deck {
  readonly width: number;
  readonly height: number;
  readonly slideCount: number;
  readonly drawSlide: (index: number, links?: SlideLinks) => DrawnSlide;
  /** After the last drawn slide has gone. */
  readonly close: () => void;
}

/** Where the links of a slide lead. */
export interface SlideLinks {
  readonly showSlide: (index: number) => void;
  readonly openHref: (href: string) => void;
}

export interface DrawnSlide {
  readonly element: HTMLElement;
  /** Charts and pictures come a little later. */
  readonly ready: Promise<void>;
  readonly dispose: () => void;
}

/** Opens a package that has been checked. */
export async function openDeck(bytes: ArrayBuffer, signal: AbortSignal): Promise<Deck> {
  const files = await parseZipLazyMedia(bytes);
  signal.throwIfAborted();
  disarmColours(files);
  const presentation = buildPresentation(files, { lazySlides: true });
  const hrefs = takeOutsideTargets(presentation);
  const mediaUrlCache = new Map<string, string>();
  return {
    width: presentation.width,
    height: presentation.height,
    slideCount: presentation.slides.length,
    drawSlide(index, links) {
      const slide = renderSlide(presentation, presentation.slides[index]!, {
        mediaUrlCache,
        pdfjs: false,
        onNavigate({ slideIndex, url }) {
          if (slideIndex !== undefined) links?.showSlide(slideIndex);
          else if (url !== undefined) links?.openHref(hrefs.get(url)!);
        },
      });
      restoreLinks(slide.element, hrefs, links);
      applyOfficeCjkFontFallbacks(slide.element);
      return slide;
    },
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

/**
 * What lies outside would be fetched as soon as its slide is drawn, and tell a stranger who reads this; even the target
 * of a link, if it also stands for a picture. So the renderer gets stand-ins, which it takes for links alone. Returns
 * what they stand for.
 */
function takeOutsideTargets(presentation: PresentationData): ReadonlyMap<string, string> {
  const { slides, layouts, masters } = presentation;
  const hrefs = new Map<string, string>();
  for (const { rels } of [...slides, ...layouts.values(), ...masters.values()]) {
    for (const [id, relationship] of rels) {
      if (relationship.targetMode?.trim().toLowerCase() !== 'external') continue;
      const link = classifyDocxLink(relationship.target);
      const target = `mailto:link-${hrefs.size}`;
      if (link.kind === 'external') hrefs.set(target, link.href);
      if (link.kind === 'external') rels.set(id, { ...relationship, target });
      else rels.delete(id);
    }
  }
  return hrefs;
}

/** Each says where it leads, and nothing opens but by `links`. */
function restoreLinks(slide: HTMLElement, hrefs: ReadonlyMap<string, string>, links?: SlideLinks): void {
  for (const shape of slide.querySelectorAll<HTMLElement>('[title]')) {
    shape.title = hrefs.get(shape.title) ?? shape.title;
  }
  for (const link of slide.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    const href = hrefs.get(link.getAttribute('href')!)!;
    link.href = href;
    link.title = href;
    link.addEventListener('auxclick', (event) => event.preventDefault());
    link.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation(); // the shape around it may be another link
      links?.openHref(href);
    });
  }
}
