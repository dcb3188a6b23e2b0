import type { WordNode, WordStyleLookup, WordTabStop } from './word-model.ts';

const TAB_CLASS = 'word-tab';
const MAX_TABS_IN_LINE = 16;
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
      return { type: 'run', className: `${TAB_CLASS} ${TAB_CLASS}-${number}`, children: [child] };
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
 * Gives the tabs their widths; the pages must be laid out in their own size. Reads the places of all tabs at once and
 * then widens them: first the first tab of each paragraph, then the second.
 */
export function alignWordTabs(
  root: ParentNode,
  stops: readonly (readonly WordTabStop[])[],
  defaultStop: number,
): void {
  const lines = Map.groupBy(root.querySelectorAll<HTMLElement>(`.${TAB_CLASS}`), (tab) => tab.closest('p'));
  for (const tabs of lines.values()) for (const tab of tabs) tab.removeAttribute('style');
  for (let turn = 0; turn < MAX_TABS_IN_LINE; turn += 1) {
    const styles = [...lines].flatMap(([line, tabs]) => {
      const tab = tabs[turn];
      return line && tab ? [[tab, measure(line, tab, tabs[turn + 1], stops, defaultStop)] as const] : [];
    });
    if (styles.length === 0) return;
    for (const [tab, style] of styles) tab.style.cssText = style;
  }
}

function measure(
  line: HTMLElement,
  tab: HTMLElement,
  next: HTMLElement | undefined,
  allStops: readonly (readonly WordTabStop[])[],
  defaultStop: number,
): string {
  const { direction, marginInlineStart, marginInlineEnd } = getComputedStyle(line);
  const [indent, room] = [marginInlineStart, marginInlineEnd].map((margin) => Number.parseFloat(margin) || 0);
  const box = line.getBoundingClientRect();
  const place = tab.getBoundingClientRect();
  const before = direction === 'rtl' ? box.right - place.right : place.left - box.left;
  // Everything is counted from the margin of the page, in points.
  const at = (before + indent!) * POINTS;
  const end = (indent! + box.width + Math.max(0, room!)) * POINTS;
  const stops = (allStops[Number(/\d+$/.exec(tab.className)?.[0])] ?? []).map(({ position, ...stop }) => {
    const number = Number.parseFloat(position);
    return { ...stop, position: position.endsWith('%') ? (number / 100) * end : number };
  });
  const usual = (Math.floor(at / defaultStop + 0.02) + 1) * defaultStop;
  // Where the first line hangs out, the others begin at a stop too.
  const stop = [{ position: indent! * POINTS, style: 'left', leader: 'none' }, ...stops]
    .filter(({ position }) => position > at + 0.5)
    .toSorted((one, other) => one.position - other.position)[0];
  const position = Math.min(stop?.position ?? usual, end); // headers like to name one beyond the margin
  const share = SHARES[stop?.style ?? ''] ?? 0;
  const width = Math.max(0, position - at - share * (measureBehind(line, tab, next) * POINTS + 1));
  const isUnderlined = getComputedStyle(tab.parentElement!).textDecorationLine.includes('underline');
  const rule = isUnderlined || (stop?.leader ?? 'none') !== 'none';
  const look = !isUnderlined && /dot/i.test(stop?.leader ?? '') ? 'dotted' : 'solid';
  return `display:inline-block;overflow:hidden;width:${width}pt;height:1em;text-indent:0;vertical-align:baseline;${
    rule ? `border-bottom:1px ${look}` : ''
  }`;
}

/** The text up to the next tab, or the end. */
function measureBehind(line: HTMLElement, tab: HTMLElement, next: HTMLElement | undefined): number {
  const behind = document.createRange();
  behind.setStartAfter(tab);
  if (next) behind.setEndBefore(next);
  else behind.setEndAfter(line.lastChild!);
  return behind.getBoundingClientRect().width;
}
