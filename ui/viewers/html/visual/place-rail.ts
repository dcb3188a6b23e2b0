import { clamp } from '../../../core/clamp.ts';
import type { HtmlBox, HtmlSelectionMessage } from './bridge-messages.ts';

const HANDLE_SIZE = 26;
const RAIL_HEIGHT = 38;
const PANE_MARGIN = 8;
const BLOCK_GAP = 6;
const ITEM_GAP = 8;
/** A tray opens above the rail; with its place kept free, the rail stays where it is. */
const TRAY_TOP_RESERVE = 84;

interface Size {
  readonly width: number;
  readonly height: number;
}

export interface RailLayout {
  readonly y: number;
  readonly height: number;
  readonly dock: 'above' | 'below' | 'inside';
  /** Where the pencil stands, on the pane. */
  readonly handle: HtmlBox;
  /** Within the rail; null before the menu has a size. */
  readonly menu: { readonly x: number; readonly y: number } | null;
}

/** What of the element can be seen. */
export function visibleBoxOf({ rect, clip }: Pick<HtmlSelectionMessage, 'rect' | 'clip'>): HtmlBox {
  return {
    x: rect.x + clip.left,
    y: rect.y + clip.top,
    width: rect.width - clip.left - clip.right,
    height: rect.height - clip.top - clip.bottom,
  };
}

/** Puts the tools beside the element that is edited: above it if they fit, and always into the pane. */
export function placeRail(
  selection: Pick<HtmlSelectionMessage, 'rect' | 'clip'>,
  pane: Size,
  menu: Size,
  isActive: boolean,
): RailLayout | null {
  if (pane.width < HANDLE_SIZE + 2 * PANE_MARGIN || pane.height < RAIL_HEIGHT + 2 * PANE_MARGIN) return null;
  const seen = visibleBoxOf(selection);
  const left = Math.max(seen.x, PANE_MARGIN);
  const top = Math.max(seen.y, PANE_MARGIN);
  const right = Math.min(seen.x + seen.width, pane.width - PANE_MARGIN);
  const bottom = Math.min(seen.y + seen.height, pane.height - PANE_MARGIN);
  if (right <= left || bottom <= top) return null;

  const height = Math.max(RAIL_HEIGHT, menu.height);
  const leastTop = Math.min(TRAY_TOP_RESERVE, pane.height - height - PANE_MARGIN);
  const above = top - BLOCK_GAP - height;
  const below = bottom + BLOCK_GAP;
  let dock: RailLayout['dock'] = 'inside';
  let y = clamp(Math.max(top + BLOCK_GAP, leastTop), PANE_MARGIN, pane.height - height - PANE_MARGIN);
  if (above >= leastTop) [dock, y] = ['above', above];
  else if (below + height + PANE_MARGIN <= pane.height) [dock, y] = ['below', Math.max(below, leastTop)];

  const handle = {
    x: clamp(right - HANDLE_SIZE, PANE_MARGIN, pane.width - PANE_MARGIN - HANDLE_SIZE),
    y: y + (height - HANDLE_SIZE) / 2,
    width: HANDLE_SIZE,
    height: HANDLE_SIZE,
  };
  if (menu.width === 0) return { y, height, dock, handle, menu: null };
  const lastX = pane.width - PANE_MARGIN - menu.width;
  let x = clamp((left + right - menu.width) / 2, PANE_MARGIN, lastX);
  const isInTheWay = x < handle.x + HANDLE_SIZE + ITEM_GAP && x + menu.width > handle.x - ITEM_GAP;
  if (!isActive && isInTheWay) {
    const before = handle.x - ITEM_GAP - menu.width;
    const behind = handle.x + HANDLE_SIZE + ITEM_GAP;
    if (before >= PANE_MARGIN) x = before;
    else if (behind <= lastX) x = behind;
  }
  return { y, height, dock, handle, menu: { x, y: (height - menu.height) / 2 } };
}
