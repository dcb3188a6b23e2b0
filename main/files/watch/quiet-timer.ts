export interface QuietTimer {
  /** Something has happened; the action waits for the quiet after it. */
  touch(): void;
  /** Waits no longer, if something has happened. */
  runNow(): void;
  cancel(): void;
}

/**
 * Runs `action` when nothing has happened for `quietMs`. It waits no longer than `longestMs`, since a program that
 * writes a log is never quiet. Nobody has to wait for it when the application ends.
 */
export function createQuietTimer(action: () => void, quietMs: number, longestMs: number): QuietTimer {
  let timer: NodeJS.Timeout | null = null;
  let lastMoment = 0;

  function touch(): void {
    const now = performance.now();
    if (timer === null) {
      lastMoment = now + longestMs;
      timer = setTimeout(run, quietMs).unref();
    } else if (now + quietMs <= lastMoment) {
      timer.refresh();
    }
  }

  function run(): void {
    timer = null;
    action();
  }

  function runNow(): void {
    if (timer === null) return;
    clearTimeout(timer);
    run();
  }

  function cancel(): void {
    if (timer !== null) clearTimeout(timer);
    timer = null;
  }

  return Object.freeze({ touch, runNow, cancel });
}
