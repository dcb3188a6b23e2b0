/*
 * Turns the browser's drag events on one tree into calls of the host that move, import or export
 * entries. `startDrag` fills the data transfer and the `dragged` ref, `hover` judges each target
 * on the way, and `drop` judges a move once more before it calls the host. The ref answers events
 * at once, while the state beside it serves drawing. Dropped files take their own path through
 * `dropFiles`, which may first resolve them to entries. Listeners on the window clear what is left
 * when a drag ends.
 */
import { useCallback, useEffect, useMemo, useRef, useState, type DragEvent } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { showDragImage } from '../../kit/overlays/drag-image.ts';
import { getExplorerDisplayName } from './explorer-display-name.ts';
import { isValidMoveTargetForNodes, recoverDraggedNodes } from './explorer-drop-rules.ts';
import {
  EXPLORER_REFERENCE_DRAG_TYPE,
  EXPLORER_TREE_NODE_DRAG_TYPE,
  getDataTransferFiles,
  hasDataTransferFiles,
  serializeExplorerReferenceDrag,
  type ExplorerReferenceDragEntry,
} from './explorer-reference-drag.ts';

interface TreeDropTarget {
  /** Null is the root, or the empty part of the tree. */
  readonly rowPath: string | null;
  readonly targetFolderPath: string | null;
  readonly mode: 'folder' | 'parent';
  readonly valid: boolean;
}

/** One for all rows of a tree; it stays the same object. */
export interface TreeDragController {
  onNodeDragStart(event: DragEvent, node: DataNode): void;
  /** Whether a drop here would be carried out. */
  onRowDragOver(
    event: DragEvent,
    rowPath: string | null,
    targetFolderPath: string | null,
    mode: TreeDropTarget['mode'],
  ): boolean;
  onRowDrop(event: DragEvent, targetFolderPath: string | null): void;
}

export interface ExplorerDragOptions {
  readonly workspaceId: string;
  readonly nodeIndex: ReadonlyMap<string, DataNode>;
  readonly selectedPaths: ReadonlySet<string>;
  /** Without those inside other selected ones. */
  readonly topLevelSelectedNodes: readonly DataNode[];
  readonly canMoveNodes: boolean;
  readonly resourceDragEntries?: readonly ExplorerReferenceDragEntry[] | null | undefined;
  readonly onExportNodes?: ((nodes: readonly DataNode[], event: DragEvent) => void) | undefined;
  readonly onResolveFileDrop?:
    | ((
        files: readonly File[],
        targetFolderPath: string | null,
      ) => Promise<readonly ExplorerReferenceDragEntry[] | null>)
    | undefined;
  readonly onMoveNodes?:
    | ((nodes: readonly DataNode[], targetFolderPath: string | null) => void | Promise<void>)
    | undefined;
  readonly onImportFiles?:
    | ((files: readonly File[], targetFolderPath: string | null) => void | Promise<void>)
    | undefined;
}

export interface ExplorerDrag {
  readonly controller: TreeDragController;
  readonly draggedPaths: ReadonlySet<string>;
  readonly dropTarget: TreeDropTarget | null;
  /** Whether the tree takes drops at all. */
  readonly dropEnabled: boolean;
  readonly onEnterTree: (event: DragEvent) => void;
  readonly onLeaveTree: () => void;
}

const NO_NODES: readonly DataNode[] = [];

/**
 * Drags out of a tree and drops into it. What is dragged is known at once, before the page draws again; what is drawn
 * follows.
 */
