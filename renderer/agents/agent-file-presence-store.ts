import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { AgentFilePresenceStore } from './agent-file-presence.ts';

/** Which agents work on which files; null while there is no service that reports it. */
export const agentFilePresenceStore = createStore(globalThis.marrovekDesktop);

function createStore(desktop: DesktopBridge | undefined): AgentFilePresenceStore | null {
  const { subscribeAgentActivity, onAgentActivityEvent, unsubscribeAgentActivity } = desktop ?? {};
  if (!subscribeAgentActivity || !onAgentActivityEvent || !unsubscribeAgentActivity) return null;
  return new AgentFilePresenceStore({
    subscribe: subscribeAgentActivity,
    onEvent: onAgentActivityEvent,
    unsubscribe: unsubscribeAgentActivity,
  });
}
