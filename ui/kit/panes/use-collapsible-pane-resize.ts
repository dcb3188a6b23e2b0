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

/** The state of a pane while its edge is dragged. Calls `onCommit` once, at the end of the drag. */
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
  const ownWidth = clampWidth(width, config);
  const externalKey = paneStateKey({ collapsed, width: ownWidth });
  const [preview, setPreview] = useState<(PaneState & { phase: CollapsiblePaneGesturePhase }) | null>(null);
  const [pending, setPending] = useState<PendingCommit | null>(null);

  const commitLatest = useStableEventCallback(onCommit);

  // The parent has new values, so the result of the drag is no longer needed.
  if (pending && pending.baselineKey !== externalKey) setPending(null);
  const committed: PaneState = pending ?? { collapsed, width: collapsed ? config.collapsedWidth : ownWidth };

  const onPointerDown = usePaneResizeDrag({
    enabled,
    bodyClassName,
    cancelKey: pending ? paneStateKey(pending) : externalKey,
    onDragActiveChange,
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

  const shown = preview ?? committed;
  return {
    collapsed: shown.collapsed,
    width: shown.width,
    dragging: preview !== null,
    phase: preview?.phase ?? 'idle',
    onPointerDown,
  };
}

function applyCommit(
  commit: CollapsiblePaneGestureCommit,
  config: CollapsiblePaneGestureConfig,
  ownWidth: number,
): PaneState {
  return commit.type === 'collapse'
    ? { collapsed: true, width: config.collapsedWidth }
    : { collapsed: false, width: clampWidth(commit.width ?? ownWidth, config) };
}

function paneStateKey({ collapsed, width }: PaneState): string {
  return `${collapsed}:${width}`;
}

function clampWidth(width: number, { minWidth, maxWidth }: CollapsiblePaneGestureConfig): number {
  return Number.isFinite(width) ? Math.min(maxWidth, Math.max(minWidth, Math.round(width))) : minWidth;
}
