/*
 * Turns drags and key presses on a pane's edge into commits for a parent that owns the stored
 * width and collapsed flag. During a drag a local preview is shown. A drag that ends in a commit
 * leaves its result as pending until the parent's values change, so the pane does not jump back in
 * between. The preview goes before the pending result, and that before the parent's values. Keys
 * skip preview and pending and go straight to `onCommit`.
 */
import { useState, type PointerEvent as ReactPointerEvent } from 'react';
import { useStableEventCallback } from '../hooks/use-stable-event-callback.ts';
import {
  beginCollapsiblePaneGesture,
  finishCollapsiblePaneGesture,
  moveCollapsiblePaneGesture,
  resolveCollapsiblePaneGestureConfig,
  type CollapsiblePaneGestureCommit,
  type CollapsiblePaneGestureConfig,
  type CollapsiblePaneGestureOptions,
  type CollapsiblePaneGesturePhase,
} from './collapsible-pane-gesture.ts';
import type { SidebarResizeIntent } from './sidebar-resize-handle.tsx';
import { usePaneResizeDrag } from './use-pane-resize-drag.ts';

export interface UseCollapsiblePaneResizeOptions extends Omit<
  CollapsiblePaneGestureOptions,
  'collapsedWidth'
> {
  readonly bodyClassName: string;
  /** As the parent has stored it. */
  readonly collapsed: boolean;
  readonly collapsedWidth?: number | undefined;
  readonly enabled?: boolean | undefined;
  /** The width when open, as the parent has stored it. */
  readonly width: number;
  readonly onCommit: (commit: CollapsiblePaneGestureCommit) => void;
  readonly onDragActiveChange?: ((active: boolean) => void) | undefined;
}

export interface CollapsiblePaneResizeState {
  readonly collapsed: boolean;
  readonly dragging: boolean;
  /** For the handle on the pane's edge. */
  readonly onPointerDown: (event: ReactPointerEvent<HTMLElement>) => void;
  readonly onKeyboardResize: (intent: SidebarResizeIntent, accelerated: boolean) => void;
  readonly phase: CollapsiblePaneGesturePhase | 'idle';
  readonly width: number;
}

interface PaneState {
  readonly collapsed: boolean;
  readonly width: number;
}

/** The result of a drag, shown until the parent has stored it. */
interface PendingCommit extends PaneState {
  /** The parent's values when the drag began. */
  readonly baselineKey: string;
}

/**
 * In pixels; an accelerated key moves the edge by 24.
 */
const KEY_STEP = 12;

