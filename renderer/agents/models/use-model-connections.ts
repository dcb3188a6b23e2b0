/*
 * Holds the latest snapshot for a component and runs its operations by key. Snapshots come from
 * one read and from the subscription, and the revision decides between them. Results of operations
 * never touch the snapshot here; they only set the failure and go back to the caller.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { modelConnectionBridge, ModelConnectionResult } from '#shared/agents/agent-bridge.ts';
import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import type { MembersOf } from '#shared/bridge-member.ts';

export type ModelConnectionsClient = MembersOf<typeof modelConnectionBridge>['modelConnections'];

interface ModelConnectionsState {
  /** Null until the first answer. */
  readonly snapshot: ModelConnectionSnapshot | null;
  /** Of the last operation. */
  readonly failure: ModelConnectionErrorCode | null;
  readonly dismissFailure: () => void;
  readonly isBusy: (key: string) => boolean;
  /** Does one operation of a key at a time. */
  readonly run: <Value>(
    key: string,
    operation: () => Promise<ModelConnectionResult<Value>>,
  ) => Promise<ModelConnectionResult<Value>>;
}

/** The model connections as all windows see them. Each change arrives by itself, whoever has made it. */
export function useModelConnections(client: ModelConnectionsClient): ModelConnectionsState {
  const [snapshot, setSnapshot] = useState<ModelConnectionSnapshot | null>(null);
  const [failure, setFailure] = useState<ModelConnectionErrorCode | null>(null);
  const [busy, setBusy] = useState<readonly string[]>([]);
  // The ref is what counts, for state shows up only with the next render and a second click could
  // slip in before it.
  const running = useRef(new Set<string>());

  const run = useCallback<ModelConnectionsState['run']>(async (key, operation) => {
    // Returned but not kept as the failure, so the operation under way is not disturbed.
    if (running.current.has(key)) return { ok: false, code: 'BUSY' };
    running.current.add(key);
    setBusy([...running.current]);
    setFailure(null);
    // A rejection becomes an ordinary failure, so the key is given back below.
    const result = await operation().catch(() => ({ ok: false, code: 'OPERATION_FAILED' }) as const);
    running.current.delete(key);
    setBusy([...running.current]);
    if (!result.ok) setFailure(result.code);
    return result;
  }, []);

  useEffect(() => {
    // The read may answer after an announcement: with 5 held, a late 4 is ignored, while an equal
    // revision replaces what is held.
    const accept = (next: ModelConnectionSnapshot) =>
      setSnapshot((held) => (held && held.revision > next.revision ? held : next));
    void client.read().then((first) => (first.ok ? accept(first.value) : setFailure(first.code)));
    return client.subscribe(accept);
  }, [client]);

  return {
    snapshot,
    failure,
    dismissFailure: () => setFailure(null),
    isBusy: (key) => busy.includes(key),
    run,
  };
}
