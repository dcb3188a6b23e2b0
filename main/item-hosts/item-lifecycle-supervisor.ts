import { randomUUID } from 'node:crypto';
import { codedError, codeOf } from '#shared/coded-error.ts';
import type { ItemExecutionSummary, ItemExecutionTarget } from '#shared/item-hosts/item-execution.ts';
import type { ProjectSessionContext } from '#shared/projects/project-session-contract.ts';

/** One attempt to run one tab of a window. */
export interface ExecutionIdentity extends ItemExecutionTarget {
  readonly ownerId: number;
  readonly projectContext: ProjectSessionContext;
}

export interface Execution extends ExecutionIdentity {
  readonly summary: ItemExecutionSummary;
}

/** What the service that runs it has for an execution. */
export interface ExecutionResources {
  readonly host?: { readonly exited: boolean; close(): Promise<void> };
  /** Called when the host is gone. */
  readonly release: () => void;
}

/**
 * Knows of every execution whether it should run, and sees to it that nothing of it is left when it should not. It
 * outlives every view, so a page can always have something ended, and learn how that went.
 *
 *     reserve ──> attach ──> markLive ··· terminate ──> clean-up: host closed, resources released
 *                                                        └ "unconfirmed" when that fails, and kept to try again
 */
export interface ItemLifecycleSupervisor {
  reserve(identity: ExecutionIdentity): Execution;
  attach(execution: Execution, resources: ExecutionResources): void;
  /** Fails when it was terminated: to be called after every wait. */
  assertActive(execution: Execution): void;
  markLive(execution: Execution): void;
  observeExit(execution: Execution): void;
  /** Answers at once. It may come before the execution that it names, which then never starts. */
  terminate(identity: ExecutionIdentity, operationId: string, retry?: boolean): ItemExecutionSummary;
  /** Terminates it and waits until all of it is gone. */
  close(execution: Execution): Promise<void>;
  list(ownerId: number): readonly Execution[];
}

interface Record extends Execution {
  summary: ItemExecutionSummary;
  resources: ExecutionResources | null;
  cleaning: Promise<void> | null;
}

/** Those that have ended stay known for long after anybody could still ask for them. */
const MAX_RECORDS = 4_096;

export function createItemLifecycleSupervisor(): ItemLifecycleSupervisor {
  const records = new Map<string, Record>();

  function change(record: Record, changes: Partial<ItemExecutionSummary>): void {
    record.summary = Object.freeze({ ...record.summary, ...changes, revision: record.summary.revision + 1 });
  }
  const isActive = ({ summary }: Execution) => summary.desiredLifecycle === 'active';

  function reserve(identity: ExecutionIdentity): Record {
    const known = records.get(keyOf(identity));
    if (known) {
      assertActive(known);
      throw codedError('SESSION_DUPLICATE', 'This execution is already reserved.');
    }
    if ([...records.values()].some((other) => isActive(other) && isSameItem(other, identity))) {
      throw codedError('SESSION_DUPLICATE', 'This item already owns an active execution.');
    }
    return add(identity);
  }

  function add({ ownerId, kind, itemId, creationId, projectContext }: ExecutionIdentity): Record {
    if (records.size >= MAX_RECORDS) forgetOldest();
    const summary: ItemExecutionSummary = Object.freeze({
      executionId: randomUUID(),
      kind,
      itemId,
      creationId,
      projectContext,
      desiredLifecycle: 'active',
      observedLifecycle: 'starting',
      cleanup: 'pending',
      operationId: null,
      revision: 0,
      errorCode: null,
    });
    const identity = { ownerId, kind, itemId, creationId, projectContext };
    const record: Record = { ...identity, summary, resources: null, cleaning: null };
    records.set(keyOf(identity), record);
    return record;
  }

  function forgetOldest(): void {
    const oldest = [...records].find(([, { summary }]) => summary.cleanup === 'confirmed');
    if (!oldest) throw codedError('HOST_LIFECYCLE_BUDGET', 'Execution management capacity is exhausted.');
    records.delete(oldest[0]);
  }

  function assertActive(execution: Execution): void {
    if (!isActive(execution)) throw codedError('SESSION_STALE', 'This execution has been terminated.');
  }

  function attach(execution: Execution, resources: ExecutionResources): void {
    assertActive(execution);
    (execution as Record).resources = resources;
  }

  function terminate(identity: ExecutionIdentity, operationId: string, retry = false): ItemExecutionSummary {
    const known = records.get(keyOf(identity));
    if (!known && retry) throw codedError('SESSION_STALE', 'The execution is not registered.');
    const other = [...records.values()].find(
      (record) => record.ownerId === identity.ownerId && record.summary.operationId === operationId,
    );
    if (other && other !== known) {
      throw codedError('HOST_OPERATION_CONFLICT', 'The operation identity belongs to another execution.');
    }
    const record = known ?? add(identity);
    if (isActive(record)) end(record, operationId);
    else if (retry && record.summary.cleanup === 'unconfirmed') void cleanUp(record);
    return record.summary;
  }

  function end(record: Record, operationId: string): void {
    const observedLifecycle = record.resources?.host?.exited === false ? 'stopping' : 'exited';
    change(record, { desiredLifecycle: 'terminated', observedLifecycle, operationId });
    void cleanUp(record);
  }

  /** Everybody who asks while one is under way gets its outcome. Never fails: the summary tells. */
  function cleanUp(record: Record): Promise<void> {
    if (record.summary.cleanup === 'confirmed') return Promise.resolve();
    record.cleaning ??= runCleanUp(record).finally(() => (record.cleaning = null));
    return record.cleaning;
  }

  async function runCleanUp(record: Record): Promise<void> {
    change(record, { cleanup: 'running', errorCode: null });
    try {
      await record.resources?.host?.close();
      record.resources?.release();
      record.resources = null;
      change(record, { observedLifecycle: 'exited', cleanup: 'confirmed' });
    } catch (error) {
      const errorCode = codeOf(error) ?? 'HOST_CLEANUP_UNCONFIRMED';
      change(record, { cleanup: 'unconfirmed', errorCode });
    }
  }

  async function close(execution: Execution): Promise<void> {
    const record = execution as Record;
    if (isActive(record)) end(record, randomUUID());
    await cleanUp(record);
    const { cleanup, errorCode } = record.summary;
    if (cleanup === 'confirmed') return;
    const message = 'Execution cleanup is not confirmed; its ownership is retained.';
    throw codedError(errorCode ?? 'HOST_CLEANUP_UNCONFIRMED', message);
  }

  return Object.freeze({
    reserve,
    attach,
    assertActive,
    markLive(execution: Execution) {
      assertActive(execution);
      change(execution as Record, { observedLifecycle: 'live' });
    },
    observeExit: (execution: Execution) => change(execution as Record, { observedLifecycle: 'exited' }),
    terminate,
    close,
    list: (ownerId: number) => [...records.values()].filter((record) => record.ownerId === ownerId),
  });
}

function keyOf({ ownerId, projectContext, kind, itemId, creationId }: ExecutionIdentity): string {
  const { projectId, generation, rootPath } = projectContext;
  return JSON.stringify([ownerId, projectId, generation, rootPath, kind, itemId, creationId]);
}

function isSameItem(one: ExecutionIdentity, other: ExecutionIdentity): boolean {
  return (
    one.ownerId === other.ownerId &&
    one.kind === other.kind &&
    one.itemId === other.itemId &&
    one.projectContext.generation === other.projectContext.generation
  );
}
