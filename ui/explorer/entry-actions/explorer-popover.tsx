/*
 * Shows a menu beside an anchor, keeps it inside the window and reports when it should close. Each
 * render measures the height of the menu and computes its place, which reaches the stylesheet as
 * custom properties. Focus moves to the first item one frame after mounting. Closing is left to
 * the parent: `onCancel` has to unmount the component.
 */
import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
} from 'react';
import { DesktopMenu } from '../../kit/overlays/desktop-menu.tsx';
import { DesktopOverlayPortal } from '../../kit/overlays/desktop-overlay-portal.tsx';
import { focusQuietly } from '../../kit/overlays/focus.ts';
import { getMenuItems } from '../../kit/overlays/menu-focus.ts';
import { usePopoverDismissal } from '../../kit/overlays/use-popover-dismissal.ts';
import './entry-actions.css';
import { placeExplorerPopover, type ExplorerPopoverAnchor } from './place-explorer-popover.ts';

interface ExplorerPopoverProps extends Omit<ComponentProps<typeof DesktopMenu>, 'ref' | 'style'> {
  readonly anchor: ExplorerPopoverAnchor;
  readonly width: number;
  readonly focusFirstItem?: boolean;
  readonly onCancel: () => void;
}

/** A menu of the explorer, open as long as it is mounted. */
export function ExplorerPopover(props: ExplorerPopoverProps): ReactNode {
  const { anchor, width, focusFirstItem = true, onCancel, ...menu } = props;
  /** The button of a row may be gone: it shows only while the pointer is there. */
  const anchorRef = useRef(anchor.button ?? null);
  const overlayRef = useRef<HTMLDivElement>(null);
  // A provisional place: the layout effect corrects it before the browser paints.
  const [{ left, top }, setPlace] = useState({ left: 0, top: 0 });
  usePopoverDismissal({ anchorRef, overlayRef, onDismiss: onCancel });

  const measure = useEffectEvent(() => {
    const next = placeExplorerPopover(anchor, width, overlayRef.current!.offsetHeight);
    // Returning the same object when nothing moved lets React skip the update. The effect below
    // runs after every render, so a new object each time would loop without end.
    setPlace((last) => (last.left === next.left && last.top === next.top ? last : next));
  });
  useLayoutEffect(() => measure()); // the message of an error makes the menu higher

  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      const overlay = overlayRef.current;
      const [first] = overlay ? getMenuItems(overlay) : [];
      // Focus moves only while it is still on the menu itself, so an element focused in the
      // meantime keeps it.
      if (focusFirstItem && first && document.activeElement === overlay) focusQuietly(first);
    });
    return () => cancelAnimationFrame(frame);
  }, [focusFirstItem]);

  const cancel = useEffectEvent(({ target }: Event) => {
    // Turning the wheel over the menu leaves it open. A resize has the window as its target, which
    // is no `Node`, so it always cancels.
    if (!(target instanceof Node && overlayRef.current?.contains(target))) onCancel();
  });
  // Registered once per mount; the effect event still calls the `onCancel` of the latest render.
  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    const listener = (event: Event) => cancel(event);
    addEventListener('resize', listener, { signal });
    // Not `scroll`: the explorer itself scrolls to the row whose menu this is.
    addEventListener('wheel', listener, { capture: true, passive: true, signal });
    return () => listeners.abort();
  }, []);

  return (
    <DesktopOverlayPortal>
      <DesktopMenu
        {...menu}
        ref={overlayRef}
        className="node-action-menu"
        data-desktop-popover="true"
        style={
          {
            '--node-action-menu-left': `${left}px`,
            '--node-action-menu-top': `${top}px`,
            '--node-action-menu-width': `${width}px`,
          } as CSSProperties
        }
      />
    </DesktopOverlayPortal>
  );
}
