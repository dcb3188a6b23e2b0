/*
 * Draws a row of tabs over their panels, with a button that leads back to the source. mount sets
 * up what lasts as long as the block: the frame, the id and the chosen index. show fills the frame
 * and is also returned, so that new tabs can be drawn into the same frame. Each show ends the
 * previews of the one before through an abort signal, and select draws the text of a panel by way
 * of readContent and the nested preview.
 */
import { getNextTab } from '../../../../kit/controls/next-tab.ts';
import { commitEditorLayout } from '../../../surface/editor-layout.ts';
import { textViewViewportLayout } from '../../../text/viewport-layout.ts';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import { showNestedPreview } from '../../blocks/nested-preview.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import './tabs.css';

type Tabs = MarkdownBlockAtomPlan<'mdxComponent'>['embed'];

/**
 * Shared by all blocks, since labels and panels refer to each other by id: in the first block,
 * md-tabs-1-0 controls md-tabs-1-panel-0.
 */
let blocks = 0;

/** One text at a time, chosen by its label. */
const tabsBlock: BlockKind<Tabs> = {
  className: 'cm-md-tabs-widget',
  mount({ view, element, signal, getPosition }, first) {
    const { t, direction } = getMarkdownLocalization(view);
    const id = `md-tabs-${(blocks += 1)}`;
    const frame = element.appendChild(document.createElement('div'));
    frame.className = 'cm-md-tabs-frame';
    frame.dir = direction;
    const showSource = listenToDrawing({
      view,
      element: frame,
      presentation: 'block',
      caretOffset: 1,
      // A function and not a fixed range, as edits above move the block.
      getRange: () => findDrawnBlock(view.state, getPosition()),
    });
    signal.addEventListener(
      'abort',
      view.plugin(textViewViewportLayout)?.layout.observe(element) ?? (() => {}),
    );
    let selected = 0;
    let drawn = new AbortController();
    // Reads drawn only when the block ends, so it reaches the latest drawing and not the first.
    signal.addEventListener('abort', () => drawn.abort());

    function show({ tabs }: Tabs): void {
      drawn.abort();
      drawn = new AbortController();
      // Kept apart from drawn, which the next show replaces: a panel first opened later still
      // belongs to this drawing.
      const ended = drawn.signal;
      const bar = document.createElement('div');
      bar.className = 'cm-md-tabs-bar';
      const list = bar.appendChild(document.createElement('div'));
      list.className = 'cm-md-tabs-list';
      list.setAttribute('role', 'tablist');
      list.dataset['mvScrollbar'] = 'horizontal';

      const panels = tabs.map((_, index) => {
        const panel = document.createElement('section');
        panel.className = 'cm-md-tabs-panel';
        panel.id = `${id}-panel-${index}`;
        panel.setAttribute('role', 'tabpanel');
        panel.setAttribute('aria-labelledby', `${id}-${index}`);
        // Its text can be selected, and a press in it opens nothing.
        for (const name of ['mousedown', 'dblclick']) {
          panel.addEventListener(name, (event) => event.stopPropagation());
        }
        return panel;
      });
      const buttons = tabs.map(({ label }, index) => {
        const button = list.appendChild(document.createElement('button'));
        button.type = 'button';
        button.id = `${id}-${index}`;
        button.textContent = label;
        button.setAttribute('role', 'tab');
        button.setAttribute('aria-controls', `${id}-panel-${index}`);
        button.addEventListener('click', (event) => {
          event.stopPropagation();
          commitEditorLayout(view.dom, () => select(index));
        });
        button.addEventListener('keydown', (event) => {
          const next = getNextTab(event.key, index, tabs.length);
          if (next === null) return;
          event.preventDefault();
          event.stopPropagation();
          commitEditorLayout(view.dom, () => select(next));
          buttons[next]!.focus();
        });
        return button;
      });

      /** A text is drawn when it is first seen. */
      function select(next: number): void {
        selected = next;
        for (const [index, panel] of panels.entries()) {
          const isSelected = index === next;
          panel.hidden = !isSelected;
          buttons[index]!.ariaSelected = String(isSelected);
          // Only the chosen tab is a stop for the Tab key; the others are reached by the keys that
          // getNextTab answers.
          buttons[index]!.tabIndex = isSelected ? 0 : -1;
          if (isSelected && panel.childElementCount === 0) {
            showNestedPreview(view, panel, readContent(tabs[index]!.content), ended);
          }
        }
      }

      const source = bar.appendChild(document.createElement('button'));
      source.type = 'button';
      source.className = 'cm-md-tabs-source';
      source.textContent = '</>';
      source.title = source.ariaLabel = t('editor.mode.source');
      source.addEventListener('click', (event) => {
        event.stopPropagation();
        showSource();
      });
      frame.replaceChildren(bar, ...panels);
      // With the third tab chosen and only two left, min(2, 1) picks the last. This needs at least
      // one tab, or the index would be -1.
      select(Math.min(selected, tabs.length - 1));
    }

    show(first);
    return show;
  },
};

export function createTabsWidget({
  embed,
  layout,
}: MarkdownBlockAtomPlan<'mdxComponent'>): BlockWidget<Tabs> {
  return new BlockWidget(tabsBlock, embed, embed.source, layout.estimatedHeight);
}

/** Without the lines around it, and without the indentation that it has only for its tags. */
function readContent(content: string): string {
  // At the start only whole blank lines go, since the first line's own indentation is needed for
  // the count below. Lines set in by 4 and 6 share 4 and come out with 0 and 2, so a nested list
  // keeps its shape.
  const lines = content.replace(/^(?:[ \t]*\r?\n)+|\s+$/g, '').split(/\r?\n/);
  const indentations = lines
    .filter((line) => line.trim() !== '')
    .map((line) => /^[ \t]*/.exec(line)![0].length);
  // Blank lines are left out above, or an empty one would bring this down to 0. With no other
  // lines, Math.min gives Infinity, and nothing is left to draw.
  const shared = Math.min(...indentations);
  return Number.isFinite(shared) ? lines.map((line) => line.slice(shared)).join('\n') : '';
}
