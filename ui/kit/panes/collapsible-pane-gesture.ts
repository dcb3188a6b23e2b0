/** The logical side of the layout on which the pane sits. */
export type CollapsiblePaneSide = 'inline-start' | 'inline-end';
export type CollapsiblePaneDirection = 'ltr' | 'rtl';

/** "resizing": the pane follows the pointer. The previews show what letting go would do. */
export type CollapsiblePaneGesturePhase = 'resizing' | 'collapse-preview' | 'expand-preview';

/** All lengths are whole pixels. */
export interface CollapsiblePaneGestureConfig {
  /** 0 for a pane that vanishes, else the width of its rail. */
  readonly collapsedWidth: number;
  /** How far below `minWidth` the pointer must go to collapse the pane, and how far out to open it again. */
  readonly collapseThreshold: number;
  /** How much further back it must come before the pane no longer collapses. */
  readonly collapseHysteresis: number;
  readonly collapsible: boolean;
  readonly direction: CollapsiblePaneDirection;
  readonly maxWidth: number;
  readonly minWidth: number;
  readonly side: CollapsiblePaneSide;
}

export type CollapsiblePaneGestureOptions = Omit<CollapsiblePaneGestureConfig, 'collapseHysteresis'> & {
  readonly collapseHysteresis?: number | undefined;
};

/**
 * One snapshot of a drag. The start fields keep their values and each move measures from them; of
 * what earlier moves have set, only `collapseArmed` and `moved` affect the next result.
 */
export interface CollapsiblePaneGestureState {
  /**
   * True while letting go would collapse an open pane. For a pane that began collapsed it stays
   * false.
   */
  readonly collapseArmed: boolean;
  /** How far the pointer has pulled a collapsed pane open. */
  readonly latestExpansion: number;
  /** False for a click, which changes nothing. */
  readonly moved: boolean;
  readonly phase: CollapsiblePaneGesturePhase;
  readonly previewCollapsed: boolean;
  readonly previewWidth: number;
  readonly startCollapsed: boolean;
  readonly startWidth: number;
  readonly startX: number;
  readonly startY: number;
}

export type CollapsiblePaneGestureCommit =
  | { readonly type: 'collapse'; readonly restoreWidth: number }
  | { readonly type: 'expand'; readonly width?: number }
  | { readonly type: 'resize'; readonly width: number };

interface Point {
  readonly clientX: number;
  readonly clientY: number;
}

/**
 * Up to this distance from its start, in any direction, the pointer still counts as clicking.
 */
const DRAG_SLOP = 4;
const LARGEST_DEFAULT_HYSTERESIS = 24;

/**
 * Brings the lengths into the order that the other functions rely on: collapsed width and
 * threshold are at most `minWidth`, the hysteresis is at most the threshold, and `maxWidth` is at
 * least `minWidth`.
 */
export function resolveCollapsiblePaneGestureConfig({
  collapsedWidth,
  collapseThreshold,
  collapseHysteresis,
  minWidth,
  maxWidth,
  ...rest
}: CollapsiblePaneGestureOptions): CollapsiblePaneGestureConfig {
  const min = toPixels(minWidth);
  const threshold = clamp(collapseThreshold, 0, min);
  // A quarter of the threshold, but at most 24: 80 gives 20, 200 gives 24. 50 gives 12.5, which
  // the clamp below rounds to 13.
  const hysteresis = collapseHysteresis ?? Math.min(LARGEST_DEFAULT_HYSTERESIS, threshold / 4);
  return {
    ...rest,
    minWidth: min,
    maxWidth: Math.max(min, toPixels(maxWidth)),
    collapseThreshold: threshold,
    collapsedWidth: clamp(collapsedWidth, 0, min),
    collapseHysteresis: clamp(hysteresis, 0, threshold),
  };
}

export function beginCollapsiblePaneGesture(
  config: CollapsiblePaneGestureConfig,
  { clientX, clientY }: Point,
  collapsed: boolean,
  width: number,
): CollapsiblePaneGestureState {
  // A collapsed pane is measured from its collapsed width, so the passed `width` plays no part
  // then.
  const startWidth = collapsed ? config.collapsedWidth : clampToRange(width, config);
  return {
    collapseArmed: false,
    latestExpansion: 0,
    moved: false,
    phase: collapsed ? 'expand-preview' : 'resizing',
    previewCollapsed: collapsed,
    previewWidth: startWidth,
    startCollapsed: collapsed,
    startWidth,
    startX: clientX,
    startY: clientY,
  };
}

