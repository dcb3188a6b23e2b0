import type { EditorView } from '@codemirror/view';
import { followMarkdownAsset } from '../../embeds/asset-broker.ts';
import type { HtmlMedia } from '../../safety/sanitize-html.ts';

/** Asks the broker for what a block would show, and shows it from there. */
export function loadHtmlMedia(view: EditorView, media: readonly HtmlMedia[], signal: AbortSignal): void {
  for (const { element, sources } of media) {
    const follow = (
      kind: 'image' | 'video',
      href: string | undefined,
      show: (url: string | null) => void,
    ) => {
      if (href) followMarkdownAsset(view, { kind, href, referenceKind: 'markdown-path', signal, show });
    };
    if (element instanceof HTMLImageElement) {
      const href = sources.src ?? sources.srcset?.trim().split(/[\s,]/, 1)[0];
      if (href) showImage(element, href, (show) => follow('image', href, show));
      else element.replaceWith(createWords(element, ''));
      continue;
    }
    follow('video', sources.src, (url) => {
      setAddress(element, 'src', url);
      const player = element instanceof HTMLVideoElement ? element : element.closest('video');
      player?.load();
    });
    follow('image', sources.poster, (url) => setAddress(element, 'poster', url));
  }
}

/** The words of a picture stand in its place while there is none. */
function showImage(
  image: HTMLImageElement,
  href: string,
  follow: (show: (url: string | null) => void) => void,
): void {
  const words = createWords(image, href);
  const fail = () => image.replaceWith(words);
  image.decoding = 'async';
  image.draggable = false;
  image.referrerPolicy = 'no-referrer';
  image.addEventListener('error', fail);
  follow((url) => {
    if (url === null) return fail();
    image.src = url;
    words.replaceWith(image);
  });
}

function createWords({ alt }: HTMLImageElement, href: string): HTMLElement {
  const words = document.createElement('span');
  words.className = 'cm-md-image-placeholder';
  words.textContent = alt.trim() || href;
  return words;
}

function setAddress(element: HTMLElement, name: 'src' | 'poster', url: string | null): void {
  if (url === null) element.removeAttribute(name);
  else element.setAttribute(name, url);
}
