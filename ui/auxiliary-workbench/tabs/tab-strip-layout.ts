/*
 * How wide each tab of a group is: all in full; or the active one in full and the others as their sign only; or as many
 * of those as there is room for, the rest in a menu. The active tab always shows.
 */

/** In pixels. */
export const TAB_STRIP_METRICS = {
  gap: 3,
  /** The button for a new tab, and the one for the tabs that do not show. */
  control: 28,
  fullMaximum: 144,
  fullMinimum: 88,
  compact: 28,
  /** The active tab is no narrower, even when it is cut off at the end of the strip. */
  activeMinimum: 56,
} as const;

export interface TabBounds {
  readonly itemId: string;
  readonly start: number;
  readonly width: number;
}

export interface TabStripLayout {
  readonly mode: 'full' | 'compact' | 'overflow';
  /** The tabs that show, in their order. */
  readonly tabs: readonly TabBounds[];
  /** Where the last of them ends. */
  readonly width: number;
  readonly hiddenIds: readonly string[];
}

/**
 * `shownBefore` keeps the same tabs in sight while that is possible. A strip that has not been measured is 0 wide; all
 * its tabs are in full then.
 */
export function computeTabStripLayout(
  itemIds: readonly string[],
  activeItemId: string,
  availableWidth: number,
  shownBefore: readonly string[] = [],
): TabStripLayout {
  const { gap, control, fullMaximum, fullMinimum, compact, activeMinimum } = TAB_STRIP_METRICS;
  const others = itemIds.length - 1;
  const available = Math.max(0, Math.floor(availableWidth));
  const activeId = itemIds.includes(activeItemId) ? activeItemId : itemIds[0];

  function place(mode: TabStripLayout['mode'], active: number, other: number, shown = itemIds) {
    let start = 0;
    const tabs = shown.map((itemId) => {
      const bounds = { itemId, start, width: itemId === activeId ? active : other };
      start += bounds.width + gap;
      return bounds;
    });
    const hiddenIds = itemIds.filter((id) => !shown.includes(id));
    return { mode, tabs, width: Math.max(0, start - gap), hiddenIds };
  }

  const share = Math.floor((available - gap * others) / Math.max(1, itemIds.length));
  if (available === 0 || itemIds.length === 0) return place('full', fullMaximum, fullMaximum);
  if (share >= fullMinimum) {
    const width = Math.min(fullMaximum, share);
    return place('full', width, width);
  }
  const rest = available - others * (compact + gap);
  if (rest >= fullMinimum) return place('compact', Math.min(fullMaximum, rest), compact);

  const room = Math.max(0, available - fullMinimum - control - gap);
  const count = Math.min(others, Math.floor(room / (compact + gap)));
  const shown = chooseShown(itemIds, activeId!, count, shownBefore);
  const width = Math.min(fullMaximum, available - control - gap - count * (compact + gap));
  return place('overflow', Math.max(activeMinimum, width), compact, shown);
}

/** The active tab and `count` others: those that showed before, else the first. */
function chooseShown(
  itemIds: readonly string[],
  activeId: string,
  count: number,
  before: readonly string[],
): readonly string[] {
  const others = itemIds.filter((id) => id !== activeId);
  const kept = others.filter((id) => before.includes(id));
  const chosen = new Set([activeId, ...[...new Set([...kept, ...others])].slice(0, count)]);
  return itemIds.filter((id) => chosen.has(id));
}