export function moveCollapsiblePaneGesture(
  state: CollapsiblePaneGestureState,
  config: CollapsiblePaneGestureConfig,
  { clientX, clientY }: Point,
): CollapsiblePaneGestureState {
  // Left-to-right at the start and right-to-left at the end both put the pane on the left, where
  // moving right widens it. In the other two cases the sign is turned, so that positive travel
  // means wider everywhere below.
  const growsToTheRight = (config.direction === 'ltr') === (config.side === 'inline-start');
  const travel = (clientX - state.startX) * (growsToTheRight ? 1 : -1);
  const rawWidth = state.startWidth + travel;
  const distance = Math.hypot(clientX - state.startX, clientY - state.startY);
  // Once past the slop it stays true, even when the pointer returns to where it began.
  const moved = { ...state, moved: state.moved || distance > DRAG_SLOP };
  const expanded = { previewCollapsed: false, previewWidth: clampToRange(rawWidth, config) };
  const collapsed = {
    phase: 'collapse-preview',
    previewCollapsed: true,
    previewWidth: config.collapsedWidth,
  } as const;

  if (!config.collapsible) return { ...moved, ...expanded, phase: 'resizing' };

  if (state.startCollapsed) {
    // Follows the pointer back too: pulled out by 90 and returned to 30, it is 30, and with a
    // threshold of 80 letting go no longer opens the pane.
    const latestExpansion = Math.max(0, travel);
    if (latestExpansion === 0) return { ...moved, ...collapsed, latestExpansion };
    // Below the minimum the preview already has the full `minWidth`: a pull of 90 from 0 previews
    // 200, and the pane follows the pointer from 200 on.
    const phase = rawWidth >= config.minWidth ? 'resizing' : 'expand-preview';
    return { ...moved, ...expanded, latestExpansion, phase };
  }

  // Without a threshold the pane does not collapse right below its minimum, but when the pointer
  // has pushed it down to the collapsed width.
  const boundary =
    config.collapseThreshold > 0 ? config.minWidth - config.collapseThreshold : config.collapsedWidth;
  // With minimum 200, threshold 80 and hysteresis 20, the pane collapses at 120, stays so up to
  // 140 and is back at 141. With a single boundary it would flicker under a trembling pointer.
  const armedUpTo = state.collapseArmed ? boundary + config.collapseHysteresis : boundary;
  if (rawWidth <= armedUpTo) return { ...moved, ...collapsed, collapseArmed: true };
  // The move that leaves the armed range reports the preview; the one after it finds
  // `collapseArmed` false and reports `resizing`.
  const phase = state.collapseArmed ? 'expand-preview' : 'resizing';
  return { ...moved, ...expanded, collapseArmed: false, phase };
}

/** What the parent has to store; null when nothing has changed. */
export function finishCollapsiblePaneGesture(
  state: CollapsiblePaneGestureState,
  config: CollapsiblePaneGestureConfig,
): CollapsiblePaneGestureCommit | null {
  if (config.collapsible && state.startCollapsed) {
    // The 1 keeps a threshold of 0 from opening a pane that was not pulled outwards at all.
    const opens = state.moved && state.latestExpansion >= Math.max(1, config.collapseThreshold);
    return opens ? { type: 'expand', width: state.previewWidth } : null;
  }
  // The width before the drag is not kept: the pane is to come back at its minimum.
  if (state.collapseArmed) return { type: 'collapse', restoreWidth: config.minWidth };
  return state.previewWidth === state.startWidth ? null : { type: 'resize', width: state.previewWidth };
}

function clampToRange(width: number, { minWidth, maxWidth }: CollapsiblePaneGestureConfig): number {
  return clamp(width, minWidth, maxWidth);
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, toPixels(value)));
}

function toPixels(value: number): number {
  // NaN and the infinities become 0, as do negative lengths. An infinite `maxWidth` therefore ends
  // up equal to `minWidth`.
  return Number.isFinite(value) ? Math.max(0, Math.round(value)) : 0;
}
