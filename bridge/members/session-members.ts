import type { BridgeKit } from '#runtime/port.ts';
import { SESSION_PORT_MESSAGE, type SessionBridge } from '#shared/projects/session-bridge.ts';
import type { MemberForms } from './member-forms.ts';

export function sessionMembers({ request, inquiry, subscription }: MemberForms): SessionBridge {
  return {
    readProjectSessions: inquiry('project-sessions:read'),
    onProjectSessionsChanged: subscription('project-sessions:changed'),

    connectAgentSession: request('agent:session-connect'),
    connectTerminalSession: request('terminal:connect'),
    onSessionRuntimeFailure: subscription('session:failure'),
  };
}

/** A message port cannot be an answer; the page gets it as a message of its own window. */
export function forwardSessionPorts(kit: BridgeKit): void {
  kit.on('session:port', (binding, ports) => {
    window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [...ports]);
  });
}
