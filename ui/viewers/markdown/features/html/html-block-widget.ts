/*
 * Draws a block of HTML as sanitized DOM inside an editor widget, or as one button while the block
 * is deferred. The widget factory picks the key and the starting height. Mounting builds the
 * surface and its listeners once and returns the function that draws other data into the same
 * element. Heights and open folds go into one map shared by all blocks and keyed by source, from
 * which later drawings take them back.
 */
import { textViewViewportLayout } from '../../../text/viewport-layout.ts';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { appendElement } from '../../blocks/create-element.ts';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import { createSourceToggle } from '../../blocks/source-toggle.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import { openMarkdownHref } from '../../links/open-links.ts';
import { bindHtmlLinks } from '../../safety/html-links.ts';
import { sanitizeHtml } from '../../safety/sanitize-html.ts';
import './html-block.css';
import { loadHtmlMedia } from './load-media.ts';

/**
 * Stands in for the estimate while a block is deferred, since then a button is drawn and not the
 * HTML.
 */
const BUTTON_HEIGHT = 46;

interface HtmlBlock {
  readonly source: string;
  /** Too much to draw unasked. */
  readonly isDeferred: boolean;
}

const htmlBlock: BlockKind<HtmlBlock> = {
  className: 'cm-md-html-widget',
  mount(block, first) {
    const { view, element, signal, getPosition } = block;
    // The listeners below are added once but outlive a change of data, so they read the source
    // from here and file what they see under the block that is drawn now.
    let current = first;
    const { t } = getMarkdownLocalization(view);
    const showSource = listenToDrawing({
      view,
      element,
      presentation: 'block',
      caretOffset: 0,
      getRange: () => findDrawnBlock(view.state, getPosition()),
    });
    element.append(createSourceToggle(block, showSource));
    const surface = appendElement(element, 'div', 'cm-md-html-rendered-surface');
    surface.dir = 'auto';
    surface.dataset['mvScrollbar'] = 'horizontal';
    // A press in what is drawn does what it does on a page: it selects text, or opens what can be opened.
    for (const press of ['mousedown', 'click']) {
      surface.addEventListener(press, (event) => event.stopPropagation(), { signal });
    }
    const getFolds = () => [...surface.querySelectorAll('details')];
    // The toggle event of a details element doesn't bubble, so one listener for all folds has to
    // catch it on the way down.
    surface.addEventListener(
      'toggle',
      () => remember(current.source, { opened: getFolds().map(({ open }) => open) }),
      { signal, capture: true },
    );
    const layout = view.plugin(textViewViewportLayout)?.layout;
    const stopObserving = layout?.observe(element, (height) => remember(current.source, { height }));
    signal.addEventListener('abort', () => stopObserving?.());

    /** Ends what the last drawing asked for. */
    let drawing = new AbortController();
    signal.addEventListener('abort', () => drawing.abort());

    function show(next: HtmlBlock): void {
      current = next;
      const { source, isDeferred } = next;
      // Stops the media and the link listeners of the drawing before, which are bound to its
      // signal, before their elements are replaced.
      drawing.abort();
      drawing = new AbortController();
      if (isDeferred) {
        const button = document.createElement('button');
        button.type = 'button';
        button.className = 'cm-md-html-deferred-load';
        button.textContent = t('editor.markdown.html.showLarge');
        button.addEventListener('click', () => show({ source, isDeferred: false }), { signal, once: true });
        surface.replaceChildren(button);
        return;
      }
      const html = sanitizeHtml(source);
      if (!html.supported) {
        const text = document.createElement('pre');
        text.textContent = source;
        surface.replaceChildren(text);
        return;
      }
      surface.replaceChildren(html.fragment);
      for (const code of surface.querySelectorAll('pre')) code.dataset['mvScrollbar'] = 'horizontal';
      const opened = seen.get(source)?.opened;
      // Folds are matched by their order. With [true] remembered and two folds drawn, the first is
      // opened and the second stays as its own tag says.
      for (const [index, fold] of getFolds().entries()) fold.open = opened?.[index] ?? fold.open;
      loadHtmlMedia(view, html.media, drawing.signal);
      bindHtmlLinks(surface, drawing.signal, (href) => openMarkdownHref(href, view));
    }

    show(first);
    return show;
  },
};

/** What a block was like when it was last seen, by its source: so it comes back into view, and nothing moves. */
interface Seen {
  readonly height?: number;
  /** Which of its parts that can be folded stood open. */
  readonly opened?: readonly boolean[];
}

const seen = new Map<string, Seen>();
const MAX_SEEN = 500;

function remember(source: string, what: Seen): void {
  const before = seen.get(source);
  // The entry is read before this, so what was known of this block outlasts the clearing: at 500
  // entries a new height still joins its remembered folds, while all other blocks are forgotten.
  if (seen.size >= MAX_SEEN) seen.clear();
  seen.set(source, { ...before, ...what });
}

export function createHtmlBlockWidget({
  embed: { source },
  execution,
  layout,
}: MarkdownBlockAtomPlan<'htmlBlock'>): BlockWidget<HtmlBlock> {
  const isDeferred = execution.mode === 'deferred';
  const drawnHeight = seen.get(source)?.height ?? layout.estimatedHeight;
  const height = isDeferred ? BUTTON_HEIGHT : drawnHeight;
  // The flag is part of the key, so the same source gets one key as a button and another as a
  // drawing.
  const key = `${isDeferred} ${source}`;
  return new BlockWidget(htmlBlock, { source, isDeferred }, key, height);
}
