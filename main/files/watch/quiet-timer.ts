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
  let firstTouch = 0;
  let lastTouch = 0;

  /** May be called thousands of times at once, so it leaves the timer alone. */
  function touch(): void {
    lastTouch = performance.now();
    if (timer !== null) return;
    firstTouch = lastTouch;
    wait(quietMs);
  }

  function wait(ms: number): void {
    timer = setTimeout(runWhenQuiet, ms).unref();
  }

  function runWhenQuiet(): void {
    const left = Math.min(lastTouch + quietMs, firstTouch + longestMs) - performance.now();
    if (left >= 1) wait(left);
    else run();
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
