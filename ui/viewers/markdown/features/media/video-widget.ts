/*
 * Mounts a video player that appears once its metadata has loaded, with a placeholder before that
 * and the title or address in words after an error. Each call of `show` aborts the previous one,
 * so listeners, the asset request and the old player end together. The same function serves the
 * first embed and later ones in the same element.
 */
import { commitEditorLayout } from '../../../surface/editor-layout.ts';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import { followMarkdownAsset } from '../../embeds/asset-broker.ts';
import { getKnownPictureSize, keepRoom, rememberPictureSize } from '../../embeds/picture.ts';
import './video.css';

type Video = MarkdownBlockAtomPlan<'video'>['embed'];

const videoBlock: BlockKind<Video> = {
  className: 'cm-md-video-widget',
  mount(block, first) {
    const { view, element } = block;
    let current = new AbortController();
    // Reads `current` when the block ends, so it stops the latest showing and not the first.
    block.signal.addEventListener('abort', () => current.abort());

    function show({ model: { href, title, width, height } }: Video): void {
      current.abort();
      const { signal } = (current = new AbortController());
      const player = document.createElement('video');
      player.className = 'cm-md-video-player';
      player.controls = player.playsInline = true;
      player.preload = 'metadata';
      if (title) player.title = player.ariaLabel = title;
      if (width) player.width = width;
      if (height) player.height = height;

      // Late results of an aborted showing are dropped. So is content that already stands in the
      // document, so a second error doesn't draw the words again.
      const change = (state: 'ready' | 'error', content: HTMLElement) => {
        if (signal.aborted || content.isConnected) return;
        element.dataset['previewState'] = state;
        commitEditorLayout(view.dom, () => element.replaceChildren(content));
      };
      const words = document.createElement('div');
      words.className = 'cm-md-video-placeholder';
      words.textContent = title ?? href;
      listenToDrawing({
        view,
        element: words,
        presentation: 'block',
        caretOffset: 3,
        getRange: () => findDrawnBlock(view.state, block.getPosition()),
      });
      const showPlayer = () => {
        // Kept before the player is drawn, so that the next placeholder for this address can take
        // the right room.
        rememberPictureSize(href, player.videoWidth, player.videoHeight);
        change('ready', player);
      };
      player.addEventListener('loadedmetadata', showPlayer, { signal });
      player.addEventListener('error', () => change('error', words), { signal });
      // The listeners above are gone by the time this runs, so emptying the player can't bring up
      // the error words.
      signal.addEventListener('abort', () => release(player));

      const waiting = document.createElement('div');
      waiting.className = 'cm-md-video-placeholder is-loading';
      waiting.ariaHidden = 'true';
      const size = getKnownPictureSize({ href, width, height });
      if (size) keepRoom(waiting, size);
      element.dataset['previewState'] = 'loading';
      element.replaceChildren(waiting);
      followMarkdownAsset(view, {
        kind: 'video',
        href,
        referenceKind: 'wiki-target',
        signal,
        show(url) {
          if (url !== null) player.src = url;
          else {
            // No address to play: the words come first, then the unused player lets go.
            change('error', words);
            release(player);
          }
        },
      });
    }

    show(first);
    return show;
  },
};

/** A player that nobody sees would go on playing, and hold its file. */
function release(player: HTMLVideoElement): void {
  player.pause();
  player.removeAttribute('src');
  // Taking away `src` doesn't stop a load by itself; `load()` makes the element drop what it held.
  player.load();
}

export function createVideoWidget({ embed, layout }: MarkdownBlockAtomPlan<'video'>): BlockWidget<Video> {
  // The string covers title and size as well as the address, so a change to any of them gives
  // another one.
  return new BlockWidget(videoBlock, embed, JSON.stringify(embed), layout.estimatedHeight);
}
