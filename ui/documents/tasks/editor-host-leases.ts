import { waitAtMost } from '#shared/wait-at-most.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { documentOperationQueue } from '../moves/resource-operation-queue.ts';
import type { EditorTaskOwner } from './editor-task-scheduler.ts';
import { assertEditorRuntimeAdmission } from './runtime-admission.ts';
import { cancelled, settleAll } from './task-errors.ts';

/** Something outside the page that a viewer holds, such as an open database. */
interface HostResource<Value> {
  readonly value: Value;
  release(): Promise<void>;
}

interface EditorHostLease<Value> {
  readonly ready: Promise<Value>;
  /** Completes when the resource is gone. After a failure, the next call tries again. */
  close(): Promise<void>;
}

interface Entry {
  readonly owner: EditorTaskOwner;
  closing: boolean;
  readonly close: () => Promise<void>;
}

const MAX_LEASES = 128;
const RELEASE_MS = 5_000;
const entries = new Set<Entry>();

/** A new resource of a document waits until those of the same document that are being closed have gone. */
export function acquireEditorHostLease<Value>(
  owner: EditorTaskOwner,
  create: (signal: AbortSignal) => Promise<HostResource<Value>>,
  signal?: AbortSignal,
): EditorHostLease<Value> {
  assertEditorRuntimeAdmission();
  signal?.throwIfAborted();
  if (documentOperationQueue.isBlocked(owner.scope, owner.instance)) {
    throw cancelled('The document is being moved or closed.');
  }
  if (entries.size >= MAX_LEASES) throw new Error('Too many editor host resources are awaiting release.');

  const retiring = [...entries].filter(
    (entry) => entry.closing && entry.owner.scope === owner.scope && entry.owner.instance === owner.instance,
  );
  const controller = new AbortController();
  let release: Promise<void> | null = null;
  let stopping: Promise<void> | null = null;
  const onAbort = () => void close().catch(() => {}); // the next close, or the document's, tells of it
  const leave = (): void => {
    entries.delete(entry);
    signal?.removeEventListener('abort', onAbort);
  };

  async function createResource(): Promise<HostResource<Value>> {
    await Promise.all(retiring.map((other) => other.close()));
    controller.signal.throwIfAborted();
    return create(controller.signal);
  }

  async function releaseResource(): Promise<void> {
    const resource = await creation.catch(() => null);
    await resource?.release();
    leave();
  }

  function close(): Promise<void> {
    if (!entries.has(entry)) return Promise.resolve();
    entry.closing = true;
    controller.abort(cancelled('Editor host creation was cancelled.'));
    release ??= releaseResource().catch((error: unknown) => {
      release = null;
      throw error;
    });
    const message = 'Native editor host exit could not be confirmed.';
    stopping ??= waitAtMost(release, RELEASE_MS, message).finally(() => void (stopping = null));
    return stopping;
  }

  const entry: Entry = { owner, closing: false, close };
  entries.add(entry);
  signal?.addEventListener('abort', onAbort, { once: true });
  const creation = Promise.resolve().then(createResource);
  const ready = creation.then(
    async ({ value }) => {
      if (!entry.closing) return value;
      await close();
      throw cancelled('Editor host creation was cancelled.');
    },
    (error: unknown) => {
      leave();
      throw error;
    },
  );
  ready.catch(() => {}); // whoever awaits it hears of it
  return Object.freeze({ ready, close });
}

/** Closes those of a resource and of what lies below it, of a whole storage, or without both of the whole window. */
export async function retireEditorHostLeases(storageIdentity?: string, folder = ''): Promise<void> {
  const retired = [...entries].filter(({ owner }) => isOwnerUnder(owner, storageIdentity, folder));
  await settleAll(
    retired.map(({ close }) => close()),
    'Native editor resources have not confirmed release.',
  );
}

/** Whether the owner's document is the resource or lies below it. */
export function isOwnerUnder(
  { scope, instance }: EditorTaskOwner,
  storageIdentity: string | undefined,
  folder: string,
): boolean {
  return storageIdentity === undefined || (scope === storageIdentity && isAtOrBelow(instance, folder));
}
