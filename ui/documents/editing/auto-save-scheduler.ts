/** When a document is saved by itself. It knows the time, and nothing of the document. */
export interface DocumentAutoSaveScheduler {
  /**
   * Calls of one task make one save, as soon as the task is over and `pauseMs` have gone by without another call. Who
   * never pauses is not waited for longer than `LONGEST_WAIT_MS`.
   */
  schedule(pauseMs: number): void;
  cancel(): void;
  dispose(): void;
}

/** So much of the user's work a crash may cost. */
const LONGEST_WAIT_MS = 1000;

export function createImmediateAutoSaveScheduler(save: () => void): DocumentAutoSaveScheduler {
  let scheduled: { readonly latest: number; timer?: ReturnType<typeof setTimeout> } | null = null;
  let disposed = false;

  function schedule(pauseMs: number): void {
    if (disposed || (scheduled && pauseMs === 0)) return;
    const own = scheduled ?? { latest: performance.now() + LONGEST_WAIT_MS };
    scheduled = own;
    const start = (): void => {
      if (scheduled !== own) return; // cancelled
      scheduled = null;
      save();
    };
    clearTimeout(own.timer);
    const longestMs = own.latest - performance.now();
    // The browser hands over keys before all else: while they come faster than the page can follow, no timer ends.
    if (pauseMs === 0 || longestMs <= 0) queueMicrotask(start);
    else own.timer = setTimeout(start, Math.min(pauseMs, longestMs));
  }

  function cancel(): void {
    clearTimeout(scheduled?.timer);
    scheduled = null;
  }

  function dispose(): void {
    disposed = true;
    cancel();
  }

  return Object.freeze({ schedule, cancel, dispose });
}
