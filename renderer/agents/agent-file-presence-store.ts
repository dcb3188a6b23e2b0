import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { createFilePresence } from './agent-file-presence.ts';

/** Which agents work on which files; null while there is no service that reports it. */
export const agentFilePresenceStore = createStore(globalThis.marrovekDesktop);

function createStore({ subscribeAgentActivity, onAgentActivityEvent }: Partial<DesktopBridge> = {}) {
  return subscribeAgentActivity && onAgentActivityEvent
    ? createFilePresence({ subscribeAgentActivity, onAgentActivityEvent })
    : null;
}
