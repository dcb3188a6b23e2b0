/*
 * Draws formulas in the editor, as a widget within a line or as a block. Both go through
 * `drawFormula`, which shows the TeX as typed until the library is there, then swaps in the
 * drawing, or marks the element as invalid if the formula fails. The `ariaLabel` of the element
 * doubles as the record of which source it stands for, and a late load is checked against it.
 * Presses are handled by `listenToDrawing`, which gets the range of the source when it asks.
 */
import { WidgetType, type EditorView, type Rect } from '@codemirror/view';
import { commitEditorLayout } from '../../../surface/editor-layout.ts';
import { findDrawnBlock } from '../../blocks/block-edges.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { listenToDrawing } from '../../blocks/drawing-gestures.ts';
import {
  getInlineWidgetEdgeX,
  getInlineWidgetTextCoords,
  getMappedWidgetPosition,
} from '../../blocks/widget-geometry.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import './math.css';
import { loadTex, renderTex } from './render-tex.ts';

/** Within a line. */
export class MathInlineWidget extends WidgetType {
  readonly #source: string;

  constructor(source: string) {
    super();
    this.#source = source;
  }

  override eq(other: MathInlineWidget): boolean {
    return other.#source === this.#source;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('span');
    element.className = 'cm-md-math-inline-widget';
    // The source and its two dollars: `x^2` takes 5 characters of the document.
    const length = this.#source.length + 2;
    listenToDrawing({
      view,
      element,
      presentation: 'inline',
      caretOffset: 1,
      // Looked up on each call, because the editor keeps this element while text before it is
      // changed, and a position stored at drawing would go stale.
      getRange() {
        const from = getMappedWidgetPosition(view, element);
        return from === null ? null : { from, to: from + length };
      },
    });
    drawFormula(view, element, this.#source, false);
    return element;
  }

  override coordsAt(element: HTMLElement, position: number): Rect | null {
    return getInlineWidgetTextCoords(element, getInlineWidgetEdgeX(element, position));
  }

  /**
   * The editor leaves events in the widget alone, so that `listenToDrawing` answers them.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

type Formula = MarkdownBlockAtomPlan<'mathBlock'>['embed'];

const mathBlock: BlockKind<Formula> = {
  className: 'cm-md-math-block-widget',
  mount({ view, element, getPosition }, first) {
    const formula = element.appendChild(document.createElement('div'));
    formula.className = 'cm-md-math-formula';
    formula.dataset['mvScrollbar'] = 'horizontal';
    // The offset of 3 passes `$$` and its line break; within a line, 1 passes the single dollar.
    listenToDrawing({
      view,
      element: formula,
      presentation: 'block',
      caretOffset: 3,
      getRange: () => findDrawnBlock(view.state, getPosition()),
    });
    // Returned as well, so that another source can be drawn into the same element.
    const show = ({ source }: Formula) => drawFormula(view, formula, source, true);
    show(first);
    return show;
  },
};

export function createMathBlockWidget({
  embed,
  layout,
}: MarkdownBlockAtomPlan<'mathBlock'>): BlockWidget<Formula> {
  return new BlockWidget(mathBlock, embed, embed.source, layout.estimatedHeight);
}

/** Shows the source until formulas can be drawn, and when this one can't. */
function drawFormula(view: EditorView, element: HTMLElement, source: string, isBlock: boolean): void {
  element.setAttribute('role', 'math');
  element.ariaLabel = source;
  const loading = loadTex();
  if (!loading) {
    render(element, source, isBlock);
    return;
  }
  showSource(element, source, isBlock);
  loading.then(
    () => {
      // While the library was loading, the element may have left the page or been given another
      // source. Drawing then would put an old formula over a newer one.
      const isCurrent = element.isConnected && element.ariaLabel === source;
      if (isCurrent) commitEditorLayout(view.dom, () => render(element, source, isBlock));
    },
    (error: unknown) => console.warn('Unable to load the formulas:', error),
  );
}

function render(element: HTMLElement, source: string, isBlock: boolean): void {
  // Drawn apart from the page, because `renderTex` can still throw after it has filled the span,
  // when the result is nested too deeply. The element takes only a finished drawing.
  const drawn = document.createElement('span');
  drawn.className = 'cm-md-math-rendered';
  try {
    renderTex(source, drawn, isBlock);
    element.classList.remove('is-invalid');
    element.removeAttribute('title');
    element.replaceChildren(drawn);
  } catch (error) {
    showSource(element, source, isBlock);
    element.classList.add('is-invalid');
    element.title = error instanceof Error ? error.message : String(error);
  }
}

function showSource(element: HTMLElement, source: string, isBlock: boolean): void {
  const text = document.createElement('span');
  text.className = 'cm-md-math-source-fallback';
  text.textContent = isBlock ? `$$\n${source}\n$$` : `$${source}$`;
  element.replaceChildren(text);
}
