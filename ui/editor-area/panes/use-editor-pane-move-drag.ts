/*
 * Lets the user drag a pane by its handle and drop it at an edge of another pane. `prepare` starts
 * taking a picture of the pane, `start` hands that picture and the pane to `useMoveDrag`, and the
 * intent found under the pointer becomes a call of `onMovePane` on the drop. The picture arrives
 * asynchronously, so the drag can begin, and even end, before it is there.
 */
import { useRef, type PointerEvent } from 'react';
import type { PanePreview } from '#shared/windows/window-bridge.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { capturePanePreview } from '../../kit/overlays/native-surfaces.ts';
import { useMoveDrag, type MoveDrag } from '../../kit/panes/use-move-drag.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import {
  closestWorkbenchSplitDropEdge,
  workbenchSplitDefinition,
  type WorkbenchSplitDropEdge,
} from '../../core/split-tree/split-drop-geometry.ts';
import type { EditorWorkbench } from './use-editor-workbench.ts';

export interface EditorPaneDropIntent {
  readonly targetPaneId: string;
  readonly edge: WorkbenchSplitDropEdge;
}

/**
 * The element is kept beside the id because the label is read from it and the mark for styling is
 * set on it.
 */
interface DraggedPane {
  readonly paneId: string;
  readonly pane: HTMLElement;
  readonly picture: Promise<PanePreview | null>;
}

export interface EditorPaneMove {
  readonly drag: MoveDrag<DraggedPane, EditorPaneDropIntent>;
  /** The pointer has come to a handle: the picture that a drag shows is taken before anything moves. */
  readonly prepare: (event: PointerEvent) => void;
  readonly start: (event: PointerEvent<HTMLElement>, paneId: string) => void;
}

/** Drags a pane beside another one. All panes share one such hook. */
export function useEditorPaneMoveDrag(onMovePane: EditorWorkbench['movePane']): EditorPaneMove {
  const { direction: textDirection } = useLocalization();
  // Holds the promise, not the picture, so that a drag can start at once. Until the first
  // `prepare` it yields null, and the drag goes on without a picture.
  const picture = useRef<DraggedPane['picture']>(Promise.resolve(null));
  const drag = useMoveDrag<DraggedPane, EditorPaneDropIntent>({
    kind: 'editor-pane-move',
    labelOf: ({ pane }) => pane.dataset['editorLabel'] ?? '',
    findIntent: (x, y, { paneId }) => findDropIntent(x, y, paneId),
    onDrop({ paneId }, { targetPaneId, edge }) {
      // The edge was found from the pointer's position alone; the text direction comes in only
      // here, where the edge is turned into a direction and a placement.
      const { direction, placement } = workbenchSplitDefinition(edge, textDirection);
      onMovePane(paneId, targetPaneId, direction, placement);
    },
    onBegin({ pane, picture: taking }, sheet) {
      void taking.then((taken) => {
        // If the sheet has already left the page, nothing may be marked: `onFinish` would have run
        // before, and the mark would stay on the pane.
        if (!sheet.isConnected) return;
        if (taken) sheet.append(createPicture(taken));
        pane.dataset['moveSource'] = 'true';
      });
    },
    onFinish({ pane }) {
      delete pane.dataset['moveSource'];
    },
  });
  const prepare = useStableEventCallback(({ currentTarget }: PointerEvent) => {
    // During a drag the picture is not taken again, as the pane is then already marked as moving.
    if (!drag.source) picture.current = capturePanePreview(findPane(currentTarget));
  });
  const start = useStableEventCallback((event: PointerEvent<HTMLElement>, paneId: string) => {
    // Uses whatever `prepare` took last, so `prepare` has to run for the same handle first.
    drag.start(event, { paneId, pane: findPane(event.currentTarget), picture: picture.current });
  });
  return { drag, prepare, start };
}

/**
 * The handle must lie inside an element with `data-editor-pane-id`; the `!` only silences the type
 * check.
 */
function findPane(handle: Element): HTMLElement {
  return handle.closest<HTMLElement>('[data-editor-pane-id]')!;
}

function findDropIntent(x: number, y: number, sourcePaneId: string): EditorPaneDropIntent | null {
  const pane = document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-editor-pane-id]');
  const targetPaneId = pane?.dataset['editorPaneId'];
  // Outside the panes, and over the dragged pane itself, there is no target.
  if (!pane || targetPaneId === undefined || targetPaneId === sourcePaneId) return null;
  return { targetPaneId, edge: closestWorkbenchSplitDropEdge(pane.getBoundingClientRect(), x, y) };
}

function createPicture({ dataUrl, width, height }: PanePreview): HTMLElement {
  return Object.assign(new Image(width, height), { src: dataUrl, alt: '' });
}
