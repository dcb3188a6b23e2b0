import { subscription } from '../bridge-member.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';

/** Names one message port; the port itself arrives as a window message, before or after the answer. */
export interface SessionConnection {
  readonly connection: string;
  readonly hostGeneration: string;
}

export interface SessionConnectionRequest {
  readonly projectContext: ProjectSessionContext;
  readonly instanceId: string;
}

/** The `type` of the window message that carries a session's port. */
export const SESSION_PORT_MESSAGE = 'marrovek-session-port';

/** Comes with the port, which the bridge hands to the page. */
export const sessionPort = subscription<SessionConnection>('session:port');
