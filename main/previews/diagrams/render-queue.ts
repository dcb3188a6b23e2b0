/*
 * Keeps the diagrams of all owners in one map and draws them singly, oldest first, with one host
 * that they share. render adds a job and wakes work, which loops until the map is empty.
 * Cancelling, a page that leaves, disposal and the timers go through end; a job is settled in
 * finish, which frees its key. A drawing that throws or is ended early costs the host, and the
 * next job makes a new one. Accepted jobs resolve even on failure; only refused requests reject.
 */
import {
  parseDiagramRequest,
  type DiagramRequest,
  type DiagramResult,
} from '#shared/previews/diagram-records.ts';
import type { DiagramHost } from './diagram-host.ts';

/** Draws the diagrams of all windows, one after another. */
export interface DiagramRenderQueue {
  /** Fails at once for what can't be drawn, and when too many wait. */
  render(ownerId: number, given: unknown): Promise<DiagramResult>;
  /** Completes when it has ended; nothing happens for an unknown id. */
  cancel(ownerId: number, id: unknown): Promise<void>;
  /** The page has left. */
  releaseOwner(ownerId: number): Promise<void>;
  dispose(): Promise<void>;
}

interface Job {
  readonly ownerId: number;
  readonly request: DiagramRequest;
  readonly queuedAt: number;
  readonly answer: PromiseWithResolvers<DiagramResult>;
  /** Rejected when it must end early. */
  readonly stopped: PromiseWithResolvers<never>;
  /**
   * First limits the wait in the queue; draw replaces it with the limit for drawing.
   */
  timer: NodeJS.Timeout;
}

export interface RenderLimits {
  readonly createHost: () => DiagramHost;
  readonly timeoutMs?: number;
  readonly queueTimeoutMs?: number;
  /** Then the page that draws ends, and its memory is free. */
  readonly idleMs?: number;
}

const MAX_JOBS = 32;
const MAX_JOBS_OF_OWNER = 16;

export function createDiagramRenderQueue({
  createHost,
  timeoutMs = 15_000,
  queueTimeoutMs = 30_000,
  idleMs = 30_000,
}: RenderLimits): DiagramRenderQueue {
  /** In the order of their arrival. */
  const jobs = new Map<string, Job>();
  let active: Job | null = null;
  let host: DiagramHost | null = null;
  let idle: NodeJS.Timeout | undefined;
  let disposed = false;

  function end(job: Job, reason: string): void {
    // The host is still busy with this job, so it isn't settled here. The rejection wakes draw,
    // which stops the host, and then work finishes the job.
    if (job === active) job.stopped.reject(new Error(reason));
    else finish(job, { ok: false, error: reason });
  }

  function finish(job: Job, result: DiagramResult): void {
    clearTimeout(job.timer);
    jobs.delete(keyOf(job.ownerId, job.request.id));
    job.answer.resolve(result);
  }

  async function work(): Promise<void> {
    if (active) return;
    clearTimeout(idle);
    // Reads the map afresh each round, so jobs that arrive meanwhile are found. A job stays in the
    // map while it is drawn and so counts towards the limits and as a duplicate.
    for (let [job] = jobs.values(); job; [job] = jobs.values()) {
      active = job;
      const result = await draw(job);
      active = null;
      finish(job, result);
    }
    // The next job clears this timer, or it could stop the host in the middle of a drawing.
    // Because of unref it doesn't keep the process alive.
    idle = setTimeout(() => void stopHost(), idleMs).unref();
  }

  async function draw(job: Job): Promise<DiagramResult> {
    const start = performance.now();
    clearTimeout(job.timer);
    job.timer = setTimeout(() => end(job, 'Diagram rendering timed out.'), timeoutMs);
    try {
      host ??= createHost();
      const result = await Promise.race([host.render(job.request), job.stopped.promise]);
      // A job queued at 100, begun at 400 and drawn at 650 gets queueMs 300 and hostMs 250. These
      // replace values of the same name from the host.
      const timings = { queueMs: start - job.queuedAt, hostMs: performance.now() - start };
      return { ...result, timings: { ...result.timings, ...timings } };
    } catch (error) {
      await stopHost(); // it may be at this diagram for ever
      return { ok: false, error: error instanceof Error ? error.message : 'Diagram renderer failed.' };
    }
  }

  async function stopHost(): Promise<void> {
    const stopping = host;
    // Cleared before the wait, so that a second call doesn't stop the same host again.
    host = null;
    await stopping?.stop().catch((error: unknown) => console.warn('A diagram page did not end:', error));
  }

  async function endAll(which: readonly Job[]): Promise<void> {
    for (const job of which) end(job, 'Diagram rendering cancelled.');
    // The answer for the active job comes only after its host was stopped, so callers wait for
    // that too.
    await Promise.all(which.map((job) => job.answer.promise));
  }

  return Object.freeze({
    async render(ownerId: number, given: unknown) {
      if (disposed) throw new Error('Diagram renderer has stopped.');
      const request = parseDiagramRequest(given);
      const key = keyOf(ownerId, request.id);
      if (jobs.has(key)) throw new Error('Duplicate diagram request identifier.');
      const own = [...jobs.values()].filter((job) => job.ownerId === ownerId).length;
      // Both counts include the job being drawn: one owner can have 1 drawn and 15 waiting.
      if (jobs.size >= MAX_JOBS || own >= MAX_JOBS_OF_OWNER) {
        throw new Error('The diagram render queue is full.');
      }
      const job: Job = {
        ownerId,
        request,
        queuedAt: performance.now(),
        answer: Promise.withResolvers(),
        stopped: Promise.withResolvers(),
        timer: setTimeout(() => end(job, 'Diagram render queue timed out.'), queueTimeoutMs),
      };
      job.stopped.promise.catch(() => {}); // most are never stopped
      jobs.set(key, job);
      void work();
      return job.answer.promise;
    },
    async cancel(ownerId: number, id: unknown) {
      const job = jobs.get(keyOf(ownerId, String(id)));
      if (job) await endAll([job]);
    },
    releaseOwner: async (ownerId: number) =>
      endAll([...jobs.values()].filter((job) => job.ownerId === ownerId)),
    async dispose() {
      // Set first, so that no new job can slip in while the others end.
      disposed = true;
      clearTimeout(idle);
      await endAll([...jobs.values()]);
      await stopHost();
    },
  } satisfies DiagramRenderQueue);
}

function keyOf(ownerId: number, id: string): string {
  return `${ownerId}:${id}`;
}
