import type { DragEvent } from 'react';
import type { ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';

/** Takes a project's folder out of the window, for other applications. */
export function beginProjectRootDrag(
  { resourceDragSessionSupported, startProjectRootDrag }: ResourceTransferBridge,
  event: DragEvent,
  path: string,
): void {
  event.stopPropagation();
  event.dataTransfer.effectAllowed = 'copy';
  event.dataTransfer.setData('text/plain', path);
  if (!resourceDragSessionSupported) return;
  event.preventDefault(); // the system runs the drag instead
  const fail = (): void => console.warn('The project folder could not be dragged.');
  startProjectRootDrag({ path }).then((started) => !started && fail(), fail);
}
