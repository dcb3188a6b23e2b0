import { waitAtMost } from '#shared/wait-at-most.ts';
import type { ProjectOperationRegistry } from './project-operation-registry.ts';
import type { ProjectRecord, ProjectSessionRegistry } from './project-session-registry.ts';

/** A service that keeps something running or open for a project. It may be asked more than once. */
interface ProjectParticipant {
  readonly name: string;
  closeProject(ownerId: number, rootPath: string, record: ProjectRecord): Promise<unknown>;
}

export interface ProjectParticipants {
  /** What runs for the project: agents, terminals. */
  readonly tasks: readonly ProjectParticipant[];
  /** What the window's documents need as long as they are shown: watches, file addresses, previews. */
  readonly files: readonly ProjectParticipant[];
}

export interface ProjectCloser {
  /** Ends the project's tasks. Its files can still be saved, since the window may stay open after all. */
  stop(record: ProjectRecord): Promise<boolean>;
  /** Gives the project back to its window after a close that did not come about. */
  resume(record: ProjectRecord): void;
  /** Lets go of the files of a project that has stopped; false when something still holds them. */
  finish(record: ProjectRecord): Promise<boolean>;
}

export function createProjectCloser(
  registry: ProjectSessionRegistry,
  operations: ProjectOperationRegistry,
  participants: ProjectParticipants,
  publish: (ownerId: number) => void,
  timeoutMs: number,
): ProjectCloser {
  const stopping = new Map<ProjectRecord, Promise<boolean>>();
  const finishing = new Map<ProjectRecord, Promise<boolean>>();

  const stop = (record: ProjectRecord) => shared(stopping, record, stopTasks);
  const finish = (record: ProjectRecord) => shared(finishing, record, releaseFiles);

  async function stopTasks(record: ProjectRecord): Promise<boolean> {
    if (record.state === 'closed') return true;
    record.state = 'closing';
    record.failures = [];
    operations.cancel(record);
    publish(record.ownerId);

    const failures = await release(participants.tasks, record);
    await operations.drain(record, timeoutMs).catch(() => failures.push('pending-operations'));
    // The operations that have just ended may have started something in their last moments.
    failures.push(...(await release(participants.tasks, record)));
    return settle(record, failures);
  }

  async function releaseFiles(record: ProjectRecord): Promise<boolean> {
    if (record.state === 'closed') return true;
    const failures = await release(participants.files, record);
    if (!settle(record, failures)) return false;
    registry.finish(record);
    publish(record.ownerId);
    return true;
  }

  function settle(record: ProjectRecord, failures: readonly string[]): boolean {
    record.failures = [...new Set(failures)];
    if (record.failures.length > 0) publish(record.ownerId);
    return record.failures.length === 0;
  }

  /** Asks all at the same time; the names of those that failed or did not finish in time. */
  async function release(asked: readonly ProjectParticipant[], record: ProjectRecord): Promise<string[]> {
    const outcomes = await Promise.allSettled(
      asked.map(async (participant) => {
        const closed = participant.closeProject(record.ownerId, record.rootPath, record);
        await waitAtMost(closed, timeoutMs, 'Project resources are still stopping.');
      }),
    );
    return asked.filter((_, index) => outcomes[index]?.status === 'rejected').map(({ name }) => name);
  }

  function resume(record: ProjectRecord): void {
    if (record.state !== 'closing' || record.failures.length > 0 || finishing.has(record)) return;
    record.state = 'open';
    publish(record.ownerId);
  }

  return Object.freeze({ stop, resume, finish });
}

/** Everybody who asks while the work runs gets its one result. */
function shared<Key, T>(running: Map<Key, Promise<T>>, key: Key, work: (key: Key) => Promise<T>): Promise<T> {
  const current = running.get(key);
  if (current) return current;
  const started = work(key).finally(() => running.delete(key));
  running.set(key, started);
  return started;
}
