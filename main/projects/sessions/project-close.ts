import { waitAtMost } from '#shared/wait-at-most.ts';
import type { ProjectOperationRegistry } from './project-operation-registry.ts';
import type { ProjectRecord, ProjectSessionRegistry } from './project-session-registry.ts';

/**
 * A service that keeps something for a project. First everybody ends what runs for it, and only when that has
 * succeeded do they let go of the rest: a window that could not close goes on with all that its documents need.
 */
export interface ProjectCompanion {
  /** What the user is told has not ended, such as "terminal". */
  readonly name: string;
  /** Completes when nothing runs for the project any more. It may be asked more than once. */
  endTasks?(ownerId: number, rootPath: string): Promise<unknown>;
  /** The project is closed: watches, file addresses and the like go. */
  closed?(ownerId: number, rootPath: string): void;
}

export interface ProjectCloser {
  /** Ends the project's tasks; false when some have not ended. */
  stop(record: ProjectRecord): Promise<boolean>;
  /** Gives a stopped project back to its window after a close that did not come about. */
  resume(record: ProjectRecord): void;
  /** Closes a project that has stopped. */
  finish(record: ProjectRecord): void;
}

export function createProjectCloser(
  registry: ProjectSessionRegistry,
  operations: ProjectOperationRegistry,
  companions: readonly ProjectCompanion[],
  publish: (ownerId: number) => void,
  timeoutMs: number,
): ProjectCloser {
  const stopping = new Map<ProjectRecord, Promise<boolean>>();

  /** Everybody who asks while a project stops gets the one answer. */
  function stop(record: ProjectRecord): Promise<boolean> {
    const current = stopping.get(record);
    if (current) return current;
    const started = endTasks(record).finally(() => stopping.delete(record));
    stopping.set(record, started);
    return started;
  }

  async function endTasks(record: ProjectRecord): Promise<boolean> {
    if (record.state === 'closed') return true;
    record.state = 'closing';
    record.failures = [];
    operations.cancel(record);
    publish(record.ownerId);

    const failures = await askAll(record);
    await operations.drain(record, timeoutMs).catch(() => failures.push('pending-operations'));
    // The operations that have just ended may have started something in their last moments.
    failures.push(...(await askAll(record)));
    record.failures = [...new Set(failures)];
    if (record.failures.length > 0) publish(record.ownerId);
    return record.failures.length === 0;
  }

  /** The names of those that failed or did not finish in time. */
  async function askAll({ ownerId, rootPath }: ProjectRecord): Promise<string[]> {
    const outcomes = await Promise.allSettled(
      companions.map(async (companion) => {
        const ended = companion.endTasks?.(ownerId, rootPath);
        await waitAtMost(Promise.resolve(ended), timeoutMs, 'Project resources are still stopping.');
      }),
    );
    return companions.filter((_, index) => outcomes[index]?.status === 'rejected').map(({ name }) => name);
  }

  function resume(record: ProjectRecord): void {
    if (record.state !== 'closing' || record.failures.length > 0) return;
    record.state = 'open';
    publish(record.ownerId);
  }

  function finish(record: ProjectRecord): void {
    if (record.state === 'closed') return;
    registry.finish(record);
    for (const companion of companions) {
      try {
        companion.closed?.(record.ownerId, record.rootPath);
      } catch (error) {
        console.error(`What "${companion.name}" keeps for a closed project may stay:`, error);
      }
    }
    publish(record.ownerId);
  }

  return Object.freeze({ stop, resume, finish });
}