/** The state of a pane while its edge is moved. Calls `onCommit` with each key, and once at the end of a drag. */
export function useCollapsiblePaneResize({
  bodyClassName,
  collapsed,
  collapsedWidth = 0,
  enabled,
  width,
  onCommit,
  onDragActiveChange,
  ...gestureOptions
}: UseCollapsiblePaneResizeOptions): CollapsiblePaneResizeState {
  const config = resolveCollapsiblePaneGestureConfig({ ...gestureOptions, collapsedWidth });
  // The key below is built from the rounded width, so a stored 250.4 and a stored 250 count as the
  // same value, and a change between them neither cancels a drag nor drops a pending result.
  const ownWidth = clampWidth(width, config);
  const externalKey = paneStateKey({ collapsed, width: ownWidth });
  const [preview, setPreview] = useState<(PaneState & { phase: CollapsiblePaneGesturePhase }) | null>(null);
  const [pending, setPending] = useState<PendingCommit | null>(null);

  // The callbacks of a drag outlive the rendering that made them, so they reach the parent through
  // this stable callback and not through the `onCommit` they would have captured.
  const commitLatest = useStableEventCallback(onCommit);

  // The parent has new values, so the result of the drag is no longer needed.
  if (pending && pending.baselineKey !== externalKey) setPending(null);
  const committed: PaneState = pending ?? { collapsed, width: collapsed ? config.collapsedWidth : ownWidth };

  // After a resize to 300 the cancel key is `false:300`, both while the result is pending and once
  // the parent has stored it, so a second drag begun in between goes on.
  const onPointerDown = usePaneResizeDrag({
    enabled,
    bodyClassName,
    cancelKey: pending ? paneStateKey(pending) : externalKey,
    onDragActiveChange,
    // The gesture lives in this closure for the whole drag, along with the `config`, `ownWidth`
    // and `externalKey` of the rendering in which the pointer went down.
    onDragStart: (event) => {
      let gesture = beginCollapsiblePaneGesture(config, event, committed.collapsed, committed.width);
      const show = () => {
        const { previewCollapsed, previewWidth, phase } = gesture;
        setPreview({ collapsed: previewCollapsed, width: previewWidth, phase });
      };
      show();
      return {
        onMove: (point) => {
          gesture = moveCollapsiblePaneGesture(gesture, config, point);
          show();
        },
        onCancel: () => setPreview(null),
        // The release point has already gone through `onMove` by now. Without a commit only the
        // preview goes, and the pane returns to its committed values.
        onEnd: () => {
          const commit = finishCollapsiblePaneGesture(gesture, config);
          if (commit) {
            setPending({ ...applyCommit(commit, config, ownWidth), baselineKey: externalKey });
            commitLatest(commit);
          }
          setPreview(null);
        },
      };
    },
  });

  /** The edge moves in the direction of the arrow. */
  function onKeyboardResize(intent: SidebarResizeIntent, accelerated: boolean): void {
    const { minWidth, maxWidth, collapsible, direction, side } = config;
    // The lower end for keys: a collapsible pane closes, any other stops at its minimum width.
    const least = collapsible
      ? ({ type: 'collapse', restoreWidth: minWidth } as const)
      : ({ type: 'resize', width: minWidth } as const);
    if (intent === 'minimum') return onCommit(least);
    if (intent === 'maximum') return onCommit({ type: 'expand', width: maxWidth });
    // In a left-to-right page a pane at the inline start has its movable edge on the right, so
    // moving that edge right widens it. Another direction or another side reverses this, and both
    // together cancel out.
    const widensToTheRight = (direction === 'ltr') === (side === 'inline-start');
    const isWider = (intent === 'increase') === widensToTheRight;
    // A collapsed pane opens at its minimum width, and ignores the key that would narrow it.
    if (committed.collapsed) {
      if (isWider) onCommit({ type: 'expand', width: minWidth });
      return;
    }
    // With a minimum of 200, a plain narrowing key takes 205 to 193, which is too small: a
    // collapsible pane closes, any other gets 200.
    const next = committed.width + (isWider ? 1 : -1) * (accelerated ? 2 * KEY_STEP : KEY_STEP);
    onCommit(next < minWidth ? least : { type: 'resize', width: Math.min(next, maxWidth) });
  }

  const shown = preview ?? committed;
  return {
    collapsed: shown.collapsed,
    width: shown.width,
    dragging: preview !== null,
    phase: preview?.phase ?? 'idle',
    onPointerDown,
    onKeyboardResize,
  };
}

/**
 * Predicts what the parent will hold after the commit. A commit that opens the pane without naming
 * a width falls back to the parent's own width.
 */
function applyCommit(
  commit: CollapsiblePaneGestureCommit,
  config: CollapsiblePaneGestureConfig,
  ownWidth: number,
): PaneState {
  return commit.type === 'collapse'
    ? { collapsed: true, width: config.collapsedWidth }
    : { collapsed: false, width: clampWidth(commit.width ?? ownWidth, config) };
}

/**
 * Both values in one string can be compared by value, though the objects are made anew in each
 * rendering.
 */
function paneStateKey({ collapsed, width }: PaneState): string {
  return `${collapsed}:${width}`;
}

/**
 * Gives whole pixels within the limits, and the minimum for NaN or infinity. With limits of 200
 * and 400, 180.6 becomes 200.
 */
function clampWidth(width: number, { minWidth, maxWidth }: CollapsiblePaneGestureConfig): number {
  return Number.isFinite(width) ? Math.min(maxWidth, Math.max(minWidth, Math.round(width))) : minWidth;
}
