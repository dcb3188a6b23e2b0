import { createStateStore } from '#ui/core/state-store.ts';

/** The document that the window shows now, for what stands beside the documents. */
export const activeDocument = createStateStore<{
  readonly rootPath: string | null;
  /** Inside the folder. */
  readonly path: string | null;
}>({ rootPath: null, path: null });
