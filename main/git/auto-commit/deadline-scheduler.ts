import type { AutoCommitProgress } from '#shared/git/auto-commit.ts';

/** Finds the moment for work that should disturb nobody. */
export interface DeadlineScheduler {
  readonly progress: AutoCommitProgress;
  /** Null switches it off. What happens meanwhile still counts afterwards. */
  setInterval(minimumIntervalMs: number | null): void;
  /** Something has happened that asks for a run. Called thousands of times in a row. */
  markDirty(): void;
  /** The computer has slept, and the timers with it. */
  wake(): void;
  dispose(): void;
}

/** What the next run waits for: time, something that has happened since this one began, or since it has ended. */
export type NextRun = 'later' | 'after-activity' | 'after-new-activity';

const QUIET_PERIOD_MS = 60_000;

/**
 * Runs once nothing has happened for a minute, and not more often than the interval allows, which counts from the end of
 * the last run, or from what has happened first. `onProgress` hears of each new state and of each new moment.
 */
export function createDeadlineScheduler(
  run: () => Promise<NextRun>,
  onProgress: () => void = () => {},
): DeadlineScheduler {
  let intervalMs: number | null = null;
  let timer: NodeJS.Timeout | null = null;
  let dirtySince: number | null = null;
  let lastActivity = 0;
  let lastRun: number | null = null;
  let progress: AutoCommitProgress = { state: 'off', nextRunAt: null };

  function tell(state: AutoCommitProgress['state'], nextRunAt: number | null = null): void {
    if (state === progress.state && nextRunAt === progress.nextRunAt) return;
    progress = { state, nextRunAt };
    onProgress();
  }

  function schedule(): void {
    if (timer || progress.state === 'running') return;
    if (intervalMs === null) return tell('off');
    if (dirtySince === null) return tell('idle');
    const now = Date.now(); // also goes on while the computer sleeps
    // Where somebody has set the clock back, all of them lie ahead.
    dirtySince = Math.min(dirtySince, now);
    lastActivity = Math.min(lastActivity, now);
    lastRun = lastRun && Math.min(lastRun, now);
    const due = Math.max((lastRun ?? dirtySince) + intervalMs, lastActivity + QUIET_PERIOD_MS);
    if (due <= now) return void start();
    timer = setTimeout(restart, due - now).unref();
    tell('waiting', due);
  }

  /** There may have been more activity meanwhile. */
  function restart(): void {
    if (timer) clearTimeout(timer);
    timer = null;
    schedule();
  }

  async function start(): Promise<void> {
    dirtySince = null;
    tell('running');
    const next = await run();
    lastRun = Date.now();
    if (next === 'later') dirtySince ??= lastRun;
    if (next === 'after-new-activity') dirtySince = null;
    progress = { state: 'idle', nextRunAt: null };
    schedule();
    if (progress.state === 'idle') onProgress();
  }

  function setInterval(minimumIntervalMs: number | null): void {
    intervalMs = minimumIntervalMs;
    restart();
  }

  return Object.freeze({
    get progress() {
      return progress;
    },
    setInterval,
    markDirty() {
      lastActivity = Date.now();
      dirtySince ??= lastActivity;
      schedule();
    },
    wake: restart,
    dispose: () => setInterval(null),
  });
}
