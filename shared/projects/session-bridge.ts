import type { ProjectSessionContext, ProjectSessionSnapshot } from './project-session-contract.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

/** Names one message port; the port itself arrives as a window message, before or after the answer. */
interface SessionConnection {
  readonly connection: string;
  readonly hostGeneration: string;
}

interface SessionConnectionRequest {
  readonly projectContext: ProjectSessionContext;
  readonly instanceId: string;
}
interface AgentConnectionRequest extends SessionConnectionRequest {
  readonly sessionId: string;
}
interface TerminalConnectionRequest extends SessionConnectionRequest {
  readonly id: string;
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

/** The open projects of the window, and the live agents and terminals in them. */
export interface SessionBridge {
  readProjectSessions(): Promise<ProjectSessionSnapshot>;
  onProjectSessionsChanged(listener: (snapshot: ProjectSessionSnapshot) => void): Unsubscribe;

  connectAgentSession(request: AgentConnectionRequest): Promise<SessionConnection>;
  connectTerminalSession(request: TerminalConnectionRequest): Promise<SessionConnection>;
  onSessionRuntimeFailure(listener: (failure: SessionRuntimeFailure) => void): Unsubscribe;
}
