import { BoundedNumberSamples } from './bounded-number-samples.ts';

/*
 * How long it takes from the choice of a file until its preview is ready, stage by stage, and what keeps the page busy
 * meanwhile. The page has one tracker, which test drivers read too. Measuring never disturbs what is measured: calls
 * are cheap, never fail, and memory is bounded.
 */

/** In the order of a normal opening. */
const STAGES = [
  'file_select',
  'preview_shell_committed',
  'content_ready',
  'editor_base_ready',
  'markdown_language_ready',
  'preview_ready',
] as const;
export type RendererPerformanceStage = (typeof STAGES)[number];
type LaterStage = Exclude<RendererPerformanceStage, 'file_select'>;

/** The opening of one file. */
export interface RendererPerformanceTrace {
  readonly id: string;
  readonly documentId: string;
  readonly startedAt: number;
  readonly status: 'active' | 'cancelled' | 'complete';
  /** Milliseconds since the file was chosen. */
  readonly stages: Readonly<Partial<Record<RendererPerformanceStage, number>>>;
}

/** All in milliseconds. */
interface DurationStatistics {
  readonly samples: number;
  readonly p50: number;
  readonly p95: number;
  readonly max: number;
}

export interface LongTask {
  readonly startTime: number;
  readonly duration: number;
}

export interface RendererPerformanceSummary {
  readonly generatedAt: string;
  readonly userAgent: string;
  readonly completedSamples: number;
  /** Stages that came for a file which was no longer being opened. */
  readonly staleCommitCount: number;
  readonly longTasks: {
    readonly count: number;
    readonly over50ms: number;
    readonly maxDuration: number;
    readonly entries: readonly LongTask[];
  };
  readonly inputTransactions: DurationStatistics;
  readonly operations: Readonly<Record<string, DurationStatistics>>;
  /** Of completed openings only. */
  readonly stages: Readonly<Partial<Record<RendererPerformanceStage, DurationStatistics>>>;
  readonly traces: readonly RendererPerformanceTrace[];
}

const MAX_RETAINED_TRACES = 240;
/** The browser needs a kilobyte for each; its own tools have recorded them when they came. */
const MAX_TRACES_ON_TIMELINE = 10;
const MAX_RETAINED_LONG_TASKS = 240;
const MAX_RETAINED_METRIC_SAMPLES = 512;
const MAX_RETAINED_OPERATION_NAMES = 64;

const GLOBAL_TRACKER_KEY = '__MARROVEK_RENDERER_PERFORMANCE__';
const ENTRY_PREFIX = 'marrovek-renderer:';
const STAGE_EVENT = 'marrovek:renderer-performance';

type OwnTrace = {
  -readonly [Field in keyof RendererPerformanceTrace]: RendererPerformanceTrace[Field];
};

export class RendererPerformanceTracker {
  #sequence = 0;
  #active: OwnTrace | null = null;
  readonly #traces = new Map<string, OwnTrace>();
  readonly #inputTransactions = new BoundedNumberSamples(MAX_RETAINED_METRIC_SAMPLES);
  readonly #operations = new Map<string, BoundedNumberSamples>();
  #staleCommitCount = 0;
  #longTasks = noLongTasks();
  #measuringSince = performance.now();
  readonly #observer = observeLongTasks((task) => this.#addLongTask(task));

