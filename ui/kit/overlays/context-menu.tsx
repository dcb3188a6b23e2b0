import { useRef, type ComponentProps, type ReactNode } from 'react';
import { AnchoredMenu } from './anchored-menu.tsx';
import { DesktopOverlayPortal } from './desktop-overlay-portal.tsx';

interface ContextMenuProps extends Omit<ComponentProps<typeof AnchoredMenu>, 'open' | 'anchorRef'> {
  /** The position of the pointer; the `contextmenu` event will do. */
  readonly point: { readonly clientX: number; readonly clientY: number };
}

/** With this much room below the pointer, the menu always opens downwards. */
const USUAL_HEIGHT = 380;

/** A menu at the pointer, open as long as it is mounted. */
export function ContextMenu({ point, ...menu }: ContextMenuProps): ReactNode {
  const anchorRef = useRef<HTMLSpanElement>(null);
  return (
    <>
      <DesktopOverlayPortal>
        <span ref={anchorRef} style={{ position: 'fixed', left: point.clientX, top: point.clientY }} />
      </DesktopOverlayPortal>
      <AnchoredMenu
        gap={0}
        placementPreference={innerHeight - point.clientY > USUAL_HEIGHT ? 'below' : 'auto'}
        {...menu}
        open
        anchorRef={anchorRef}
      />
    </>
  );
}
