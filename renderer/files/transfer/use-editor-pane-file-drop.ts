/*
 * Lets one file be dropped at an edge of an editor pane and opens it there in a split. `begin`
 * takes hold of the native surfaces and marks the body, `over` and `leave` keep track of the pane
 * and edge aimed at, and `drop` lets go of everything before it claims the files and opens the
 * document. The release function in the ref is the shared state: it is set exactly while the
 * surfaces are held, which makes both `begin` and `finish` harmless to repeat.
 */
import { useEffect, useRef, useState, type DragEvent } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { ResourceDrag, ResourceTransferBridge } from '#shared/files/resource-transfer-bridge.ts';
import type { EditorPaneFileDrop } from '#ui/editor-area/panes/editor-pane.tsx';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import {
  classifyReferenceDataTransfer,
  EXPLORER_REFERENCE_DRAG_TYPE,
  EXPLORER_TREE_NODE_DRAG_TYPE,
  type ExplorerReferenceDragEntry,
} from '#ui/explorer/tree/explorer-reference-drag.ts';
import {
  acquireNativeSurfaceDragLease,
  acquireNativeSurfaceOcclusion,
  createNativeSurfaceLeaseId,
} from '#ui/kit/overlays/native-surfaces.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';
import {
  closestWorkbenchSplitDropEdge,
  workbenchSplitDefinition,
} from '#ui/core/split-tree/split-drop-geometry.ts';
import { useInteractionFinish } from '#ui/kit/hooks/use-interaction-finish.ts';
import { usePassingState } from '#ui/kit/hooks/use-passing-state.ts';
import { createDocumentNode } from '#ui/core/document-node.ts';
import { claimDroppedFiles } from './dropped-files.ts';

const FILE_DROP_SESSION_SCOPE = 'explorer-file-drop';
const DRAG_CLASS = 'has-dragged-entries';

/** Opens a file of the explorer beside a document, where it is dropped. */
export function useEditorPaneFileDrop(
  desktop: ResourceTransferBridge,
  native: ResourceDrag | null,
  workspaceId: string,
  onOpenAtPaneEdge: EditorWorkbench['openDocumentAtPaneEdge'],
): EditorPaneFileDrop & { readonly begin: () => void } {
  const { direction: textDirection } = useLocalization();
  const [dropIntent, setDropIntent] = useState<EditorPaneFileDrop['dropIntent']>(null);
  const [dropFailed, setDropFailed] = usePassingState(false);
  const release = useRef<(() => void) | null>(null);
  // False for a folder or for several entries, so such a drag of the system neither takes the
  // surfaces nor is accepted by a pane.
  const isNativeFile = native !== null && isOneFile(native.entries);

  /** Where native views or frames cover the page, it would get no pointer events during the drag. */
  const begin = useStableEventCallback(() => {
    if (release.current) return;
    const id = createNativeSurfaceLeaseId(FILE_DROP_SESSION_SCOPE);
    const nativeLease = acquireNativeSurfaceDragLease(FILE_DROP_SESSION_SCOPE, id);
    const releaseOcclusion = acquireNativeSurfaceOcclusion();
    document.body.classList.add(DRAG_CLASS);
    release.current = () => {
      document.body.classList.remove(DRAG_CLASS);
      nativeLease.release();
      releaseOcclusion();
    };
  });
  // The ref is emptied before the release runs, so a second call finds null, releases nothing and
  // returns false.
  const finish = useStableEventCallback((): boolean => {
    const held = release.current;
    release.current = null;
    held?.();
    setDropIntent(null);
    return held !== null;
  });
  useInteractionFinish({ finish, includeHtmlDragEvents: true });
  // A drag of the system may start outside this page, where nothing calls `begin`. The dependency
  // is a boolean, so a new `native` object that is also one file does not release and take the
  // surfaces again.
  useEffect(() => {
    if (!isNativeFile) return;
    begin();
    return () => void finish();
  }, [isNativeFile, begin, finish]);

  // During a drag the browser reveals the types but not the data. For explorer entries the check
  // for a single file therefore has to wait until the drop.
  const accepts = ({ dataTransfer }: DragEvent): boolean =>
    carriesEntries(dataTransfer) || (isNativeFile && dataTransfer.types.includes('Files'));
  const edgeAt = ({ currentTarget, clientX, clientY }: DragEvent) =>
    closestWorkbenchSplitDropEdge(currentTarget.getBoundingClientRect(), clientX, clientY);

  const over = useStableEventCallback((event: DragEvent, paneId: string) => {
    if (!accepts(event)) return;
    // Without this the browser would refuse the drop on the pane.
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = 'copy';
    begin();
    const edge = edgeAt(event);
    // `dragover` fires continually. Returning the same object while pane and edge are unchanged
    // spares a render each time.
    setDropIntent((last) =>
      last?.targetPaneId === paneId && last.edge === edge ? last : { targetPaneId: paneId, edge },
    );
  });
  const leave = useStableEventCallback(({ currentTarget, relatedTarget }: DragEvent, paneId: string) => {
    // The pointer has only moved to a child of the pane.
    if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return;
    // The next pane may already have set its own intent, which must survive a late leave of this
    // one.
    setDropIntent((last) => (last?.targetPaneId === paneId ? null : last));
  });
  const drop = useStableEventCallback((event: DragEvent, paneId: string) => {
    if (!accepts(event)) return;
    event.preventDefault();
    event.stopPropagation();
    // Edge and transfer are read before anything asynchronous: `currentTarget` is set only while
    // the event is handled, and the dragged data can be read only during it.
    const { direction, placement } = workbenchSplitDefinition(edgeAt(event), textDirection);
    const dropped = classifyReferenceDataTransfer(event.dataTransfer);
    finish();
    setDropFailed(false);
    claimDroppedFiles(desktop, dropped, 'editor-open')
      .then((source) => {
        // `claimDroppedFiles` gives null as the workspace for entries it has claimed. Entries that
        // name another workspace are turned away.
        const isOwn = source.kind === 'workspace-entries' && [null, workspaceId].includes(source.workspaceId);
        // The throw leads to the `catch` below, as a failed claim does. Two files dropped
        // together, for example, open nothing and set `dropFailed`.
        if (!isOwn || !isOneFile(source.entries)) throw new Error('An Editor drop requires one file.');
        const { path, name } = source.entries[0]!;
        onOpenAtPaneEdge(createDocumentNode(path, name), paneId, direction, placement);
      })
      .catch(() => setDropFailed(true));
  });

  return { dropIntent, dropFailed, begin, over, leave, drop };
}

function carriesEntries({ types }: DataTransfer): boolean {
  return types.includes(EXPLORER_REFERENCE_DRAG_TYPE) || types.includes(EXPLORER_TREE_NODE_DRAG_TYPE);
}

function isOneFile(entries: readonly ExplorerReferenceDragEntry[]): boolean {
  return entries.length === 1 && entries[0]!.entryType === 'file';
}
