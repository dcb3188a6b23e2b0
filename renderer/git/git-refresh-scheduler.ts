/*
 * Turns requests from changes, focus, retries and people into reads of the repository status.
 * `request` starts a read, delays it, or marks the state as dirty while a read of the same folder
 * runs; `settle` then publishes or drops the answer and lets `drain` start what was left waiting.
 * Three timers serve debouncing, retries and a window without focus. The epoch tells one choice of
 * folder from another, and the generation orders answers within it. A caller sets the root path
 * first, since requests without one are ignored.
 */
import { isRecent } from '#shared/is-recent.ts';
import type { GitRefreshReason } from './refresh-reason.ts';

type GitRefreshPriority = 'immediate' | 'debounced';

interface GitRefreshMeta {
  /**
   * Starts again from 0 for another folder, so it identifies a read only together with
   * `rootEpoch`.
   */
  readonly generation: number;
  readonly reason: GitRefreshReason;
  readonly durationMs: number;
  readonly rootPath: string;
  readonly rootEpoch: number;
}

interface GitRefreshLogEvent extends Omit<GitRefreshMeta, 'durationMs'> {
  readonly type: 'refresh-start' | 'refresh-success' | 'refresh-error' | 'refresh-discarded';
  readonly durationMs?: number;
}

/** Times are in milliseconds. */
interface GitRefreshSchedulerOptions<Status> {
  /** How long it has to be quiet before a debounced read. */
  readonly debounceMs?: number;
  /** A program that never stops writing must not keep the list from being read. */
  readonly longestDebounceMs?: number;
  /** How old a status may be when the window gets the focus. */
  readonly focusStaleMs?: number;
  /** A window beside the one in which somebody works is still looked at, but not read after every letter. */
  readonly besideMs?: number;
  readonly isVisible?: () => boolean;
  readonly retryInitialMs?: number;
  readonly retryMaxMs?: number;
  /**
   * The signal is aborted once the answer is no longer wanted. A promise that settles all the same
   * does no harm to the order, because its answer is dropped.
   */
  readonly readStatus: (generation: number, rootPath: string, signal: AbortSignal) => Promise<Status>;
  readonly onSnapshot: (snapshot: Status, meta: GitRefreshMeta) => void;
  readonly onError?: (error: unknown, meta: GitRefreshMeta) => void;
  readonly onLoadingChange?: (loading: boolean, generation: number, rootEpoch: number) => void;
  readonly onLog?: (event: GitRefreshLogEvent) => void;
}

/** Taken before a change begins: its answer counts only while the window still shows the same folder. */
interface GitRootToken {
  readonly rootPath: string | null;
  /**
   * Rises with each change of folder, so a token from before going to another folder and back does
   * not match, although the path does.
   */
  readonly rootEpoch: number;
}

interface GitRefreshSchedulerState extends GitRootToken {
  readonly requestedGeneration: number;
  readonly appliedGeneration: number;
  readonly inFlight: boolean;
  /** Also those whose answer nobody waits for any more. */
  readonly physicalInFlight: number;
  /**
   * Something was asked for that no read has been started for yet, because one is running or the
   * window lacks the focus.
   */
  readonly dirty: boolean;
  readonly queuedPriority: GitRefreshPriority | null;
  readonly lastSuccessfulAt: number | null;
  readonly focused: boolean;
  readonly lastError: unknown;
  readonly lastReason: GitRefreshReason | null;
}

interface Read {
  readonly abort: AbortController;
  readonly epoch: number;
  readonly generation: number;
  readonly rootPath: string;
  /**
   * Goes from true to false when the read is abandoned, and never back.
   */
  publishable: boolean;
}

const UNSPECIFIED: GitRefreshReason = {
  cause: 'repository',
  source: 'external',
  detail: 'unspecified-invalidation',
};

/**
 * Decides when the status of the window's repository is read again. One read runs at a time; what is asked for meanwhile
 * leads to one more. An answer that something newer has overtaken is dropped, so that the list never goes back in time.
 */
