/*
 * Decides when heavy work may be allocated, and holds its place until its end is confirmed.
 * acquire checks a request, files a job and returns a promise; #pump picks waiting jobs and calls
 * their create function, whose result becomes the lease. Waiting and active jobs share one map,
 * told apart by their state, and a job leaves it through #exit alone, which pumps again. So a
 * place comes free when a stop has completed, not when it was asked for.
 */
import { waitAtMost } from '#shared/wait-at-most.ts';
import { cancelled, settleAll, timedOut } from './task-errors.ts';

/*
 * Heavy work of viewers waits here for one of a few places:
 *
 *     queued ──> starting ──> running ──> cancelling ──> exited
 *                                             │ not confirmed in time
 *                                             └──> exit-unconfirmed, still holding its place
 */

const EDITOR_TASK_POLICY = Object.freeze({
  version: 1,
  maxActive: 4,
  maxPerOwner: 1,
  maxPerScope: 2,
  maxBackground: 1,
  maxQueued: 32,
  maxBackgroundQueued: 8,
  maxQueuedBytes: 128 * 1024 * 1024,
  queueTimeoutMs: 30_000,
  startTimeoutMs: 5_000,
  exitTimeoutMs: 2_000,
  /** A waiting task gains as much as one step of priority in this time. */
  agingMs: 5_000,
});

type EditorTaskPolicy = { readonly [Name in keyof typeof EDITOR_TASK_POLICY]: number };

/** Normally a view of a document. */
export interface EditorTaskOwner {
  /** The storage identity. */
  readonly scope: string;
  /** The document's canonical path. */
  readonly instance: string;
  /** Tells views of one document apart. */
  readonly generation: number;
}

export interface EditorTaskRequest {
  readonly owner: EditorTaskOwner;
  readonly kind: string;
  readonly inputBytes: number;
  readonly maxInputBytes: number;
  readonly priority?: 'interactive' | 'background';
  /** Ends the task whenever it fires, also while it runs. */
  readonly signal?: AbortSignal | undefined;
}

export type EditorTaskState =
  | 'queued'
  | 'starting'
  | 'running'
  | 'cancelling'
  | 'exit-unconfirmed'
  | 'exited';

export interface EditorTaskLease<Value> {
  readonly id: string;
  readonly value: Value;
  /** Completes when what was allocated is gone. */
  close(): Promise<void>;
}

export interface Allocation<Value> {
  readonly value: Value;
  stop(): void | Promise<void>;
}

interface Job {
  readonly id: string;
  readonly request: EditorTaskRequest;
  state: EditorTaskState;
  readonly queuedAt: number;
  /** Runs the caller's create function, and hands out the lease. */
  readonly start: () => Promise<void>;
  /**
   * Null until create has completed, which is how a cancellation tells whether there is something
   * to stop.
   */
  allocation: Allocation<unknown> | null;
  readonly reject: (error: unknown) => void;
  readonly controller: AbortController;
  timeout: ReturnType<typeof setTimeout> | undefined;
  detach: () => void;
  stopping: Promise<void> | null;
  readonly exitListeners: (() => void)[];
}

export class EditorTaskScheduler {
  readonly #jobs = new Map<string, Job>();
  readonly #policy: EditorTaskPolicy;
  #sequence = 0;
  #lastOwner = '';

  constructor(policy: EditorTaskPolicy = EDITOR_TASK_POLICY) {
    this.#policy = policy;
  }

