import { useState, type PointerEvent, type RefObject } from 'react';

interface HandleReveal {
  readonly revealed: boolean;
  readonly onPointerMove: (event: PointerEvent) => void;
  readonly onPointerLeave: () => void;
}

/** Around the middle of the pane's upper edge. */
const HOT_ZONE = { width: 120, height: 44 };

/** A pane's handle shows while the pointer is near it, or its menu is open. */
export function useEditorPaneHandleReveal(
  paneRef: RefObject<HTMLElement | null>,
  menuOpen: boolean,
): HandleReveal {
  const [isNear, setNear] = useState(false);
  return {
    revealed: isNear || menuOpen,
    onPointerMove(event) {
      const pane = paneRef.current?.getBoundingClientRect();
      setNear(pane !== undefined && isInEditorPaneHandleHotZone(pane, event));
    },
    onPointerLeave: () => setNear(false),
  };
}

function isInEditorPaneHandleHotZone(pane: DOMRect, { clientX, clientY }: PointerEvent): boolean {
  const isAbove = clientY - pane.top < HOT_ZONE.height;
  return isAbove && Math.abs(clientX - pane.left - pane.width / 2) < HOT_ZONE.width / 2;
}
