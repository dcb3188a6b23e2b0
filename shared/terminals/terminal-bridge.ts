import { request } from '../bridge-member.ts';
import type { SessionConnection, SessionConnectionRequest } from '../item-hosts/session-connection.ts';
import type { TerminalCreateRequest, TerminalInstance, TerminalSession } from './terminal-records.ts';

/** The answer names the port, and the terminal for a page that did not start it. */
export interface TerminalConnection extends SessionConnection {
  readonly terminal: TerminalSession;
}

/**
 * Starts terminals. All that goes on in them uses the port that `connectTerminalSession` brings; `terminal-frames.ts`
 * tells how.
 */
export const terminalBridge = {
  createTerminal: request<TerminalCreateRequest, TerminalSession>('terminal:create'),
  connectTerminalSession: request<SessionConnectionRequest & TerminalInstance, TerminalConnection>(
    'terminal:connect',
  ),
};
