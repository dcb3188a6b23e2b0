/*
 * Shows a pane at the end side that can be resized and folded away, while the parent owns the
 * stored values. `useCollapsiblePaneResize` turns pointer and keyboard input into a live width,
 * and `commit` reports the outcome to the parent. The frame follows the live width, but the
 * content has a width of its own, so that it is not squeezed as the pane closes. The lease and
 * edge hooks tell the native surfaces about drags, transitions and the position of the handle.
 */
import { useState, type CSSProperties, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import {
  useNativeSurfaceInteractionLease,
  useNativeSurfacePaneEdge,
  useNativeSurfaceTransitionLease,
} from '#ui/kit/overlays/use-native-surfaces.ts';
import {
  CollapsiblePaneFrame,
  type CollapsiblePanePresentation,
} from '#ui/kit/panes/collapsible-pane-frame.tsx';
import type { CollapsiblePaneGestureCommit } from '#ui/kit/panes/collapsible-pane-gesture.ts';
import { useCollapsiblePaneResize } from '#ui/kit/panes/use-collapsible-pane-resize.ts';
import './right-sidebar-panel.css';

/**
 * Used when the parent passes no `width`, and for the first content width when `width` is 0 and
 * there is no `expandedWidth`.
 */
const DEFAULT_WIDTH = 560;
/**
 * Kept outside the component so that every render passes the same set.
 */
const WIDTH_PROPERTIES: ReadonlySet<string> = new Set(['flex-basis', 'width']);

/** Lengths are in pixels. The parent stores `open` and `width`. */
interface RightSidebarPanelProps {
  readonly children: ReactNode | ((presentation: CollapsiblePanePresentation) => ReactNode);
  readonly open: boolean;
  readonly width?: number;
  /** The width at which the content is laid out while the pane is closed. */
  readonly expandedWidth?: number;
  readonly minWidth?: number;
  readonly maxWidth?: number;
  readonly collapseThreshold?: number;
  readonly resizable?: boolean;
  /** Without it the user cannot close the pane by dragging its edge. */
  readonly onOpenChange?: (open: boolean) => void;
  readonly onWidthChange?: (width: number) => void;
}

/**
 * The pane at the end side, for tools that stand beside the documents.
 */
export function RightSidebarPanel({
  children,
  open,
  width = DEFAULT_WIDTH,
  expandedWidth,
  minWidth = 320,
  maxWidth = 760,
  collapseThreshold = 0,
  resizable = false,
  onOpenChange,
  onWidthChange,
}: RightSidebarPanelProps): ReactNode {
  const { t, direction } = useLocalization();
  // State instead of refs: when an element is attached the component renders again, and the hooks
  // below receive it.
  const [frame, setFrame] = useState<HTMLElement | null>(null);
  const [handle, setHandle] = useState<HTMLDivElement | null>(null);
  // The maximum wins if the two limits cross. With the defaults, 1000 becomes 760 and 100 becomes
  // 320.
  const clamp = (value: number) => Math.min(maxWidth, Math.max(minWidth, value));
  const canResize = resizable && onWidthChange !== undefined;
  const collapsible = onOpenChange !== undefined;

  // A collapse reports the width to come back to, not the width of the closed pane; if there is
  // none, the stored width is left alone. A plain resize does not touch `open`, an expansion sets
  // it to true and a collapse to false.
  function commit(change: CollapsiblePaneGestureCommit): void {
    const next = change.type === 'collapse' ? change.restoreWidth : change.width;
    if (next !== undefined) onWidthChange?.(next);
    if (change.type !== 'resize') onOpenChange?.(change.type === 'expand');
  }

  const resize = useCollapsiblePaneResize({
    bodyClassName: 'desktop-right-sidebar-resizing',
    enabled: canResize,
    collapsed: !open,
    collapseThreshold,
    collapsible,
    direction,
    minWidth,
    maxWidth,
    side: 'inline-end',
    width,
    onCommit: commit,
    onDragActiveChange: useNativeSurfaceInteractionLease('auxiliary-panel-resize'),
  });
  // Taken from the gesture and not from `open`, which the parent changes only after a commit.
  const isVisible = !resize.collapsed;
  useNativeSurfacePaneEdge(handle);
  useNativeSurfaceTransitionLease({
    kind: 'auxiliary-panel-transition',
    element: frame,
    value: isVisible,
    properties: WIDTH_PROPERTIES,
    enabled: !resize.dragging,
  });

  // While the pane slides shut, its content keeps the width it had.
  const [keptWidth, setKeptWidth] = useState(() =>
    clamp(width > 0 ? width : (expandedWidth ?? DEFAULT_WIDTH)),
  );
  // Remembers `open` from the render before, to tell a pane that has just closed from one that was
  // closed already.
  const [wasOpen, setWasOpen] = useState(open);
  const stayedClosed = !open && !wasOpen && expandedWidth !== undefined;
  // An open pane sets the content width itself. Once closed without an `expandedWidth`, it keeps
  // the last one: content laid out at 500 stays at 500.
  const nextKeptWidth = open ? clamp(resize.width) : stayedClosed ? clamp(expandedWidth) : keptWidth;
  // Setting state while rendering makes React render again before it commits. The comparisons here
  // and below end that cycle; without them it would not stop.
  if (nextKeptWidth !== keptWidth) setKeptWidth(nextKeptWidth);
  if (wasOpen !== open) setWasOpen(open);
  // Pulling a closed pane open does not lay out its content narrower than before: with 500 kept, a
  // drag to 400 leaves 500 and one to 600 gives 600.
  const contentWidth = resize.dragging && !open ? Math.max(keptWidth, clamp(resize.width)) : nextKeptWidth;

  return (
    <CollapsiblePaneFrame
      aria-label={t('shell.sidebar.tools')}
      ref={setFrame}
      className={joinClassNames('desktop-right-sidebar', isVisible && 'is-open')}
      viewportClassName="desktop-right-sidebar-viewport"
      contentClassName="desktop-right-sidebar-inner"
      side="inline-end"
      collapsed={!isVisible}
      frameWidth={resize.width}
      contentWidth="var(--desktop-right-sidebar-content-width)"
      gesturePhase={resize.phase}
      style={{ '--desktop-right-sidebar-width': `${contentWidth}px` } as CSSProperties}
      resizeHandleRef={setHandle}
      resizeHandleProps={({ settledCollapsed }) =>
        canResize && (open || collapsible)
          ? {
              className: 'desktop-right-sidebar-resizer',
              label: t('shell.sidebar.resizeAuxiliary'),
              orientation: 'vertical',
              collapsedEdgeSide: settledCollapsed ? 'inline-end' : undefined,
              resizing: resize.dragging,
              value: resize.width,
              min: collapsible ? 0 : minWidth,
              max: maxWidth,
              tabIndex: isVisible || settledCollapsed ? 0 : -1,
              onPointerDown: resize.onPointerDown,
              onKeyboardResize: resize.onKeyboardResize,
            }
          : null
      }
    >
      {children}
    </CollapsiblePaneFrame>
  );
}
