import type { DragEvent } from 'react';
import { getDesktopOverlayRoot } from './desktop-overlay-portal.tsx';
import './drag-image.css';

interface DragImage {
  readonly label: string;
  /** Copied from the page. */
  readonly icon?: Element | null;
  /** How many things are dragged; one unless given. */
  readonly count?: number;
}

/** The pointer carries a small card. Without it, the browser tears the dragged element out of the page. */
export function showDragImage({ dataTransfer }: DragEvent, { label, icon, count = 1 }: DragImage): void {
  const card = document.createElement('div');
  card.className = 'mv-drag-image';
  if (icon) card.append(icon.cloneNode(true));
  card.append(Object.assign(document.createElement('bdi'), { textContent: label }));
  if (count > 1) card.append(Object.assign(document.createElement('b'), { textContent: String(count) }));
  getDesktopOverlayRoot(document).append(card);
  dataTransfer.setDragImage(card, -12, -8); // below the tip of the pointer
  setTimeout(() => card.remove()); // the browser has taken its picture by then
}
