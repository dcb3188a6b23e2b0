import type { ReactNode } from 'react';

/** Empty, and moves the window: for screens without a title bar. */
export function WindowDragRegion({ className }: { readonly className: string }): ReactNode {
  return <div className={className} data-window-drag-region="true" aria-hidden />;
}
