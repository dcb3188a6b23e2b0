import type { EditorView, Rect } from '@codemirror/view';

const HIDDEN_TEXT = '.cm-md-hidden-syntax, .cm-md-task-checkbox-widget';

/** Text on the same line counts before nearer text above or below. */
const VERTICAL_WEIGHT = 4;

export function getInlineWidgetEdgeX(element: Element, position: number): number {
  const { left, right } = element.getBoundingClientRect();
  return position <= 0 ? left : right;
}

/** The caret before or behind a block: as high as text, and beside what is drawn. */
export function getBlockEdgeCoords(element: Element, isBehind: boolean): Rect {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  const { paddingLeft, paddingRight, direction, lineHeight } = getComputedStyle(element);
  const height = Math.min(bottom - top, Number.parseFloat(lineHeight) || bottom - top);
  const isRight = isBehind === (direction === 'ltr');
  const x = isRight ? right - Number.parseFloat(paddingRight) : left + Number.parseFloat(paddingLeft);
  return isBehind
    ? { left: x, right: x, top: bottom - height, bottom }
    : { left: x, right: x, top, bottom: top + height };
}

/** Where the text of its line begins, on the side from which the line runs. */
export function getLineTextStart(element: Element): number | null {
  const line = element.closest('.cm-line');
  if (!line) return null;
  const { left, right } = line.getBoundingClientRect();
  const { paddingInlineStart, direction } = getComputedStyle(line);
  const padding = Number.parseFloat(paddingInlineStart) || 0;
  return direction === 'rtl' ? right - padding : left + padding;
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
