import { cancelled } from './task-errors.ts';

let holds = 0;
let generation = 0;
const listeners = new Set<() => void>();

/** While it is held, no editor may allocate anything: the window is about to let all its documents go. */
export function holdEditorRuntimeAdmission(): () => void {
  holds += 1;
  let released = false;
  return () => {
    if (released) return;
    released = true;
    holds -= 1;
    if (holds > 0) return;
    generation += 1;
    for (const listener of listeners) listener();
  };
}

/** Asked at the moment of the allocation, not when the work for it began. */
export function isEditorRuntimeAdmitted(): boolean {
  return holds === 0;
}

export function assertEditorRuntimeAdmission(): void {
  if (!isEditorRuntimeAdmitted()) throw cancelled('The editor window is closing.');
}

/** Another one means that what was refused can be tried again. */
export function getEditorRuntimeGeneration(): number {
  return generation;
}

export function subscribeEditorRuntimeGeneration(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
