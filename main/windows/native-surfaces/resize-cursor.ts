import type { Off, Page } from '#runtime/port.ts';

export type ResizeCursor = 'col-resize' | 'row-resize';

/**
 * Shows a cursor all over a view, until it is null again and the content has its own cursors back. The calls may come
 * faster than the page follows.
 */
export function createNativeSurfaceResizeCursor(page: Page): (cursor: ResizeCursor | null) => void {
  let shown: { readonly cursor: ResizeCursor; remove: Off } | null = null;

  return (cursor) => {
    if (cursor === (shown?.cursor ?? null)) return;
    shown?.remove();
    shown = null;
    if (cursor === null || page.destroyed) return;
    const next = { cursor, remove: () => {} };
    shown = next;
    page.addStyle(`:root, :root * { cursor: ${cursor} !important; }`).then(
      (remove) => (shown === next ? void (next.remove = remove) : remove()),
      (error: unknown) => console.warn('Unable to show the cursor of a pane edge:', error),
    );
  };
}
