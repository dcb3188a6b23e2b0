/*
 * Watches one folder per call, directly through the kit. The listener is attached first, then the
 * start is requested; `stopped` and `subscriptionId` are shared by the start and `stop`, so
 * whichever comes second ends the subscription.
 */
import type { BridgeKit } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import type { WorkspaceChange, WorkspaceFileBridge } from '#shared/files/workspace-file-bridge.ts';

/**
 * Each field may be missing, as may the whole answer: without an id there is nothing to end later,
 * and without a path the requested one is reported.
 */
interface StartedWatch {
  readonly subscriptionId?: string | null;
  readonly rootPath?: string;
}

export function createWorkspaceWatch(kit: BridgeKit): WorkspaceFileBridge['watchWorkspace'] {
  return (rootPath, listener) => {
    let subscriptionId: string | null = null;
    let stopped = false;
    const off = kit.on('workspace:changed', (payload) => {
      const change = payload as unknown as WorkspaceChange;
      // The channel is shared by all watches, so a change in '/b' must not reach a listener for
      // '/a'.
      if (change.rootPath === rootPath) listener(change);
    });

    async function start() {
      const started = (await kit.request('workspace:watch-start', { rootPath })) as StartedWatch | null;
      subscriptionId = started?.subscriptionId ?? null;
      const answer = { subscriptionId, rootPath: started?.rootPath ?? rootPath };
      // When `stop` came first, it had no id to send; now that there is one, the subscription ends
      // right away.
      if (stopped) endSubscription();
      return answer;
    }

    function endSubscription(): void {
      if (subscriptionId === null) return;
      // Nobody can do anything about a watch that does not end; it ends with the window.
      kit.request('workspace:watch-stop', { subscriptionId }).catch(() => {});
      // Cleared at once, without waiting for the answer, so that stopping again sends no second
      // request.
      subscriptionId = null;
    }

    const ready = start();
    ready.catch((error: unknown) => {
      // A listener that has been stopped hears of no failure, though `ready` still rejects for its
      // caller.
      if (!stopped) listener({ rootPath, eventType: 'error', path: null, error: describeError(error) });
    });
    return {
      ready,
      stop() {
        stopped = true;
        off();
        endSubscription();
      },
    };
  };
}