export function createGitRefreshScheduler<Status>({
  debounceMs = 250,
  longestDebounceMs = 2000,
  focusStaleMs = 5000,
  besideMs = 3000,
  isVisible = () => false,
  retryInitialMs = 250,
  retryMaxMs = 30_000,
  readStatus,
  onSnapshot,
  onError,
  onLoadingChange,
  onLog,
}: GitRefreshSchedulerOptions<Status>) {
  let rootPath: string | null = null;
  let rootEpoch = 0;
  let requestedGeneration = 0;
  let appliedGeneration = 0;
  let reads: readonly Read[] = [];
  let dirty = false;
  let queuedPriority: GitRefreshPriority | null = null;
  let lastSuccessfulAt: number | null = null;
  let focused = true;
  let lastError: unknown = null;
  let lastReason: GitRefreshReason | null = null;
  let retryDelay = retryInitialMs;
  let debounceTimer: ReturnType<typeof setTimeout> | undefined;
  // When the current run of debounced requests began. It stays while the timer is restarted, so
  // that the longest wait counts from the first request.
  let debouncedSince: number | null = null;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let besideTimer: ReturnType<typeof setTimeout> | undefined;

  const isCurrent = (read: Read): boolean => read.epoch === rootEpoch && read.rootPath === rootPath;

  function enqueue(priority: GitRefreshPriority): void {
    // A waiting immediate request is not lowered by a debounced one that comes after it.
    queuedPriority = queuedPriority === 'immediate' ? 'immediate' : priority;
  }

  function defer(priority: GitRefreshPriority): void {
    dirty = true;
    enqueue(priority);
    if (focused) return;
    // Not restarted by further changes, so steady writing cannot put the read off. Visibility is
    // asked for only when the time is up.
    besideTimer ??= setTimeout(() => {
      besideTimer = undefined;
      if (dirty && isVisible()) request('immediate', lastReason ?? { ...UNSPECIFIED, detail: 'beside' });
    }, besideMs);
  }

  function clearTimers(): void {
    debouncedSince = null;
    clearTimeout(debounceTimer);
    clearTimeout(retryTimer);
    clearTimeout(besideTimer);
    debounceTimer = undefined;
    retryTimer = undefined;
    besideTimer = undefined;
  }

  function abandonReads(): void {
    for (const read of reads) {
      // Aborting alone is not enough: a read may ignore the signal and still answer.
      read.publishable = false;
      read.abort.abort();
    }
  }

  function request(priority: GitRefreshPriority, reason: GitRefreshReason): void {
    if (rootPath === null) return;
    // Kept even if the request has to wait, so the read that follows carries the latest reason.
    lastReason = reason;
    // An immediate request gets through without the focus, but even that one waits for a running
    // read of this folder.
    if ((!focused && priority === 'debounced') || reads.some(isCurrent)) {
      defer(priority);
      return;
    }
    clearTimeout(debounceTimer);
    debounceTimer = undefined;
    if (priority === 'immediate') {
      start(reason);
      return;
    }
    enqueue(priority);
    debouncedSince ??= performance.now();
    // With the defaults and a change every 100 ms from 0 on, the change at 1900 has only 100 ms
    // left, so the read starts at 2000 instead of 2150.
    const longest = Math.max(0, debouncedSince + longestDebounceMs - performance.now());
    debounceTimer = setTimeout(
      () => {
        debounceTimer = undefined;
        // The focus may have gone while the timer ran. The request is then kept for later instead
        // of being lost.
        if (focused) start(lastReason ?? { ...UNSPECIFIED, detail: 'debounced-refresh' });
        else defer('debounced');
      },
      Math.min(debounceMs, longest),
    );
  }

  function start(reason: GitRefreshReason): void {
    if (rootPath === null) return;
    requestedGeneration += 1;
    const read: Read = {
      abort: new AbortController(),
      epoch: rootEpoch,
      generation: requestedGeneration,
      rootPath,
      publishable: true,
    };
    reads = [...reads, read];
    // Cleared before git is asked, so that a change during the read marks the state again and gets
    // a read of its own.
    dirty = false;
    debouncedSince = null;
    queuedPriority = null;
    lastReason = reason;
    lastError = null;
    clearTimeout(retryTimer);
    retryTimer = undefined;
    onLoadingChange?.(true, read.generation, rootEpoch);
    const startedAt = performance.now();
    const meta = { generation: read.generation, reason, rootPath, rootEpoch };
    onLog?.({ type: 'refresh-start', ...meta });
    const finished = () => ({ ...meta, durationMs: performance.now() - startedAt });
    readStatus(read.generation, rootPath, read.abort.signal).then(
      (snapshot) => settle(read, finished(), () => publish(snapshot, finished())),
      (error: unknown) => settle(read, finished(), () => fail(error, finished())),
    );
  }

  function settle(read: Read, meta: GitRefreshMeta, apply: () => void): void {
    // Has to come before `drain`, which starts nothing as long as a read of this folder is in the
    // list.
    reads = reads.filter((other) => other !== read);
    const counts = isCurrent(read) && read.publishable;
    // The answer of a change raises `appliedGeneration`, so a read begun earlier has a lower
    // number and cannot replace it.
    if (counts && read.generation >= appliedGeneration) apply();
    else onLog?.({ type: 'refresh-discarded', ...meta });
    if (counts) onLoadingChange?.(false, read.generation, read.epoch);
    // Also runs after a failure. If a change is waiting, its read starts at once, and `start`
    // cancels the retry that was just planned.
    drain();
  }

  function publish(snapshot: Status, meta: GitRefreshMeta): void {
    appliedGeneration = meta.generation;
    lastSuccessfulAt = Date.now();
    lastError = null;
    retryDelay = retryInitialMs;
    onLog?.({ type: 'refresh-success', ...meta });
    onSnapshot(snapshot, meta);
  }

  function fail(error: unknown, meta: GitRefreshMeta): void {
    lastError = error;
    onLog?.({ type: 'refresh-error', ...meta });
    onError?.(error, meta);
    retryLater(meta.reason);
  }

  function retryLater(reason: GitRefreshReason): void {
    if (!focused || retryTimer !== undefined) return; // the focus leads to a read as well
    const delay = retryDelay;
    // The current delay is used and the next one stored: a first failure waits 250 ms and leaves
    // 500 for the second.
    retryDelay = Math.min(2 * retryDelay, retryMaxMs);
    retryTimer = setTimeout(() => {
      retryTimer = undefined;
      if (focused) {
        request('immediate', { ...reason, source: 'retry', attempt: (reason.attempt ?? 0) + 1 });
      } else defer('immediate');
    }, delay);
  }

  /** What was asked for during a read follows at once. */
  function drain(): void {
    if (!dirty || reads.some(isCurrent)) return;
    // Without the focus a debounced request stays dirty until the focus returns or the timer for a
    // visible window runs out.
    if (!focused && queuedPriority !== 'immediate') return;
    start(lastReason ?? { ...UNSPECIFIED, detail: 'trailing-refresh' });
  }

  /** Reads nothing yet. */
  function setRootPath(next: string | null): void {
    if (next === rootPath) return;
    clearTimers();
    // From here on no running read is current, so a read of the new folder need not wait for the
    // old ones to settle.
    rootEpoch += 1;
    rootPath = next;
    requestedGeneration = 0;
    appliedGeneration = 0;
    abandonReads();
    dirty = false;
    queuedPriority = null;
    lastSuccessfulAt = null;
    lastError = null;
    lastReason = null;
    retryDelay = retryInitialMs;
  }

  return Object.freeze({
    setRootPath,

    setFocused(next: boolean): void {
      const isRegained = next && !focused;
      focused = next;
      // Only the step from unfocused to focused counts; being told of the same focus twice reads
      // nothing.
      if (!isRegained) return;
      const isStale = lastSuccessfulAt === null || !isRecent(lastSuccessfulAt, focusStaleMs);
      // A failure leads to a read even if the last good status is fresh, since no retry is planned
      // without the focus.
      if (!dirty && !isStale && lastError === null) return;
      const detail = lastError === null ? 'focus-stale' : 'focus-error';
      const occasion: GitRefreshReason = { cause: 'repository', source: 'focus', detail };
      request('immediate', dirty && lastReason ? lastReason : occasion);
    },

    invalidate({
      priority = 'debounced',
      reason = UNSPECIFIED,
    }: { readonly priority?: GitRefreshPriority; readonly reason?: GitRefreshReason } = {}): void {
      request(priority, reason);
    },

    refreshNow(reason: GitRefreshReason = { cause: 'repository', source: 'manual', detail: 'manual' }): void {
      request('immediate', reason);
    },

    /** Publishes the status that a change has answered with. False when it is not about this folder any more. */
    applyMutationSnapshot(
      snapshot: Status,
      token: GitRootToken,
      reason: GitRefreshReason = { cause: 'repository', source: 'mutation', detail: 'mutation' },
    ): boolean {
      if (rootPath === null) return false;
      if (token.rootPath !== rootPath || token.rootEpoch !== rootEpoch) return false;
      // Somebody may have written a file after git had looked at it for this answer.
      const mayBeBehind = dirty || debounceTimer !== undefined || reads.some(isCurrent);
      // Must follow the check above, because it clears the very timer that the check looks at.
      clearTimers();
      // The answer takes a generation of its own, as if it were a read that is newer than those
      // still running.
      requestedGeneration += 1;
      appliedGeneration = requestedGeneration;
      abandonReads();
      dirty = false;
      queuedPriority = null;
      lastSuccessfulAt = Date.now();
      lastError = null;
      lastReason = reason;
      retryDelay = retryInitialMs;
      onSnapshot(snapshot, {
        generation: appliedGeneration,
        reason,
        durationMs: 0,
        rootPath,
        rootEpoch,
      });
      onLoadingChange?.(false, appliedGeneration, rootEpoch);
      // An abandoned read stays in the list until it settles. In that case the request waits as
      // dirty, and `drain` starts it afterwards.
      if (mayBeBehind) request('debounced', reason);
      return true;
    },

    getState: (): GitRefreshSchedulerState => ({
      rootPath,
      rootEpoch,
      requestedGeneration,
      appliedGeneration,
      inFlight: reads.some((read) => isCurrent(read) && read.publishable),
      physicalInFlight: reads.length,
      dirty,
      queuedPriority,
      lastSuccessfulAt,
      focused,
      lastError,
      lastReason,
    }),

    /** Nothing runs without a folder, and no answer counts. */
    dispose: () => setRootPath(null),
  });
}
