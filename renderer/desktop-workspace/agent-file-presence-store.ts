import type { DesktopBridge } from '#shared/desktop-bridge/desktop-bridge.ts';
import { AgentFilePresenceStore } from '#ui/agent-presence/agent-file-presence.ts';

/** The agents at the files of this window; null where none can run in its terminals. */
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
