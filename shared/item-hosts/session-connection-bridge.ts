import { request, subscription } from '../bridge-member.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';

/** Names one message port; the port itself arrives as a window message, before or after the answer. */
interface SessionConnection {
  readonly connection: string;
  readonly hostGeneration: string;
}

interface SessionConnectionRequest {
  readonly projectContext: ProjectSessionContext;
  readonly instanceId: string;
}

interface SessionRuntimeFailure {
  readonly kind: 'agent' | 'terminal';
  /** The agent session's id or the terminal's. */
  readonly id: string;
  readonly instanceId: string;
  readonly message: string;
}

/** The `type` of the window message that carries a session's port. */
export const SESSION_PORT_MESSAGE = 'marrovek-session-port';

/** The live agents and terminals of the window. */
export const sessionConnectionBridge = {
  connectAgentSession: request<SessionConnectionRequest & { readonly sessionId: string }, SessionConnection>(
    'agent:session-connect',
  ),
  connectTerminalSession: request<SessionConnectionRequest & { readonly id: string }, SessionConnection>(
    'terminal:connect',
  ),
  onSessionRuntimeFailure: subscription<SessionRuntimeFailure>('session:failure'),
};

/** Comes with the port, which the bridge hands to the page. */
export const sessionPort = subscription<SessionConnection>('session:port');
