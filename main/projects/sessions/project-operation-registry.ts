import { codedError } from '#shared/coded-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { ProjectRecord } from './project-session-registry.ts';

export interface ProjectOperation {
  /** Aborted when the project begins to close. */
  readonly signal: AbortSignal;
  /** Fails once the project has begun to close; to be called after every wait. */
  assertCurrent(): void;
  readonly context: ProjectRecord;
}

interface Entry {
  readonly controller: AbortController;
  readonly settled: Promise<void>;
}

/** The work that was admitted to a project and has not ended yet. */
export class ProjectOperationRegistry {
  readonly #operations = new Map<ProjectRecord, Set<Entry>>();

  /** Admits at once, so that a close that starts right after sees the operation; the action starts a step later. */
  run<T>(record: ProjectRecord, action: (operation: ProjectOperation) => T | Promise<T>): Promise<T> {
    if (record.state !== 'open') {
      return Promise.reject(codedError('PROJECT_CLOSING', 'This project is closing.'));
    }
    const controller = new AbortController();
    const assertCurrent = () => {
      if (record.state === 'open' && !controller.signal.aborted) return;
      throw codedError('PROJECT_STALE', 'This operation belongs to a project that has closed.');
    };
    const result = Promise.resolve().then(async () => {
      assertCurrent();
      const value = await action({ signal: controller.signal, assertCurrent, context: record });
      assertCurrent();
      return value;
    });
    const entries = this.#operations.get(record) ?? new Set<Entry>();
    this.#operations.set(record, entries);
    const entry: Entry = {
      controller,
      settled: result.then(
        () => this.#remove(record, entry),
        () => this.#remove(record, entry),
      ),
    };
    entries.add(entry);
    return result;
  }

  isBusy(ownerId: number): boolean {
    return [...this.#operations.keys()].some((record) => record.ownerId === ownerId);
  }

  cancel(record: ProjectRecord): void {
    for (const { controller } of this.#operations.get(record) ?? []) controller.abort();
  }

  async drain(record: ProjectRecord, timeoutMs: number): Promise<void> {
    const all = Promise.all([...(this.#operations.get(record) ?? [])].map((entry) => entry.settled));
    await waitAtMost(all, timeoutMs, 'Project preparation is still stopping.');
  }

  #remove(record: ProjectRecord, entry: Entry): void {
    const entries = this.#operations.get(record);
    entries?.delete(entry);
    if (entries?.size === 0) this.#operations.delete(record);
  }
}
