import {
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  type Ref,
  type TransitionEvent,
} from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import './collapsible-pane-frame.css';
import type { CollapsiblePaneGesturePhase } from './collapsible-pane-gesture.ts';
import {
  SidebarResizeHandle,
  type CollapsedPaneEdgeSide,
  type SidebarResizeHandleProps,
} from './sidebar-resize-handle.tsx';

export type CollapsiblePanePresentationPhase =
  | 'expanded'
  | 'collapsing'
  | 'collapsed'
  | 'expanding'
  | 'resizing';

export interface CollapsiblePanePresentation {
  /** False only when the pane is fully closed, not while it opens or closes. */
  readonly contentExpanded: boolean;
  /** The same, but always true with `retainCollapsedContent`. */
  readonly contentVisible: boolean;
  readonly phase: CollapsiblePanePresentationPhase;
  /** The opposite of `contentExpanded`. */
  readonly settledCollapsed: boolean;
}

type FrameHandleProps = Omit<SidebarResizeHandleProps, 'paneEdge'>;

export interface CollapsiblePaneFrameProps extends Omit<ComponentProps<'div'>, 'children' | 'ref'> {
  readonly as?: 'aside' | 'div' | undefined;
  /** The target state: the pane moves there. */
  readonly collapsed: boolean;
  readonly children: ReactNode | ((presentation: CollapsiblePanePresentation) => ReactNode);
  /** Stays the same while the pane moves, so that the content is not laid out again. */
  readonly contentWidth?: number | string | undefined;
  readonly contentClassName?: string | undefined;
  readonly frameWidth?: number | string | undefined;
  readonly gesturePhase?: CollapsiblePaneGesturePhase | 'idle' | undefined;
  /** For a pane that closes to a narrow bar, which still shows something. */
  readonly retainCollapsedContent?: boolean | undefined;
  readonly resizeHandleProps?:
    | FrameHandleProps
    | ((presentation: CollapsiblePanePresentation) => FrameHandleProps | null | undefined)
    | undefined;
  readonly resizeHandleRef?: Ref<HTMLDivElement> | undefined;
  readonly side: CollapsedPaneEdgeSide;
  readonly viewportClassName?: string | undefined;
  readonly ref?: Ref<HTMLElement> | undefined;
}

const FRAME_TRANSITION_PROPERTIES = new Set(['flex-basis', 'min-width', 'width']);
const TRANSITION_GRACE_MS = 50;

/**
 * A pane that opens and closes. Only the frame changes its width; the content keeps its own and is uncovered, so that
 * rows and labels do not move under the edge.
 */
export function CollapsiblePaneFrame({
  as = 'aside',
  collapsed,
  children,
  contentWidth,
  contentClassName,
  frameWidth,
  gesturePhase = 'idle',
  retainCollapsedContent = false,
  resizeHandleProps,
  resizeHandleRef,
  side,
  viewportClassName,
  ref,
  className,
  style,
  onTransitionEnd,
  ...attributes
}: CollapsiblePaneFrameProps): ReactNode {
  const frameRef = useRef<HTMLElement | null>(null);
  useImperativeHandle(ref, () => frameRef.current!, []);
  const { settledCollapsed, transitioning, settle } = useSettledState(collapsed, frameRef);

  const gestureActive = gesturePhase !== 'idle';
  const contentExpanded = gestureActive || transitioning || !settledCollapsed;
  const presentation: CollapsiblePanePresentation = {
    contentExpanded,
    contentVisible: retainCollapsedContent || contentExpanded,
    phase: getPhase(gesturePhase, transitioning, transitioning ? collapsed : settledCollapsed),
    settledCollapsed: !contentExpanded,
  };
  const { contentVisible, phase } = presentation;
  const handleProps =
    typeof resizeHandleProps === 'function' ? resizeHandleProps(presentation) : resizeHandleProps;

  function handleTransitionEnd(event: TransitionEvent<HTMLDivElement>): void {
    onTransitionEnd?.(event);
    if (event.target === event.currentTarget && FRAME_TRANSITION_PROPERTIES.has(event.propertyName)) settle();
  }

  const Frame = as as 'div';
  return (
    <Frame
      {...attributes}
      ref={frameRef as Ref<HTMLDivElement>}
      className={joinClassNames('mv-collapsible-pane-frame', className)}
      data-pane-collapsed={collapsed}
      data-pane-content-visible={contentVisible}
      data-pane-gesture={gestureActive ? gesturePhase : undefined}
      data-pane-presentation={phase}
      data-pane-side={side}
      style={{ ...style, ...widthProperty('content', contentWidth), ...widthProperty('frame', frameWidth) }}
      onTransitionEnd={handleTransitionEnd}
    >
      <div className={joinClassNames('mv-collapsible-pane-viewport', viewportClassName)}>
        <div
          className={joinClassNames('mv-collapsible-pane-content', contentClassName)}
          aria-hidden={!contentVisible || undefined}
          inert={!contentVisible}
        >
          {typeof children === 'function' ? children(presentation) : children}
        </div>
      </div>
      {handleProps && <SidebarResizeHandle {...handleProps} ref={resizeHandleRef} paneEdge />}
    </Frame>
  );
}

