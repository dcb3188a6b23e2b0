/*
 * Turns the four drag events of an element into a dragging flag and a single accept or reject
 * callback. The returned handlers share one nesting counter and must all be attached to the same
 * element.
 */
import { useRef, useState, type DragEvent } from 'react';

interface FolderDropZone {
  readonly dragging: boolean;
  readonly onDragEnter: (event: DragEvent) => void;
  readonly onDragOver: (event: DragEvent) => void;
  readonly onDragLeave: (event: DragEvent) => void;
  readonly onDrop: (event: DragEvent) => void;
}

/**
 * Takes one dropped file that may be a folder; only the main process can tell. Also while disabled, it keeps the browser
 * from opening dropped files.
 */
export function useFolderDropZone({
  disabled = false,
  onDropFolder,
  onInvalidDrop,
}: {
  readonly disabled?: boolean;
  readonly onDropFolder: (dropped: File) => void;
  readonly onInvalidDrop: () => void;
}): FolderDropZone {
  // Entering a child fires before leaving its parent, so a plain flag would flicker: parent in 1,
  // child in 2, parent out 1, child out 0, and only then does dragging end.
  const depth = useRef(0);
  const [dragging, setDragging] = useState(false);
  const hasFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes('Files');
  return {
    dragging,
    onDragEnter(event) {
      if (disabled || !hasFiles(event)) return;
      event.preventDefault();
      depth.current += 1;
      setDragging(true);
    },
    onDragOver(event) {
      if (disabled || !hasFiles(event)) return;
      event.preventDefault();
      // Two items already show 'none' here, before the drop is rejected.
      event.dataTransfer.dropEffect = event.dataTransfer.items.length === 1 ? 'copy' : 'none';
    },
    onDragLeave(event) {
      if (!dragging) return;
      event.preventDefault();
      depth.current = Math.max(0, depth.current - 1);
      if (depth.current === 0) setDragging(false);
    },
    onDrop(event) {
      if (!hasFiles(event)) return;
      event.preventDefault();
      // A drop is not followed by a leave event, so the counter has to be reset here.
      depth.current = 0;
      setDragging(false);
      if (disabled) return;
      const [dropped, ...others] = event.dataTransfer.files;
      // No file at all is rejected just like several.
      if (dropped && others.length === 0) onDropFolder(dropped);
      else onInvalidDrop();
    },
  };
}
