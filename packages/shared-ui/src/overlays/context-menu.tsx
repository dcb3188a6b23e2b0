import { useRef, type ComponentProps, type ReactNode } from 'react';
import { AnchoredMenu } from './anchored-menu.tsx';
import { DesktopOverlayPortal } from './desktop-overlay-portal.tsx';

interface ContextMenuProps extends Omit<ComponentProps<typeof AnchoredMenu>, 'open' | 'anchorRef'> {
  /** Where the pointer was, as the `contextmenu` event says it. */
  readonly point: { readonly clientX: number; readonly clientY: number };
}

/** With so much room below the pointer, a menu opens downwards as everywhere else. */
const USUAL_HEIGHT = 380;

/** Open as long as it is mounted. */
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
