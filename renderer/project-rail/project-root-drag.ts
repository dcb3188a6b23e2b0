import type { DragEvent } from 'react';
import type { ResourceTransferBridge } from '#shared/desktop-bridge/resource-transfer-bridge.ts';

/** Takes a project's folder out of the window, for other applications. False when there is nothing to take. */
export function beginProjectRootDrag(
  { resourceDragSessionSupported, startProjectRootDrag }: ResourceTransferBridge,
  event: DragEvent,
  projectPath: string,
  onFailure: () => void,
): boolean {
  const path = projectPath.trim();
  if (path === '') {
    event.preventDefault();
    return false;
  }
  event.stopPropagation();
  event.dataTransfer.effectAllowed = 'copy';
  event.dataTransfer.setData('text/plain', path);
  if (resourceDragSessionSupported) {
    event.preventDefault(); // the system runs the drag instead
    startProjectRootDrag({ path }).then((started) => !started && onFailure(), onFailure);
  }
  return true;
}
