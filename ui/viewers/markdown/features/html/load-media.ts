import type { EditorView } from '@codemirror/view';
import { followMarkdownAsset } from '../../embeds/asset-broker.ts';
import { showMarkdownPicture } from '../../embeds/picture.ts';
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
      const show = (url: string | null) => {
        if (url === null) element.removeAttribute(name);
        else element.setAttribute(name, url);
        if (name === 'src') element.closest('video')?.load();
      };
      if (href) followMarkdownAsset(view, { kind, href, referenceKind: 'markdown-path', signal, show });
    };
    follow('video', 'src');
    follow('image', 'poster');
  }
}
