/*
 * Works out the width of the explorer pane and how it collapses, and leaves the dragging to the
 * shared resize hook. The width comes from the host if it passes one, otherwise from state kept
 * here, and is clamped either way. What a gesture ends with comes back through
 * `commitExplorerPane`, which stores the width and tells the host.
 */
import { useState, type Ref } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { CollapsiblePaneGestureCommit } from '../../kit/panes/collapsible-pane-gesture.ts';
import {
  useCollapsiblePaneResize,
  type CollapsiblePaneResizeState,
} from '../../kit/panes/use-collapsible-pane-resize.ts';

/** All lengths are pixels. */
export interface ExplorerPaneOptions {
  readonly resizableExplorer?: boolean | undefined;
  /** The host keeps this state, and without `onExplorerCollapsedChange` the pane never collapses. */
  readonly explorerCollapsed?: boolean | undefined;
  /** Left out, the workspace keeps the width itself. */
  readonly explorerWidth?: number | undefined;
  readonly defaultExplorerWidth?: number | undefined;
  readonly minExplorerWidth?: number | undefined;
  readonly maxExplorerWidth?: number | undefined;
  readonly collapsedExplorerWidth?: number | undefined;
  /** How far beyond its smallest width the pane is pushed before it collapses. */
  readonly explorerCollapseThreshold?: number | undefined;
  readonly onExplorerWidthChange?: ((width: number) => void) | undefined;
  readonly onExplorerCollapsedChange?: ((collapsed: boolean) => void) | undefined;
  readonly onExplorerResizeActiveChange?: ((active: boolean) => void) | undefined;
  readonly explorerResizeHandleRef?: Ref<HTMLDivElement> | undefined;
}

export interface ExplorerPaneLayout {
  readonly resize: CollapsiblePaneResizeState;
  readonly expandedWidth: number;
  /** The ends of the handle's way. */
  readonly min: number;
  readonly max: number;
}

const DEFAULT_EXPLORER_WIDTH = 320;
const MIN_EXPLORER_WIDTH = 240;
const MAX_EXPLORER_WIDTH = 520;
const COLLAPSED_EXPLORER_WIDTH = 47;

/**
 * The threshold's default uses `min` as already resolved, so `min` has to stand before it: the
 * default of 240 gives 120.
 */
export function useExplorerPane({
  resizableExplorer = false,
  explorerCollapsed = false,
  defaultExplorerWidth = DEFAULT_EXPLORER_WIDTH,
  minExplorerWidth: min = MIN_EXPLORER_WIDTH,
  maxExplorerWidth: max = MAX_EXPLORER_WIDTH,
  collapsedExplorerWidth: collapsedWidth = COLLAPSED_EXPLORER_WIDTH,
  explorerCollapseThreshold = min / 2,
  onExplorerWidthChange,
  onExplorerCollapsedChange,
  onExplorerResizeActiveChange,
  ...host
}: ExplorerPaneOptions): ExplorerPaneLayout {
  const { direction } = useLocalization();
  // The default counts on the first render only; changing it later does not move the pane.
  const [ownWidth, setOwnWidth] = useState(defaultExplorerWidth);
  // Clamped on each render, so a host's 600 is shown as 520 with the default limits.
  const expandedWidth = clampNumber(host.explorerWidth ?? ownWidth, min, max);
  const collapsible = onExplorerCollapsedChange !== undefined;

  // The own width is kept up to date even while the host passes one, and the host is told the
  // clamped value.
  function setWidth(width: number): void {
    const next = clampNumber(width, min, max);
    setOwnWidth(next);
    onExplorerWidthChange?.(next);
  }

  // A collapse stores the width to return to, not the collapsed one, and without such a width the
  // old one stays. A plain resize says nothing about collapsing; the other kinds report true for a
  // collapse and false otherwise.
  function commitExplorerPane(commit: CollapsiblePaneGestureCommit): void {
    const width = commit.type === 'collapse' ? commit.restoreWidth : commit.width;
    if (width !== undefined) setWidth(width);
    if (commit.type !== 'resize') onExplorerCollapsedChange?.(commit.type === 'collapse');
  }

  const resize = useCollapsiblePaneResize({
    bodyClassName: 'data-sidebar-resizing',
    enabled: resizableExplorer,
    collapsed: explorerCollapsed,
    collapsedWidth,
    collapseThreshold: clampNumber(explorerCollapseThreshold, collapsedWidth, min),
    collapsible,
    direction,
    minWidth: min,
    maxWidth: max,
    side: 'inline-start',
    width: expandedWidth,
    onCommit: commitExplorerPane,
    onDragActiveChange: onExplorerResizeActiveChange,
  });
  // A pane that can collapse lets the handle go down to the collapsed width, by default 47 instead
  // of 240.
  return { resize, expandedWidth, min: collapsible ? collapsedWidth : min, max };
}

/**
 * Rounds before it applies the limits: 320.4 gives 320. The upper limit is applied last and wins
 * if the two cross.
 */
function clampNumber(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, Math.round(value)));
}