  /** Starts a trace, which ends the one before, and returns its id. */
  beginFileSelection(documentId: string): string {
    if (this.#active) this.cancel(this.#active.id);
    this.#sequence += 1;
    const id = `file-open:${this.#sequence}`;
    const trace: OwnTrace = { id, documentId, startedAt: performance.now(), status: 'active', stages: {} };
    this.#active = trace;
    this.#traces.set(id, trace);
    dropOldest(this.#traces, MAX_RETAINED_TRACES);
    const old = [...this.#traces.values()].at(-1 - MAX_TRACES_ON_TIMELINE);
    if (old) clearTimeline(old);
    record(trace, 'file_select', 0);
    return id;
  }

  /** The first time counts. False when the trace had already ended without this stage. */
  mark(traceId: string, stage: LaterStage): boolean {
    const trace = this.#traces.get(traceId);
    if (trace && trace.status !== 'cancelled' && trace.stages[stage] !== undefined) return true;
    if (trace?.status !== 'active') {
      this.#staleCommitCount += 1;
      return false;
    }
    if (stage === 'preview_ready') {
      trace.status = 'complete';
      this.#active = null;
    }
    record(trace, stage, Math.max(0, performance.now() - trace.startedAt));
    return true;
  }

  markActiveDocument(documentId: string, stage: LaterStage): boolean {
    if (!this.#active) return false;
    if (this.#active.documentId === documentId) return this.mark(this.#active.id, stage);
    this.#staleCommitCount += 1;
    return false;
  }

  cancel(traceId: string): void {
    if (this.#active?.id !== traceId) return;
    this.#active.status = 'cancelled';
    this.#active = null;
  }

  recordStaleCommit(): void {
    this.#staleCommitCount += 1;
  }

  /** How long it took to apply an edit of the user. */
  recordInputTransaction(duration: number): void {
    if (isDuration(duration)) this.#inputTransactions.push(duration);
  }

  recordOperation(name: string, duration: number): void {
    if (!isDuration(duration)) return;
    const samples = this.#operations.get(name) ?? new BoundedNumberSamples(MAX_RETAINED_METRIC_SAMPLES);
    samples.push(duration);
    this.#operations.set(name, samples);
    dropOldest(this.#operations, MAX_RETAINED_OPERATION_NAMES);
  }

  reset(): void {
    this.#sequence = 0;
    this.#active = null;
    this.#traces.clear();
    this.#inputTransactions.clear();
    this.#operations.clear();
    this.#staleCommitCount = 0;
    this.#longTasks = noLongTasks();
    this.#measuringSince = performance.now();
    for (const { entryType, name } of performance.getEntries()) {
      if (!name.startsWith(ENTRY_PREFIX)) continue;
      if (entryType === 'mark') performance.clearMarks(name);
      if (entryType === 'measure') performance.clearMeasures(name);
    }
  }

  getSummary(): RendererPerformanceSummary {
    const traces = [...this.#traces.values()].map((trace) => ({ ...trace }));
    const completed = traces.filter(({ status }) => status === 'complete');
    const stages = STAGES.slice(1).flatMap((stage) => {
      const durations = completed.flatMap((trace) => trace.stages[stage] ?? []);
      return durations.length > 0 ? [[stage, summarize(durations)]] : [];
    });
    const operations = [...this.#operations].map(([name, samples]) => [name, summarize(samples.values())]);
    return {
      generatedAt: new Date().toISOString(),
      userAgent: navigator.userAgent,
      completedSamples: completed.length,
      staleCommitCount: this.#staleCommitCount,
      longTasks: { ...this.#longTasks, entries: [...this.#longTasks.entries] },
      inputTransactions: summarize(this.#inputTransactions.values()),
      operations: Object.fromEntries(operations),
      stages: Object.fromEntries(stages),
      traces,
    };
  }

  /** Ends only the watch for long tasks. */
  dispose(): void {
    this.#observer?.disconnect();
  }

  #addLongTask({ startTime, duration }: LongTask): void {
    if (startTime < this.#measuringSince) return;
    const tasks = this.#longTasks;
    tasks.count += 1;
    if (duration > 50) tasks.over50ms += 1;
    tasks.maxDuration = Math.max(tasks.maxDuration, duration);
    tasks.entries.push({ startTime, duration });
    if (tasks.entries.length > MAX_RETAINED_LONG_TASKS) tasks.entries.shift();
  }
}

/** The one tracker of the page, also for modules that were built and loaded apart. */
export function getRendererPerformanceTracker(): RendererPerformanceTracker {
  const page: typeof globalThis & { [GLOBAL_TRACKER_KEY]?: RendererPerformanceTracker } = globalThis;
  return (page[GLOBAL_TRACKER_KEY] ??= new RendererPerformanceTracker());
}

/** Records how long the work takes. */
export function measureOperation<Result>(name: string, work: () => Result): Result {
  const start = performance.now();
  const result = work();
  getRendererPerformanceTracker().recordOperation(name, performance.now() - start);
  return result;
}

/** Also on the timeline of the browser's own tools, and as an event of the window. */
function record(trace: OwnTrace, stage: RendererPerformanceStage, duration: number): void {
  const { id: traceId, documentId } = trace;
  trace.stages = { ...trace.stages, [stage]: duration };
  const { mark, measure } = nameOnTimeline(traceId, stage);
  try {
    performance.mark(mark, { detail: { traceId, stage, documentId } });
    if (stage !== 'file_select') {
      performance.measure(measure, nameOnTimeline(traceId, 'file_select').mark, mark);
    }
  } catch {
    // Somebody has cleared the timeline; the trace itself is complete.
  }
  dispatchEvent(new CustomEvent(STAGE_EVENT, { detail: { traceId, documentId, stage, duration } }));
}

function clearTimeline({ id, stages }: OwnTrace): void {
  for (const stage of Object.keys(stages) as RendererPerformanceStage[]) {
    const { mark, measure } = nameOnTimeline(id, stage);
    performance.clearMarks(mark);
    performance.clearMeasures(measure);
  }
}

function nameOnTimeline(traceId: string, stage: RendererPerformanceStage) {
  const start = `${ENTRY_PREFIX}${traceId}:`;
  return { mark: start + stage, measure: `${start}file_select_to_${stage}` };
}

/** Null where the browser knows none. */
export function observeLongTasks(onTask: (task: LongTask) => void): PerformanceObserver | null {
  try {
    const observer = new PerformanceObserver((list) => list.getEntries().forEach(onTask));
    observer.observe({ type: 'longtask', buffered: true });
    return observer;
  } catch {
    return null; // not every environment of the page knows long tasks
  }
}

function noLongTasks(): { count: number; over50ms: number; maxDuration: number; entries: LongTask[] } {
  return { count: 0, over50ms: 0, maxDuration: 0, entries: [] };
}

function isDuration(value: number): boolean {
  return Number.isFinite(value) && value >= 0;
}

/** A map remembers the order in which its keys came. */
function dropOldest(map: Map<string, unknown>, limit: number): void {
  const [oldest] = map.keys();
  if (oldest !== undefined && map.size > limit) map.delete(oldest);
}

/** All 0 when there are none. */
export function summarize(durations: readonly number[]): DurationStatistics {
  const sorted = durations.toSorted((one, other) => one - other);
  return {
    samples: sorted.length,
    p50: percentile(sorted, 0.5),
    p95: percentile(sorted, 0.95),
    max: sorted.at(-1) ?? 0,
  };
}

/** The smallest value that at least this share of all values does not exceed. */
function percentile(sorted: readonly number[], share: number): number {
  return sorted[Math.ceil(sorted.length * share) - 1] ?? 0;
}
