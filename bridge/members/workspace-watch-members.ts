/*
 * Watches a folder for a page. Each watch listens on a channel that carries the changes of all
 * folders, asks the main process to start, and keeps the subscription id it gets in order to end
 * it. Stopping works at any time, also before that id is known.
 */
import type { BridgeKit } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import { workspaceWatchBridge, type WorkspaceWatchBridge } from '#shared/files/workspace-watch-bridge.ts';
import { membersOf } from './members-of.ts';

export function workspaceWatchMembers(kit: BridgeKit): WorkspaceWatchBridge {
  const watches = membersOf(workspaceWatchBridge, kit);
  return {
    watchWorkspace(rootPath, listener) {
      let heard: typeof listener | null = listener;
      let subscriptionId: string | null = null;
      // Listens before the start is requested, so changes that arrive ahead of the answer are not
      // missed.
      const off = watches.onChanged((change) => {
        if (change.rootPath === rootPath) heard?.(change);
      });

      async function start() {
        const started = await watches.start({ rootPath });
        subscriptionId = started.subscriptionId;
        // Stopped while the answer was under way: `stop` had no id to send then, so the
        // subscription is ended here.
        if (!heard) endSubscription();
        return started;
      }

      function endSubscription(): void {
        if (subscriptionId === null) return;
        // Nobody can do anything about a watch that does not end; it ends with the window.
        watches.stop({ subscriptionId }).catch(() => {});
        // Cleared so that a second `stop` sends nothing.
        subscriptionId = null;
      }

      const ready = start();
      // This handles a separate branch of the promise; the caller still gets the rejection through
      // `ready`.
      ready.catch((error: unknown) => {
        heard?.({ rootPath, eventType: 'error', path: null, error: describeError(error) });
      });
      return {
        ready,
        stop() {
          heard = null; // whoever keeps the watch no longer keeps the listener
          off();
          endSubscription();
        },
      };
    },
  };
}
