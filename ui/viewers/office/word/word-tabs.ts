import type { WordNode, WordStyleLookup, WordTabStop } from './word-model.ts';

export const TAB_CLASS = 'word-tab';
/** How much of the text behind a tab stands before its stop. */
const SHARES: Readonly<Record<string, number>> = { right: 1, end: 1, decimal: 1, center: 0.5 };
const POINTS = 72 / 96;

/** Marks each tab with the number of its stops, which are returned. */
export function markWordTabs(
  roots: readonly WordNode[],
  findProperties: WordStyleLookup,
): readonly (readonly WordTabStop[])[] {
  const stops: (readonly WordTabStop[])[] = [];
  const visit = (node: WordNode, paragraph: WordNode): void => {
    const owner = node.type === 'paragraph' ? node : paragraph;
    node.children = node.children?.map((child) => {
      if (child.type !== 'tab') {
        visit(child, owner);
        return child;
      }
      const number = stops.push(findStops(owner, findProperties)) - 1;
      const children = [{ type: 'text', text: '\t' }]; // copied texts have real ones
      return { type: 'run', className: `${TAB_CLASS} ${TAB_CLASS}-${number}`, children };
    });
  };
  for (const root of roots) visit(root, root);
  return stops;
}

/** Those of the styles, and of the paragraph itself, which may also take some away. */
function findStops(paragraph: WordNode, findProperties: WordStyleLookup): readonly WordTabStop[] {
  const stops = new Map<string, WordTabStop>();
  for (const { tabs = [] } of findProperties(paragraph).toReversed()) {
    for (const stop of tabs) {
      if (stop.style === 'clear') stops.delete(stop.position);
      else stops.set(stop.position, stop);
    }
  }
  return [...stops.values()];
}

/**
 * Gives the tabs their widths, once the pages are laid out in their own size. All places are read before anything is
 * written: a long price list would otherwise be laid out anew for each of its tabs.
 */
export function alignWordTabs(
  root: ParentNode,
  stops: readonly (readonly WordTabStop[])[],
  defaultStop: number,
): void {
  const lines = Map.groupBy(root.querySelectorAll<HTMLElement>(`.${TAB_CLASS}`), (tab) => tab.closest('p'));
  const styles = [...lines].flatMap(([line, tabs]) =>
    line
      ? measureLine(line, tabs, (tab) => stops[Number(/\d+$/.exec(tab.className)?.[0])] ?? [], defaultStop)
      : [],
  );
  for (const [tab, style] of styles) tab.style.cssText = style;
}

function measureLine(
  line: HTMLElement,
  tabs: readonly HTMLElement[],
  findStopsOf: (tab: HTMLElement) => readonly WordTabStop[],
  defaultStop: number,
): readonly (readonly [tab: HTMLElement, style: string])[] {
  const { direction, marginInlineStart, marginInlineEnd } = getComputedStyle(line);
  const [indent, room] = [marginInlineStart, marginInlineEnd].map(
    (margin) => (Number.parseFloat(margin) || 0) * POINTS,
  );
  const box = line.getBoundingClientRect();
  // Everything is counted from the margin of the page, in points. Headers like to name stops beyond the other one.
  const end = indent! + box.width * POINTS + Math.max(0, room!);
  const places = tabs.map((tab) => {
    const { top, left, right } = tab.getBoundingClientRect();
    const start = direction === 'rtl' ? box.right - right : left - box.left;
    const widened = Number.parseFloat(tab.style.paddingInlineStart) || 0;
    return { top, start: start * POINTS + indent!, widened };
  });
  let shift = 0;
  return tabs.map((tab, index) => {
    const { top, start, widened } = places[index]!;
    const next = places[index + 1];
    if (places[index - 1]?.top !== top) shift = 0; // in the next line
    const at = start + shift;
    const stop = findStop(findStopsOf(tab), { at, indent: indent!, end });
    const usual = (Math.floor(at / defaultStop + 0.02) + 1) * defaultStop;
    const share = SHARES[stop?.style ?? ''] ?? 0;
    const measureBehind = (): number =>
      next?.top === top ? next.start - start - widened : measureRest(line, tab) * POINTS;
    const behind = share === 0 ? 0 : share * (measureBehind() + 1);
    const width = Math.max(0, Math.min(stop?.position ?? usual, end) - at - behind);
    shift += width - widened;
    return [tab, `padding-inline-start:${width}pt;${findRule(tab, stop?.leader)}`] as const;
  });
}

function findStop(
  stops: readonly WordTabStop[],
  { at, indent, end }: { readonly at: number; readonly indent: number; readonly end: number },
) {
  const places = stops.map(({ position, ...stop }) => {
    const number = Number.parseFloat(position);
    return { ...stop, position: position.endsWith('%') ? (number / 100) * end : number };
  });
  // Where the first line hangs out, the others begin at a stop too.
  return [{ position: indent, style: 'left', leader: 'none' }, ...places]
    .filter(({ position }) => position > at + 0.5)
    .toSorted((one, other) => one.position - other.position)[0];
}

/** The text up to the end. */
function measureRest(line: HTMLElement, tab: HTMLElement): number {
  const behind = document.createRange();
  behind.setStartAfter(tab);
  behind.setEndAfter(line.lastChild!);
  return behind.getBoundingClientRect().width;
}

/** Dots that lead to the number of a page, or a line to sign on. */
function findRule(tab: HTMLElement, leader: string | undefined): string {
  const isUnderlined = getComputedStyle(tab.parentElement!).textDecorationLine.includes('underline');
  if (!isUnderlined && (leader ?? 'none') === 'none') return '';
  return `border-bottom:1px ${!isUnderlined && /dot/i.test(leader!) ? 'dotted' : 'solid'}`;
}
