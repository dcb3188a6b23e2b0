import { createStateStore } from './state-store.ts';

/**
 * Git replaces many files at once, as when it switches to another branch. Whoever lists them waits until it is done, and
 * then shows all of it together.
 */
export const replacedFiles = createStateStore({ isUnderWay: false, count: 0 });

export function beginReplacingFiles(): () => void {
  replacedFiles.set({ isUnderWay: true });
  return () => replacedFiles.set({ isUnderWay: false, count: replacedFiles.getState().count + 1 });
}
