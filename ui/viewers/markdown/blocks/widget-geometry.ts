import type { EditorView, Rect } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';

const HIDDEN_TEXT = '.cm-md-hidden-syntax, .cm-md-task-checkbox-widget';

/** Text on the same line counts before nearer text above or below. */
const VERTICAL_WEIGHT = 4;

export function getInlineWidgetEdgeX(element: Element, position: number, side: number): number {
  const { left, right } = element.getBoundingClientRect();
  return position <= 0 || side < 0 ? left : right;
}

/** The caret beside a widget, as high as the text around it. */
export function getInlineWidgetTextCoords(element: Element, x: number): Rect | null {
  const line = element.closest('.cm-line');
  if (!line) return null;
  const box = element.getBoundingClientRect();
  const centre = { x: (box.left + box.right) / 2, y: (box.top + box.bottom) / 2 };
  let nearest: DOMRect | null = null;
  let least = Infinity;
  for (const rectangle of textRectangles(line)) {
    const vertical = Math.abs((rectangle.top + rectangle.bottom) / 2 - centre.y);
    const horizontal = Math.max(rectangle.left - centre.x, centre.x - rectangle.right, 0);
    const distance = VERTICAL_WEIGHT * vertical + horizontal;
    if (distance >= least) continue;
    least = distance;
    nearest = rectangle;
  }
  if (nearest) return { left: x, right: x, top: nearest.top, bottom: nearest.bottom };

  const style = getComputedStyle(line);
  const top = line.getBoundingClientRect().top + (Number.parseFloat(style.paddingTop) || 0);
  const height = Number.parseFloat(style.lineHeight) || Number.parseFloat(style.fontSize) * 1.2;
  return { left: x, right: x, top, bottom: top + height };
}

function* textRectangles(line: Element): Generator<DOMRect> {
  const nodes = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (!node.textContent?.trim() || node.parentElement?.closest(HIDDEN_TEXT)) continue;
    range.selectNodeContents(node);
    for (const rectangle of range.getClientRects()) {
      if (rectangle.width > 0 && rectangle.height > 0) yield rectangle;
    }
  }
}

/** Where a widget stands now; the position with which it was made may have moved. Null when it has left. */
export function getMappedWidgetPosition(view: EditorView, element: Element): number | null {
  if (!element.isConnected || !view.dom.contains(element)) return null;
  try {
    return view.posAtDOM(element);
  } catch {
    return null; // the editor may take a widget away between an event and its handling
  }
}

export function getMappedWidgetSourceRange(
  view: EditorView,
  element: Element,
  sourceLength: number,
): SourceRange | null {
  const from = getMappedWidgetPosition(view, element);
  if (from === null) return null;
  return { from, to: Math.min(view.state.doc.length, from + Math.max(0, sourceLength)) };
}
