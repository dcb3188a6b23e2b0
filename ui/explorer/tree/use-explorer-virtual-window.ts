import type { RefObject } from 'react';
import {
  STANDARD_CONTROL_SIZE,
  useCssPixelCustomProperty,
} from '../../appearance/css-pixel-custom-property.ts';
import {
  useVirtualSidebarWindow,
  type VirtualSidebarWindow,
} from '../../kit/sidebar/use-virtual-sidebar-window.ts';

/** Pixels: the margins of a row. */
const EXPLORER_VIRTUAL_ROW_GAP = 2;
/** Beyond each edge of the viewport. */
const EXPLORER_VIRTUAL_OVERSCAN = 10;
export const EXPLORER_VIRTUAL_MAX_MOUNTED_ROWS = 100;
const EXPLORER_VIRTUAL_FALLBACK_VIEWPORT_HEIGHT = 640;

export interface ExplorerVirtualWindow extends VirtualSidebarWindow {
  /** From the top of one row to the top of the next. */
  readonly rowSize: number;
}

/** Rows are as high as the style sheet makes them. */
export function useExplorerVirtualWindow(options: {
  readonly rowCount: number;
  readonly scrollRef: RefObject<HTMLElement | null>;
  readonly activeIndex: number | null;
  readonly activeKey?: string | null;
  readonly isHeld?: boolean;
}): ExplorerVirtualWindow {
  const rowHeight = useCssPixelCustomProperty(options.scrollRef, '--tree-row-height', STANDARD_CONTROL_SIZE);
  const rowSize = rowHeight + EXPLORER_VIRTUAL_ROW_GAP;
  const window = useVirtualSidebarWindow({
    ...options,
    rowSize,
    overscan: EXPLORER_VIRTUAL_OVERSCAN,
    maxMountedRows: EXPLORER_VIRTUAL_MAX_MOUNTED_ROWS,
    fallbackViewportHeight: EXPLORER_VIRTUAL_FALLBACK_VIEWPORT_HEIGHT,
  });
  return { ...window, rowSize };
}
