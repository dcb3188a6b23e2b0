/*
 * Fills the media of a sanitized HTML block from the addresses kept in `safe`. An image gives up
 * its place to a span that the picture code draws into. On other elements `src` and `poster` are
 * followed through the broker, whose answers set or remove the attribute. The signal is handed on
 * to everything that is started here.
 */
import type { EditorView } from '@codemirror/view';
import { isEndlessPicture } from '../../../../core/endless-picture.ts';
import { followMarkdownAsset } from '../../embeds/asset-broker.ts';
import {
  getKnownPictureSize,
  keepRoom,
  rememberPictureSize,
  showMarkdownPicture,
} from '../../embeds/picture.ts';
import type { HtmlMedia } from '../../safety/sanitize-html.ts';
import { readHtmlPicture } from './html-picture.ts';

/** Asks the broker for what a block would show, and shows it from there. */
export function loadHtmlMedia(view: EditorView, media: readonly HtmlMedia[], signal: AbortSignal): void {
  for (const { element, safe } of media) {
    if (element instanceof HTMLImageElement) {
      const picture = readHtmlPicture(safe);
      const place = document.createElement('span');
      place.className = 'cm-md-html-picture';
      element.replaceWith(place);
      if (picture) showMarkdownPicture(view, place, picture, signal, element);
      else place.textContent = element.alt;
      continue;
    }
    const follow = (kind: 'image' | 'video', name: 'src' | 'poster') => {
      const href = safe.sources[name];
      // The check for endless pictures takes time, and another address may come meanwhile. An
      // answer that is no longer about the latest address leaves the attribute alone.
      let latest: string | null = null;
      const load = async (url: string | null) => {
        latest = url;
        const isShown = url !== null && !(await isEndlessPicture(url));
        if (latest !== url) return;
        if (isShown) element.setAttribute(name, url);
        else element.removeAttribute(name);
        // A player doesn't choose its source again when a `source` inside it changes or `src` is
        // removed; `load()` makes it do so.
        if (name === 'src') element.closest('video')?.load();
      };
      const show = (url: string | null) => void load(url);
      if (href) followMarkdownAsset(view, { kind, href, referenceKind: 'markdown-path', signal, show });
    };
    follow('video', 'src');
    follow('image', 'poster');
    const player = element.closest('video');
    if (player && safe.sources.src) keepFilmSize(player, safe.sources.src, signal);
  }
}

/** Where nobody says how large the film is, it is so as soon as it comes back into view. */
function keepFilmSize(player: HTMLVideoElement, href: string, signal: AbortSignal): void {
  // A size given in the HTML wins over the remembered one.
  const isSized = ['width', 'height', 'style'].some((name) => player.hasAttribute(name));
  const size = isSized ? null : getKnownPictureSize({ href, width: null, height: null });
  if (size) keepRoom(player, size);
  const remember = () => rememberPictureSize(href, player.videoWidth, player.videoHeight);
  player.addEventListener('loadedmetadata', remember, { signal });
}
