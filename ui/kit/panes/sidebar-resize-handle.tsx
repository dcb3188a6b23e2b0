import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import './sidebar-resize-handle.css';

export type CollapsedPaneEdgeSide = 'inline-start' | 'inline-end';
export type SidebarResizeIntent = 'decrease' | 'increase' | 'minimum' | 'maximum';

export interface SidebarResizeHandleProps extends Omit<ComponentProps<'div'>, 'onKeyDown' | 'children'> {
  readonly label: string;
  /** Of the line itself: "vertical" between panes side by side. */
  readonly orientation: 'horizontal' | 'vertical';
  /** Draws the slim handle at the window's edge where a collapsed pane waits. */
  readonly collapsedEdgeSide?: CollapsedPaneEdgeSide | undefined;
  /** It lies on the edge of a `CollapsiblePaneFrame`. */
  readonly paneEdge?: boolean | undefined;
  readonly resizing?: boolean | undefined;
  readonly value?: number | undefined;
  readonly min?: number | undefined;
  readonly max?: number | undefined;
  /** "decrease" is the left or upper arrow key, also in right-to-left languages. */
  readonly onKeyboardResize?: ((intent: SidebarResizeIntent, accelerated: boolean) => void) | undefined;
}

const KEY_INTENTS: Record<'horizontal' | 'vertical', Readonly<Record<string, SidebarResizeIntent>>> = {
  vertical: { ArrowLeft: 'decrease', ArrowRight: 'increase', Home: 'minimum', End: 'maximum' },
  horizontal: { ArrowUp: 'decrease', ArrowDown: 'increase', Home: 'minimum', End: 'maximum' },
};

/** The line between two panes, which pointer and keys can move. The parent keeps the sizes. */
export function SidebarResizeHandle({
  label,
  orientation,
  collapsedEdgeSide,
  paneEdge = false,
  resizing = false,
  value,
  min,
  max,
  onKeyboardResize,
  className,
  ...attributes
}: SidebarResizeHandleProps): ReactNode {
  function handleKey(event: KeyboardEvent<HTMLDivElement>): void {
    const intent = KEY_INTENTS[orientation][event.key];
    if (!intent || !onKeyboardResize) return;
    event.preventDefault();
    onKeyboardResize(intent, event.shiftKey);
  }
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- one that can be moved holds a part of its own
      role="separator"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it answers to keys
      tabIndex={0}
      aria-label={label}
      aria-orientation={orientation}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      data-resizing={resizing || undefined}
      onKeyDown={handleKey}
      {...attributes}
      className={joinClassNames(
        'mv-sidebar-resize-handle',
        paneEdge && 'mv-pane-edge-resize-handle',
        collapsedEdgeSide &&
          `mv-collapsed-pane-edge-handle mv-collapsed-pane-edge-handle--${collapsedEdgeSide}`,
        className,
      )}
    >
      {paneEdge && !collapsedEdgeSide && (
        <span className="mv-pane-edge-chrome" data-pane-edge-chrome aria-hidden="true" />
      )}
    </div>
  );
}
