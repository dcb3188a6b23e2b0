import type { ClipboardEvent } from 'react';

/** In a table that is only read: whoever has marked no words copies the cell where the keys go. */
export function copyCell(event: ClipboardEvent, text: string): void {
  if (!getSelection()?.isCollapsed) return;
  event.preventDefault();
  event.clipboardData.setData('text/plain', text);
}
