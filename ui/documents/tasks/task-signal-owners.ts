import type { EditorTaskOwner } from './editor-task-scheduler.ts';

const owners = new WeakMap<AbortSignal, EditorTaskOwner>();

/** Functions that are given only the signal find its owner too. */
export function bindEditorTaskSignal(signal: AbortSignal, owner: EditorTaskOwner): void {
  owners.set(signal, owner);
}

export function getEditorTaskSignalOwner(signal?: AbortSignal): EditorTaskOwner | undefined {
  return signal && owners.get(signal);
}
