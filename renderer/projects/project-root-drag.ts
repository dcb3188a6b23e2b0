import type { DragEvent } from 'react';
import { showDragImage } from '#ui/kit/overlays/drag-image.ts';
import { heldFiles } from '../files/transfer/held-files.ts';

/** The pointer is on the project, which may be dragged in a moment. */
export function prepareProjectRootDrag(path: string): void {
  heldFiles?.prepare({ projectRootPath: path });
}

/** Takes the folder of a project to other applications, and its path to fields of text. */
export function beginProjectRootDrag(event: DragEvent, name: string, path: string): void {
  event.stopPropagation();
  event.dataTransfer.effectAllowed = 'copy';
  event.dataTransfer.setData('text/plain', path);
  heldFiles?.addTo(event.dataTransfer, [path]);
  showDragImage(event, { label: name });
}
