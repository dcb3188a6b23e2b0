import type { EditorView } from '@codemirror/view';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { isTooLargeToDraw } from '#shared/files/drawable-picture.ts';
import { isEndlessPicture } from '../../../core/endless-picture.ts';
import { commitEditorLayout } from '../../surface/editor-layout.ts';
import type { MarkdownPictureModel } from '../contract/feature-data.ts';
import { getMarkdownLocalization } from '../contract/localization.ts';
import { followMarkdownAsset } from './asset-broker.ts';
import './picture.css';

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Pictures and films that come back into view leave the text where it is. */
const knownSizes = new Map<string, Size>();
const MAX_KNOWN_SIZES = 2_000;

/** Null until the picture or film has been seen once. */
export function getKnownPictureSize({
  href,
  width,
  height,
}: Pick<MarkdownPictureModel, 'href' | 'width' | 'height'>): Size | null {
  const natural = knownSizes.get(href);
  if (width && height) return { width, height };
  if (!natural || !width) return natural ?? null;
  return { width, height: (width * natural.height) / natural.width };
}

/**
 * Fills the element with the picture once it has been drawn; until then, and without one, its words stand there.
 *
 * @param template An element that already looks as the picture should.
 */
export function showMarkdownPicture(
  view: EditorView,
  element: HTMLElement,
  picture: MarkdownPictureModel,
  signal: AbortSignal,
  template = new Image(),
): void {
  const { alt, href, title, referenceKind, width, height } = picture;
  /** The one that is asked for; an earlier one may still arrive. */
  let latest: HTMLImageElement | null = null;

  function put(content: HTMLElement): void {
    changeInNextFrame(view, () => {
      if (!signal.aborted) element.replaceChildren(content);
    });
  }

  function fail(reason: 'pictureMissing' | 'pictureTooLarge' | 'pictureUnreadable'): void {
    const { t } = getMarkdownLocalization(view);
    const words = document.createElement('span');
    words.className = 'cm-md-image-placeholder is-missing';
    words.title = t(`editor.markdown.${reason}`, { name: bidiIsolate(href) });
    words.textContent = alt || words.title;
    put(words);
  }

  async function load(url: string): Promise<void> {
    const image = template.cloneNode() as HTMLImageElement;
    latest = image;
    image.alt = alt;
    if (title) image.title = title;
    if (width) image.width = width;
    if (height) image.height = height;
    image.decoding = 'async';
    image.referrerPolicy = 'no-referrer';
    image.draggable = false;
    const isEndless = await isEndlessPicture(url);
    if (latest !== image) return;
    if (isEndless) return fail('pictureUnreadable');
    const isLoaded = await new Promise<boolean>((resolve) => {
      image.addEventListener('load', () => resolve(true), { once: true });
      image.addEventListener('error', () => resolve(false), { once: true });
      image.src = url;
    });
    const isTooLarge = isTooLargeToDraw({ width: image.naturalWidth, height: image.naturalHeight });
    if (isLoaded && !isTooLarge) await image.decode().catch(() => {}); // it may still be shown
    if (latest !== image) return;
    if (!isLoaded || isTooLarge) return fail(isTooLarge ? 'pictureTooLarge' : 'pictureUnreadable');
    image.style.setProperty('--md-natural-width', `${image.naturalWidth}px`);
    rememberPictureSize(href, image.naturalWidth, image.naturalHeight);
    put(image);
  }

  element.replaceChildren(createWaitingPlaceholder(getKnownPictureSize(picture)));
  followMarkdownAsset(view, {
    kind: 'image',
    href,
    referenceKind,
    signal,
    show(url) {
      latest = null;
      if (url === null) fail('pictureMissing');
      else void load(url);
    },
  });
}

const nextChanges = new WeakMap<EditorView, (() => void)[]>();

/** A page may have hundreds of badges: all that have come by then lay out the text once. */
function changeInNextFrame(view: EditorView, change: () => void): void {
  const known = nextChanges.get(view);
  if (known) return void known.push(change);
  const changes = [change];
  nextChanges.set(view, changes);
  requestAnimationFrame(() => {
    nextChanges.delete(view);
    commitEditorLayout(view.dom, () => changes.forEach((each) => each()));
  });
}

function createWaitingPlaceholder(size: Size | null): HTMLElement {
  const placeholder = document.createElement('span');
  placeholder.className = 'cm-md-image-placeholder is-loading';
  placeholder.ariaHidden = 'true';
  if (size) keepRoom(placeholder, size);
  return placeholder;
}

/** Makes an element as large as what it will show. */
export function keepRoom({ style }: HTMLElement, { width, height }: Size): void {
  style.width = `${width}px`;
  style.height = 'auto';
  style.aspectRatio = `${width} / ${height}`;
}

export function rememberPictureSize(href: string, width: number, height: number): void {
  if (width === 0 || height === 0) return;
  if (knownSizes.size >= MAX_KNOWN_SIZES) knownSizes.clear();
  knownSizes.set(href, { width, height });
}