  snapshot(): readonly { id: string; owner: EditorTaskOwner; kind: string; state: EditorTaskState }[] {
    return [...this.#jobs.values()].map(({ id, request: { owner, kind }, state }) => ({
      id,
      owner,
      kind,
      state,
    }));
  }

  /** `create` is called when a place is free; its signal fires when the task is to end. */
  async acquire<Value>(
    request: EditorTaskRequest,
    create: (signal: AbortSignal) => Allocation<Value> | Promise<Allocation<Value>>,
  ): Promise<EditorTaskLease<Value>> {
    this.#admit(request);
    return new Promise((resolve, reject) => {
      const controller = new AbortController();
      const job: Job = {
        id: `editor-task:${++this.#sequence}`,
        request: Object.freeze({ ...request, owner: Object.freeze({ ...request.owner }) }),
        state: 'queued',
        queuedAt: Date.now(),
        // As an async function it turns a create that throws at once into a rejection, which
        // #start handles.
        start: async () => {
          const allocation = await create(controller.signal);
          job.allocation = allocation;
          clearTimeout(job.timeout);
          // The signal may have fired while create was at work. The caller has been refused by
          // then, so the allocation is stopped here and not handed out.
          if (controller.signal.aborted) {
            await this.#stop(job);
            return;
          }
          job.state = 'running';
          resolve(Object.freeze({ id: job.id, value: allocation.value, close: () => this.#stop(job) }));
        },
        allocation: null,
        reject,
        controller,
        timeout: undefined,
        detach: () => {},
        stopping: null,
        exitListeners: [],
      };
      this.#jobs.set(job.id, job);
      const onAbort = () => this.#cancelQuietly(job, cancelled());
      request.signal?.addEventListener('abort', onAbort, { once: true });
      job.detach = () => request.signal?.removeEventListener('abort', onAbort);
      this.#limitTime(job, this.#policy.queueTimeoutMs, 'Editor task queue timed out.');
      this.#pump();
    });
  }

  /** Ends every task of the owner. What is left out stands for all of them. */
  async retire({
    scope,
    instance,
    generation,
  }: Pick<EditorTaskOwner, 'scope'> & Partial<EditorTaskOwner>): Promise<void> {
    const matching = [...this.#jobs.values()].filter(
      ({ request: { owner } }) =>
        owner.scope === scope &&
        (instance === undefined || owner.instance === instance) &&
        (generation === undefined || owner.generation === generation),
    );
    await settleAll(
      matching.map((job) => this.#cancel(job, cancelled())),
      'Some editor tasks have not confirmed exit.',
    );
  }

  #admit({ signal, inputBytes, maxInputBytes, priority }: EditorTaskRequest): void {
    if (signal?.aborted) throw cancelled();
    const fits = Number.isFinite(maxInputBytes) && maxInputBytes > 0 && inputBytes <= maxInputBytes;
    if (!Number.isFinite(inputBytes) || inputBytes < 0 || !fits) {
      throw new RangeError('Editor task input exceeds its budget.');
    }
    const queued = [...this.#jobs.values()].filter(({ state }) => state === 'queued');
    // The sum begins with the new request. With four waiting at 26 MiB each, a fifth of the same
    // size would make 130 MiB and is refused by the default limit of 128.
    const bytes = queued.reduce((sum, { request }) => sum + request.inputBytes, inputBytes);
    const { maxQueued, maxBackgroundQueued, maxQueuedBytes } = this.#policy;
    const isFull =
      (priority === 'background' && queued.filter(isBackground).length >= maxBackgroundQueued) ||
      queued.length >= maxQueued ||
      bytes > maxQueuedBytes;
    if (isFull) throw new Error('The editor task queue is full.');
  }

  /** Starts what the policy allows. */
  #pump(): void {
    const { maxActive, maxPerOwner, maxPerScope, maxBackground } = this.#policy;
    // Jobs that are ending count too, as what they allocated may still be there.
    const active = [...this.#jobs.values()].filter(({ state }) => state !== 'queued');
    for (const job of this.#inOrder()) {
      // A full house ends the round, while a limit of one owner, scope or priority below only
      // passes over this job, so later ones can still go.
      if (active.length >= maxActive) return;
      const count = (matches: (other: Job) => boolean) => active.filter(matches).length;
      const { scope } = job.request.owner;
      if (count((other) => ownerKey(other) === ownerKey(job)) >= maxPerOwner) continue;
      if (count((other) => other.request.owner.scope === scope) >= maxPerScope) continue;
      if (isBackground(job) && count(isBackground) >= maxBackground) continue;
      // Counted before the next turn of the loop: with nothing active and two jobs waiting for one
      // document, the first raises the count to 1 and the second is passed over.
      active.push(job);
      this.#start(job);
    }
  }

  /** Priority and waiting count first; then owners alternate; then the older task goes. */
  #inOrder(): readonly Job[] {
    const now = Date.now();
    // By default, a background job that has waited 10 s scores 0 + 2 and goes before an
    // interactive one with 4 s, at 1 + 0. At 5 s the interactive one draws level.
    const score = (job: Job) =>
      (isBackground(job) ? 0 : 1) + Math.floor((now - job.queuedAt) / this.#policy.agingMs);
    const isLast = (job: Job) => Number(ownerKey(job) === this.#lastOwner);
    return [...this.#jobs.values()]
      .filter(({ state }) => state === 'queued')
      .toSorted(
        (one, other) =>
          score(other) - score(one) || isLast(one) - isLast(other) || one.queuedAt - other.queuedAt,
      );
  }

  #start(job: Job): void {
    job.state = 'starting';
    this.#lastOwner = ownerKey(job);
    this.#limitTime(job, this.#policy.startTimeoutMs, 'Editor task startup timed out.');
    // A create that fails frees the place at once. If the job was cancelled before, this reject
    // changes nothing, but #exit still wakes whoever waits for the end.
    job.start().catch((error: unknown) => {
      if (job.allocation) return; // its stop failed, and it keeps its place
      job.reject(error);
      this.#exit(job);
    });
  }

  #limitTime(job: Job, timeoutMs: number, message: string): void {
    clearTimeout(job.timeout);
    job.timeout = setTimeout(() => this.#cancelQuietly(job, timedOut(message)), timeoutMs);
  }

  #cancelQuietly(job: Job, error: DOMException): void {
    this.#cancel(job, error).catch(() => {}); // whoever retires the owner hears of it
  }

  async #cancel(job: Job, error: DOMException): Promise<void> {
    if (!this.#jobs.has(job.id)) return;
    const wasQueued = job.state === 'queued';
    // Tells create to give up, then refuses the caller without waiting for the end. For a running
    // job the reject has no effect, as its promise is already fulfilled.
    job.controller.abort(error);
    job.reject(error);
    if (wasQueued) {
      this.#exit(job);
      return;
    }
    if (job.allocation) return this.#stop(job);
    // create is still at work, so there is nothing to stop yet. The job keeps its place until
    // create fails or yields an allocation that start then stops; once that is done, #exit calls
    // the listener.
    job.state = 'exit-unconfirmed';
    const exited = new Promise<void>((resolve) => job.exitListeners.push(resolve));
    const message = 'Editor task startup has not confirmed cancellation.';
    await waitAtMost(exited, this.#policy.exitTimeoutMs, message);
  }

  #stop(job: Job): Promise<void> {
    if (!this.#jobs.has(job.id)) return Promise.resolve();
    if (job.stopping) return job.stopping;
    job.state = 'cancelling';
    job.controller.abort(cancelled());
    // Started in a then, so that a stop that throws at once becomes a rejection, and job.stopping
    // is set before stop runs.
    const stopped = Promise.resolve()
      .then(() => job.allocation?.stop())
      .then(() => this.#exit(job)); // also when it comes too late for this attempt
    const message = 'Editor task exit could not be confirmed.';
    const attempt = waitAtMost(stopped, this.#policy.exitTimeoutMs, message).catch((error: unknown) => {
      if (this.#jobs.has(job.id)) job.state = 'exit-unconfirmed';
      // Lets a later close or retire call stop again, in place of getting this failure back.
      job.stopping = null;
      throw error;
    });
    job.stopping = attempt;
    return attempt;
  }

  #exit(job: Job): void {
    // A late first attempt and a repeated one can both arrive here; only the first to come does
    // the rest.
    if (!this.#jobs.delete(job.id)) return;
    job.state = 'exited';
    job.detach();
    clearTimeout(job.timeout);
    for (const listener of job.exitListeners) listener();
    this.#pump();
  }
}

/** All heavy work of the window goes through this one. */
export const editorTaskScheduler = new EditorTaskScheduler();

function isBackground({ request }: Job): boolean {
  return request.priority === 'background';
}

/**
 * The generation is left out, so views of one document share one limit and one turn. As JSON, the
 * pairs a, b:c and a:b, c stay apart, which joining with a colon would not give.
 */
function ownerKey({ request: { owner } }: Job): string {
  return JSON.stringify([owner.scope, owner.instance]);
}
