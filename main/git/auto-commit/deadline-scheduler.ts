/** Finds the moment for work that should disturb nobody. */
export interface DeadlineScheduler {
  /** Null switches it off. What happens meanwhile still counts afterwards. */
  setInterval(minimumIntervalMs: number | null): void;
  /** Something has happened that asks for a run. Called thousands of times in a row. */
  markDirty(): void;
  dispose(): void;
}

/** What the next run waits for: time, something that has happened since this one began, or since it has ended. */
export type NextRun = 'later' | 'after-activity' | 'after-new-activity';

const QUIET_PERIOD_MS = 60_000;

/**
 * Runs once nothing has happened for a minute, and not more often than the interval allows, which counts from the end of
 * the last run, or from what has happened first.
 */
export function createDeadlineScheduler(run: () => Promise<NextRun>): DeadlineScheduler {
  let intervalMs: number | null = null;
  let timer: NodeJS.Timeout | null = null;
  let isRunning = false;
  let dirtySince: number | null = null;
  let lastActivity = 0;
  let lastRun: number | null = null;

  function schedule(): void {
    if (timer || isRunning || intervalMs === null || dirtySince === null) return;
    const due = Math.max((lastRun ?? dirtySince) + intervalMs, lastActivity + QUIET_PERIOD_MS);
    const wait = due - performance.now();
    if (wait <= 0) return void start();
    timer = setTimeout(() => {
      timer = null;
      schedule(); // there may have been more activity meanwhile
    }, Math.ceil(wait)).unref();
  }

  async function start(): Promise<void> {
    isRunning = true;
    dirtySince = null;
    const next = await run();
    isRunning = false;
    lastRun = performance.now();
    if (next === 'later') dirtySince ??= lastRun;
    if (next === 'after-new-activity') dirtySince = null;
    schedule();
  }

  function setInterval(minimumIntervalMs: number | null): void {
    intervalMs = minimumIntervalMs;
    if (timer) clearTimeout(timer);
    timer = null;
    schedule();
  }

  return Object.freeze({
    setInterval,
    markDirty() {
      lastActivity = performance.now();
      dirtySince ??= lastActivity;
      schedule();
    },
    dispose: () => setInterval(null),
  });
}
