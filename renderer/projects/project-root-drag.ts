import type { DragEvent } from 'react';
import { showDragImage } from '#ui/kit/overlays/drag-image.ts';

/**
 * Takes the path of a project to other applications. It goes as text: the browser passes on no file addresses that a
 * page puts into a drag.
 */
export function beginProjectRootDrag(event: DragEvent, name: string, path: string): void {
  event.stopPropagation();
  event.dataTransfer.effectAllowed = 'copy';
  event.dataTransfer.setData('text/plain', path);
  showDragImage(event, { label: name });
}
