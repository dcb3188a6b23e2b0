import { buildPresentation, renderSlide, type PresentationData } from '@aiden0z/pptx-renderer';
import { codedError } from '#shared/coded-error.ts';
import { applyOfficeCjkFontFallbacks } from '../fonts.ts';
import type { CheckedPresentation } from '../load-preview.ts';
import { MISSING_PICTURE } from '../packages/missing-picture.ts';
import { classifyDocxLink } from '../word/sanitize-word.ts';
import { replaceSignFont } from '../word/word-letters.ts';
import { readDeckFiles } from './deck-files.ts';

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

/** About 15,000 shapes. The window stands still while they are drawn. */
const MAX_PART_LENGTH = 4 * 1024 ** 2;
/** Thousands of groups within groups crash the window. */
const MAX_GROUP_LEVELS = 100;

export async function openDeck(checked: CheckedPresentation): Promise<Deck> {
  const mediaUrlCache = new Map<string, string>();
  const files = await readDeckFiles(checked, mediaUrlCache);
  const presentation = buildPresentation(files, { lazySlides: true });
  const { width, height, slides } = presentation;
  if (!(width > 0 && height > 0)) throw new Error('The slides have no size.');
  if (slides.length === 0 && files.slides.size > 0) throw new Error('The list of the slides can’t be read.');
  const hrefs = replaceTargets(presentation);
  return {
    width,
    height,
    slideCount: slides.length,
    drawSlide(index, links) {
      const layout = presentation.slideToLayout.get(index) ?? '';
      const parts = [slides[index]!.slidePath, layout, presentation.layoutToMaster.get(layout)];
      if (parts.some((name = '') => hasTooManyShapes(checked.texts.get(name) ?? ''))) {
        throw codedError('TOO_MANY_SHAPES', 'The slide has too many shapes.');
      }
      const slide = renderSlide(presentation, slides[index]!, {
        mediaUrlCache,
        pdfjs: false,
        onNavigate({ slideIndex, url }) {
          if (slideIndex !== undefined) links?.showSlide(slideIndex);
          else if (url !== undefined) links?.openHref(hrefs.get(url)!);
        },
      });
      restoreLinks(slide.element, hrefs, links);
      replaceSigns(slide.element);
      applyOfficeCjkFontFallbacks(slide.element);
      return slide;
    },
    close() {
      for (const url of mediaUrlCache.values()) URL.revokeObjectURL(url);
      mediaUrlCache.clear();
    },
  };
}

function hasTooManyShapes(part: string): boolean {
  if (part.length > MAX_PART_LENGTH) return true;
  let level = 0;
  return part.matchAll(/<(\/?)(?:\w+:)?grpSp[\s>]/g).some(([, end]) => {
    level += end ? -1 : 1;
    return level > MAX_GROUP_LEVELS;
  });
}

const MISSING_PICTURE_PATH = 'ppt/media/missing-picture.svg';

/**
 * What lies outside would be fetched as soon as its slide is drawn, and tell a stranger who reads this; even the target
 * of a link, if it also stands for a picture. So the renderer gets stand-ins, which it takes for links alone. Returns
 * what they stand for.
 */
function replaceTargets({ slides, layouts, masters, media }: PresentationData): ReadonlyMap<string, string> {
  media.set(MISSING_PICTURE_PATH, new TextEncoder().encode(MISSING_PICTURE));
  const hrefs = new Map<string, string>();
  for (const { rels } of [...slides, ...layouts.values(), ...masters.values()]) {
    for (const [id, { type, target, targetMode }] of rels) {
      const isOutside = targetMode?.trim().toLowerCase() === 'external';
      const link = isOutside && type.endsWith('/hyperlink') ? classifyDocxLink(target) : null;
      if (link?.kind === 'external') {
        const name = `mailto:link-${hrefs.size}`;
        hrefs.set(name, link.href);
        rels.set(id, { type, target: name, targetMode: 'External' });
      } else if (type.endsWith('/image') && (isOutside || /\.wmf$/i.test(target))) {
        rels.set(id, { type, target: MISSING_PICTURE_PATH });
      } else if (isOutside) rels.delete(id);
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

/** Bullets above all. */
function replaceSigns(slide: HTMLElement): void {
  for (const run of slide.querySelectorAll<HTMLElement>('[style*="font-family"]')) {
    const signs = run.childElementCount === 0 ? replaceSignFont(run.textContent, run.style.fontFamily) : null;
    if (signs === null) continue;
    run.textContent = signs;
    run.style.fontFamily = '';
  }
}