export function useExplorerDrag(options: ExplorerDragOptions): ExplorerDrag {
  const { nodeIndex, onResolveFileDrop, onImportFiles, onMoveNodes } = options;
  // A move needs both the permission and a callback.
  const movesEnabled = options.canMoveNodes && onMoveNodes !== undefined;
  const importEnabled = onImportFiles !== undefined;
  // Resolved files end in a move, so a resolver alone is not enough to take files. With a resolver
  // but no `onImportFiles`, they are accepted only while moves are enabled.
  const fileDropEnabled = importEnabled || (onResolveFileDrop !== undefined && movesEnabled);
  const dragged = useRef<readonly DataNode[]>(NO_NODES);
  // Counts the elements that the drag has entered and not yet left.
  const depth = useRef(0);
  // The number of the latest file drop. Whatever was resolved under an older number is thrown
  // away.
  const lastFileDrop = useRef(0);
  const [draggedNodes, setDraggedNodes] = useState<readonly DataNode[]>(NO_NODES);
  const [dropTarget, setDropTarget] = useState<TreeDropTarget | null>(null);

  // Forgets where the drag hovers, but not what is dragged.
  const clearDropTarget = useCallback(() => {
    depth.current = 0;
    setDropTarget(null);
  }, []);
  const clear = useCallback(() => {
    clearDropTarget();
    dragged.current = NO_NODES;
    setDraggedNodes(NO_NODES);
  }, [clearDropTarget]);

  // An entry missing from the index gets a node made of its own path and name, with the path as
  // its id.
  const resolveEntries = (entries: readonly ExplorerReferenceDragEntry[]): readonly DataNode[] =>
    entries.map(
      ({ path, name, entryType }) =>
        nodeIndex.get(path) ?? { id: path, path, name, type: entryType === 'directory' ? 'folder' : 'file' },
    );
  const isOwnDrag = ({ dataTransfer: { types } }: DragEvent): boolean =>
    dragged.current.length > 0 ||
    types.includes(EXPLORER_TREE_NODE_DRAG_TYPE) ||
    types.includes(EXPLORER_REFERENCE_DRAG_TYPE);

  const startDrag = useStableEventCallback((event: DragEvent, node: DataNode) => {
    event.stopPropagation();
    const { dataTransfer } = event;
    const { selectedPaths, topLevelSelectedNodes, workspaceId, onExportNodes } = options;
    // A drag that starts outside the selection takes its own row alone. With the files a and b
    // selected, starting on a drags both, starting on c drags only c.
    const isGroup = selectedPaths.has(node.path) && topLevelSelectedNodes.length > 0;
    const nodes = isGroup ? topLevelSelectedNodes : [node];
    dataTransfer.effectAllowed = movesEnabled ? 'copyMove' : 'copy';
    dataTransfer.setData(EXPLORER_TREE_NODE_DRAG_TYPE, nodes.map(({ path }) => path).join('\n'));
    // Without a workspace id the reference is left out; the type set above still marks the drag as
    // one from a tree.
    if (workspaceId) {
      dataTransfer.setData(EXPLORER_REFERENCE_DRAG_TYPE, serializeExplorerReferenceDrag(workspaceId, nodes));
    }
    dataTransfer.setData('text/plain', nodes.map(({ name }) => name).join('\n'));
    // Comes before anything is recorded. A host that cancels the event takes the drag over, and
    // `dragged` is not set for it.
    onExportNodes?.(nodes, event);
    if (event.defaultPrevented) return; // the system drags them now
    showDragImage(event, {
      label: getExplorerDisplayName(node).primary,
      icon: event.currentTarget.querySelector('[data-file-kind] > svg'), // folders have none
      count: nodes.length,
    });
    dragged.current = nodes;
    setDraggedNodes(nodes);
    setDropTarget(null);
    // Once its row is scrolled away, nobody else hears of the end.
    event.currentTarget.addEventListener('dragend', clear, { once: true });
  });

  const hover = useStableEventCallback(
    (
      event: DragEvent,
      rowPath: string | null,
      targetFolderPath: string | null,
      mode: TreeDropTarget['mode'],
    ): boolean => {
      const native = resolveEntries(options.resourceDragEntries ?? []);
      const hasFiles = hasDataTransferFiles(event.dataTransfer);
      let valid: boolean;
      let effect: DataTransfer['dropEffect'] = 'move';
      // Has to come before the next branch: entries that the host names, dragged as real files,
      // are to be moved, and would otherwise be taken for files to copy.
      if (native.length > 0 && hasFiles) {
        valid = movesEnabled && isValidMoveTargetForNodes(native, targetFolderPath);
      } else if (fileDropEnabled && hasFiles) {
        // Every target will do here, since what the files are is settled only after the drop.
        valid = true;
        effect = 'copy';
      } else if (movesEnabled && isOwnDrag(event)) {
        // What takes real files along may only be copied by others, and the browser allows nothing else here.
        if (event.dataTransfer.effectAllowed === 'copy') effect = 'copy';
        // What another window drags cannot be read before it is dropped.
        valid = dragged.current.length === 0 || isValidMoveTargetForNodes(dragged.current, targetFolderPath);
      } else return false;
      // The browser permits a drop only where this event is cancelled. That happens for an invalid
      // target too, so that this row answers with 'none' and no outer handler answers for it.
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = valid ? effect : 'none';
      const next = { rowPath, targetFolderPath, mode, valid };
      // This event repeats even while the pointer rests. Keeping the old object spares a render
      // each time.
      setDropTarget((before) => (isSameTarget(before, next) ? before : next));
      return valid;
    },
  );

  const dropFiles = async (files: readonly File[], targetFolderPath: string | null): Promise<void> => {
    lastFileDrop.current += 1;
    const own = lastFileDrop.current;
    const entries = (await onResolveFileDrop?.(files, targetFolderPath)) ?? null;
    // Another drop or the unmount has raised the number during the wait.
    if (own !== lastFileDrop.current) return;
    // Null, also when there is no resolver, means that the files are not known as entries and are
    // imported. A list means a move, and if the target refuses it, nothing is imported instead.
    if (entries === null) {
      await onImportFiles?.(files, targetFolderPath);
      return;
    }
    const nodes = resolveEntries(entries);
    if (movesEnabled && isValidMoveTargetForNodes(nodes, targetFolderPath)) {
      await onMoveNodes(nodes, targetFolderPath);
    }
  };

  const drop = useStableEventCallback((event: DragEvent, targetFolderPath: string | null) => {
    // Read before any waiting, because the data transfer gives nothing more once the event is
    // over.
    const files = getDataTransferFiles(event.dataTransfer);
    if (fileDropEnabled && files.length > 0) {
      event.preventDefault();
      event.stopPropagation();
      clear();
      dropFiles(files, targetFolderPath).catch((error: unknown) => {
        console.error('Unable to complete the file drop:', error);
      });
      return;
    }
    const payload = event.dataTransfer.getData(EXPLORER_REFERENCE_DRAG_TYPE);
    // Only a drag from this tree has its nodes in the ref; for others they are recovered from the
    // payload.
    const nodes =
      dragged.current.length > 0
        ? dragged.current
        : recoverDraggedNodes(payload, options.workspaceId, nodeIndex);
    // The event stays uncancelled here, so an outer handler may still take the drop.
    if (!movesEnabled || nodes.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    clear();
    // `hover` accepts a drag from another window without knowing its nodes, so this is the first
    // real check for it. A refused drop has been cleared and consumed by now.
    if (!isValidMoveTargetForNodes(nodes, targetFolderPath)) return;
    Promise.resolve(onMoveNodes(nodes, targetFolderPath)).catch((error: unknown) => {
      console.error('Unable to move explorer item:', error);
    });
  });

  const controller = useMemo<TreeDragController>(
    () => ({ onNodeDragStart: startDrag, onRowDragOver: hover, onRowDrop: drop }),
    [startDrag, hover, drop],
  );

  useEffect(() => {
    const listeners = new AbortController();
    // Capturing on the window hears these events even though the tree's handlers stop their
    // propagation.
    const listen = { capture: true, signal: listeners.signal };
    addEventListener('dragend', clear, listen);
    // The tree's own handler still needs the list when the event arrives there.
    addEventListener('drop', () => setTimeout(clear), listen);
    addEventListener('keydown', ({ key }) => key === 'Escape' && clear(), listen);
    // Not capturing, or every blur of an element within the page would arrive here as well. The
    // dragged nodes stay, since the drag may come back to this window.
    addEventListener('blur', clearDropTarget, { signal: listeners.signal });
    document.addEventListener('visibilitychange', () => document.hidden && clear(), listen);
    return () => {
      listeners.abort();
      // Makes a file drop that is still being resolved end without a move or an import.
      lastFileDrop.current += 1;
    };
  }, [clear, clearDropTarget]);

  return {
    controller,
    draggedPaths: useMemo(() => new Set(draggedNodes.map(({ path }) => path)), [draggedNodes]),
    dropTarget,
    dropEnabled: movesEnabled || importEnabled,
    onEnterTree: (event) => {
      const accepted =
        (fileDropEnabled && hasDataTransferFiles(event.dataTransfer)) || (movesEnabled && isOwnDrag(event));
      if (accepted) depth.current += 1;
    },
    onLeaveTree: () => {
      // Going from one child to the next enters the new one before it leaves the old, so the count
      // runs 1, 2, 1 and the target stays. The floor absorbs a leave whose enter was not counted.
      depth.current = Math.max(0, depth.current - 1);
      if (depth.current === 0) clearDropTarget();
    },
  };
}

function isSameTarget(one: TreeDropTarget | null, other: TreeDropTarget): boolean {
  return (
    one !== null &&
    one.rowPath === other.rowPath &&
    one.targetFolderPath === other.targetFolderPath &&
    one.mode === other.mode &&
    one.valid === other.valid
  );
}