interface SettledState {
  readonly settledCollapsed: boolean;
  readonly targetCollapsed: boolean;
  readonly transitioning: boolean;
}

/** Tells when the pane has finished moving to the state of `collapsed`. */
function useSettledState(collapsed: boolean, frameRef: { readonly current: HTMLElement | null }) {
  const [state, setState] = useState<SettledState>({
    settledCollapsed: collapsed,
    targetCollapsed: collapsed,
    transitioning: false,
  });
  // Set during render, so that the content is there before the pane gets its new width.
  const current =
    state.targetCollapsed === collapsed
      ? state
      : { ...state, targetCollapsed: collapsed, transitioning: true };
  if (current !== state) setState(current);

  const { settledCollapsed, transitioning } = current;

  // `transitionend` does not come without motion, or when the width stays the same.
  useEffect(() => {
    if (!transitioning) return;
    const duration = readTransitionDurationMs(frameRef.current) + TRANSITION_GRACE_MS;
    const timer = setTimeout(() => setState(finishTransition), duration);
    return () => clearTimeout(timer);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a reversal starts the time anew
  }, [transitioning, collapsed, frameRef]);

  return { settledCollapsed, transitioning, settle: () => setState(finishTransition) };
}

function finishTransition(state: SettledState): SettledState {
  return state.transitioning
    ? { ...state, settledCollapsed: state.targetCollapsed, transitioning: false }
    : state;
}

function getPhase(
  gesturePhase: CollapsiblePaneFrameProps['gesturePhase'],
  transitioning: boolean,
  collapsed: boolean,
): CollapsiblePanePresentationPhase {
  if (gesturePhase === 'resizing') return 'resizing';
  if (transitioning) return collapsed ? 'collapsing' : 'expanding';
  return collapsed ? 'collapsed' : 'expanded';
}

function readTransitionDurationMs(frame: HTMLElement | null): number {
  if (!frame) return 0;
  const { transitionDuration, transitionDelay } = getComputedStyle(frame);
  const delays = transitionDelay.split(',').map(parseCssTimeMs);
  const ends = transitionDuration
    .split(',')
    .map((duration, index) => parseCssTimeMs(duration) + (delays[index % delays.length] ?? 0));
  return Math.max(0, ...ends);
}

function parseCssTimeMs(value: string): number {
  const time = Number.parseFloat(value) || 0;
  return value.trim().endsWith('ms') ? time : time * 1000;
}

function widthProperty(part: 'content' | 'frame', width: number | string | undefined): CSSProperties {
  if (width === undefined) return {};
  return { [`--mv-collapsible-pane-${part}-width`]: typeof width === 'number' ? `${width}px` : width };
}
