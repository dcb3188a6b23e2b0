/*
 * Shows a web page in a frame after a click, or a sentence where it is blocked or can't be shown.
 * `offer` draws the state before loading and starts a new abort controller; the click hands that
 * signal to `showWebEmbed`. The frame's `embedState` is more than a hook for styles: it tells a
 * failed load from a page that was shown and has gone.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import { createSourceToggle } from '../../blocks/source-toggle.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import { canShowWebEmbeds, showWebEmbed } from '../../embeds/web-embeds.ts';
import './web-embed.css';

type Embed = MarkdownBlockAtomPlan<'webEmbed'>['embed'];

const webEmbedBlock: BlockKind<Embed> = {
  className: 'cm-md-web-embed-widget',
  mount(block, first) {
    const { view, element, signal } = block;
    const { t } = getMarkdownLocalization(view);
    const frame = element.appendChild(document.createElement('div'));
    frame.className = 'cm-md-web-embed-frame';
    const showSource = listenToDrawing({
      view,
      element: frame,
      presentation: 'block',
      caretOffset: 1,
      getRange: () => findDrawnBlock(view.state, block.getPosition()),
    });
    element.append(createSourceToggle(block, showSource)); // the page lies over all of the frame
    let current = new AbortController();
    signal.addEventListener('abort', () => current.abort());

    function offer(embed: Embed, hasFailed = false): void {
      const { href, isBlocked } = embed;
      // Ends a page or a load that belongs to the former offer, before the frame is drawn anew.
      current.abort();
      current = new AbortController();
      const site = bidiIsolate(new URL(href).hostname);
      frame.dataset['embedState'] = isBlocked ? 'blocked' : 'click-to-load';
      if (isBlocked) {
        frame.textContent = t('editor.markdown.html.embedBlocked', { site });
        return;
      }
      if (!canShowWebEmbeds()) {
        frame.textContent = t('editor.markdown.webEmbed.unavailable', { site });
        return;
      }
      const button = document.createElement('button');
      button.type = 'button';
      button.className = 'cm-md-web-embed-load';
      button.title = href;
      button.textContent = t('editor.markdown.webEmbed.load', { site });
      button.addEventListener('click', () => {
        button.disabled = true;
        button.textContent = t('editor.markdown.webEmbed.loading', { site });
        frame.dataset['embedState'] = 'loading';
        // Taken at the click, because `current` may belong to another offer when the answer comes.
        const { signal: own } = current;
        const offerAgain = () => {
          // Still loading means that the page never came, so the new button gets a failure line.
          // After `loaded` the button returns without one.
          const isFailure = frame.dataset['embedState'] === 'loading';
          // `offer` aborts this signal, so a second call for the same load does nothing.
          if (!own.aborted) offer(embed, isFailure);
        };
        showWebEmbed(view, frame, href, own, offerAgain).then(() => {
          if (own.aborted) return;
          frame.dataset['embedState'] = 'loaded';
          frame.textContent = site; // seen while a menu lies there
        }, offerAgain);
      });
      frame.replaceChildren(button);
      if (hasFailed) {
        const failure = document.createElement('p');
        failure.textContent = t('editor.markdown.webEmbed.failed');
        // Needs the button in the frame already: `before` does nothing on an element without a
        // parent.
        button.before(failure);
      }
    }

    offer(first);
    // Passes the embed alone, so a new one never starts with the failure line.
    return (next) => offer(next);
  },
};

export function createWebEmbedWidget({
  embed,
  layout,
}: MarkdownBlockAtomPlan<'webEmbed'>): BlockWidget<Embed> {
  // Here the address stands for the whole embed, as there is no title or size to tell apart.
  return new BlockWidget(webEmbedBlock, embed, embed.href, layout.estimatedHeight);
}
