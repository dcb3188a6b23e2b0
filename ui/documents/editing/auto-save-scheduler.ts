/** When a document is saved by itself. It knows the time, and nothing of the document. */
export interface DocumentAutoSaveScheduler {
  /** Calls of one task make one save, as soon as the task and the pause are over. */
  schedule(pauseMs: number): void;
  cancel(): void;
  dispose(): void;
}

export function createImmediateAutoSaveScheduler(save: () => void): DocumentAutoSaveScheduler {
  let scheduled: object | null = null;
  let disposed = false;

  function schedule(pauseMs: number): void {
    if (disposed || scheduled) return;
    const own = {};
    scheduled = own;
    const start = (): void => {
      if (scheduled !== own) return; // cancelled
      scheduled = null;
      save();
    };
    if (pauseMs === 0) queueMicrotask(start);
    else setTimeout(start, pauseMs);
  }

  function cancel(): void {
    scheduled = null;
  }

  function dispose(): void {
    disposed = true;
    cancel();
  }

  return Object.freeze({ schedule, cancel, dispose });
}
