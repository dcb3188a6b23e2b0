/*
 * Turns the browser's drag events into a move of one step before or after another. The start keeps
 * the step's id in state, moving over the rows works out the target, and the drop gives both ids
 * and the side to the caller's `move`. The drop reads its own event afresh, so it goes by where
 * the pointer is then, not by the target last stored.
 */
import { useState, type DragEvent } from 'react';
import type { StepDropPosition } from './flow-edits.ts';

const STEP_DRAG_MIME_TYPE = 'application/x-marroflow-step-id';

interface DropTarget {
  readonly stepId: string;
  readonly position: StepDropPosition;
}

/** Lets people drag the steps in an element by their grips. Whatever else they drag goes where the browser puts it. */
export function useStepDrag(move: (stepId: string, targetId: string, position: StepDropPosition) => void) {
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [target, setTarget] = useState<DropTarget | null>(null);

  /** Undefined for what is no step of this flow; null where the step lies already. */
  function findTarget(event: DragEvent): DropTarget | null | undefined {
    // A step dragged out of another flow carries the same type, but leaves `draggedId` null here.
    if (draggedId === null || !event.dataTransfer.types.includes(STEP_DRAG_MIME_TYPE)) return undefined;
    const row = findRow(event);
    if (!row || row.dataset['stepId'] === draggedId) return null;
    const { top, height } = row.getBoundingClientRect();
    // In a row with top 100 and height 40, a pointer at 119 gives 'before', one at 120 'after'.
    const position = event.clientY < top + height / 2 ? 'before' : 'after';
    return { stepId: row.dataset['stepId']!, position };
  }

  function end(): void {
    setDraggedId(null);
    setTarget(null);
  }

  function follow(event: DragEvent): void {
    const next = findTarget(event);
    if (next === undefined) return;
    // Without this the browser refuses the place and sends no drop. It is called for null too, so
    // a step let go over itself simply ends the drag.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    // The event repeats while the pointer rests, and each reading makes a new object, so the
    // fields are compared to avoid needless renders.
    if (next?.stepId !== target?.stepId || next?.position !== target?.position) setTarget(next);
  }

  return {
    draggedId,
    target,
    handlers: {
      onDragStart(event: DragEvent) {
        const grip = (event.target as Partial<Element>).closest?.('.flow-grip');
        const stepId = grip && findRow(event)?.dataset['stepId'];
        if (!stepId) return; // a selected text
        event.dataTransfer.effectAllowed = 'move';
        event.dataTransfer.setData(STEP_DRAG_MIME_TYPE, stepId);
        event.dataTransfer.setDragImage(grip, 12, 12);
        setDraggedId(stepId);
      },
      onDragEnter: follow,
      onDragOver: follow,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        // Leaving one child for another bubbles up here as well. Outside the window
        // `relatedTarget` is null, which counts as not contained.
        if (!currentTarget.contains(relatedTarget as Node | null)) setTarget(null);
      },
      onDrop(event: DragEvent) {
        const reached = findTarget(event);
        if (reached === undefined) return;
        event.preventDefault();
        // `draggedId` can't be null here: `findTarget` would have given undefined.
        if (reached) move(draggedId!, reached.stepId, reached.position);
        end();
      },
      onDragEnd: end,
    },
  };
}

function findRow({ target }: DragEvent): HTMLElement | null | undefined {
  // A text node has no `closest`, so the search starts at its parent.
  const element = target instanceof Element ? target : (target as Node).parentElement;
  return element?.closest<HTMLElement>('.flow-step');
}
