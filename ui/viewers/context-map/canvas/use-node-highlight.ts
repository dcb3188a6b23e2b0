/*
 * Keeps the marks of one focused node, its lines and its neighbours up to date as attributes in
 * the DOM. Moving the focus clears the old marks and sets new ones from an index of the drawn
 * elements. That index is built on first need and thrown away when the drawing changes.
 */
import { useLayoutEffect, useMemo, type RefObject } from 'react';

interface NodeHighlight {
  /** Null when the pointer is on no node. */
  focusNode(path: string | null): void;
}

interface DrawnMap {
  readonly cards: ReadonlyMap<string, Element>;
  readonly linesByNode: ReadonlyMap<string, readonly Element[]>;
}

/**
 * Marks the node under the pointer, the nodes that its lines lead to, and these lines. It writes the marks itself: a map
 * of 2,000 nodes would otherwise render with every move of the pointer. `drawn` is another one when the map was drawn anew.
 */
export function useNodeHighlight(canvas: RefObject<HTMLElement | null>, drawn: unknown): NodeHighlight {
  const highlight = useMemo(() => createNodeHighlight(() => canvas.current), [canvas]);
  // A layout effect, so the new elements are there to be read and get their marks before the
  // browser paints.
  useLayoutEffect(() => highlight.follow(drawn), [highlight, drawn]);
  return highlight;
}

function createNodeHighlight(getCanvas: () => HTMLElement | null) {
  let drawing: unknown = null;
  let drawn: DrawnMap | null = null;
  let focused: string | null = null;
  let marked: readonly Element[] = [];

  function mark(): void {
    // Exactly the elements marked last time are cleaned, even if the map has replaced them since,
    // so no search of the canvas is needed.
    for (const element of marked) {
      element.removeAttribute('data-focused');
      element.removeAttribute('data-related');
    }
    marked = [];
    const canvas = getCanvas();
    canvas?.toggleAttribute('data-has-focus', focused !== null);
    if (!canvas || focused === null) return;
    drawn ??= readDrawnMap(canvas);
    const lines = drawn.linesByNode.get(focused) ?? [];
    // The focused node is an end of each of its own lines and has to be taken out, or it would be
    // marked as its own neighbour.
    const related = new Set(lines.flatMap((line) => readEnds(line))).difference(new Set([focused]));
    const cards = [...related].flatMap((path) => drawn!.cards.get(path) ?? []);
    const own = drawn.cards.get(focused);
    for (const element of own ? [own, ...lines] : lines) element.setAttribute('data-focused', 'true');
    for (const card of cards) card.setAttribute('data-related', 'true');
    marked = [...(own ? [own] : []), ...lines, ...cards];
  }

  return {
    focusNode(path: string | null) {
      if (path === focused) return;
      focused = path;
      mark();
    },
    follow(latest: unknown) {
      if (latest === drawing) return;
      drawing = latest;
      drawn = null;
      // The focus outlives a new drawing: its marks move to the new elements without waiting for
      // the pointer.
      if (focused !== null) mark();
    },
  };
}

const readEnds = (line: Element): readonly string[] => [
  line.getAttribute('data-source-id') ?? '',
  line.getAttribute('data-target-id') ?? '',
];

function readDrawnMap(canvas: HTMLElement): DrawnMap {
  const cards = [...canvas.querySelectorAll<HTMLElement>('.folder-relationship-card')];
  const linesByNode = new Map<string, Element[]>();
  for (const line of canvas.querySelectorAll('[data-source-id]')) {
    // A line is filed under both ends, so one from a to b is found when either is focused.
    for (const end of readEnds(line)) {
      const known = linesByNode.get(end);
      if (known) known.push(line);
      else linesByNode.set(end, [line]);
    }
  }
  return { cards: new Map(cards.map((card) => [card.dataset['nodePath'] ?? '', card])), linesByNode };
}
