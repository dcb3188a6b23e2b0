import { message, request } from '../bridge-member.ts';
import type { SessionConnection, SessionConnectionRequest } from '../item-hosts/session-connection.ts';
import type { ProjectSessionContext, ProjectSessionFailure } from '../projects/project-session-contract.ts';
import type {
  TerminalCreateRequest,
  TerminalDefaultColors,
  TerminalInstance,
  TerminalSession,
  TerminalSize,
} from './terminal-records.ts';

export interface TerminalRequest extends TerminalInstance {
  readonly projectContext: ProjectSessionContext;
}

/** The answer names the port, and the terminal for a page that did not start it. */
export interface TerminalConnection extends SessionConnection {
  readonly terminal: TerminalSession;
}

/**
 * Starts and ends terminals. What they show arrives over the port that `connectTerminalSession` brings, in the frames
 * of `terminal-frames.ts`; keys, sizes and colours can go either way.
 */
export const terminalBridge = {
  createTerminal: request<TerminalCreateRequest, TerminalSession | ProjectSessionFailure>('terminal:create'),
  connectTerminalSession: request<SessionConnectionRequest & TerminalInstance, TerminalConnection>(
    'terminal:connect',
  ),
  writeTerminal: message<TerminalRequest & { readonly data: string }>('terminal:input'),
  resizeTerminal: message<TerminalRequest & TerminalSize>('terminal:resize'),
  updateTerminalAppearance: message<TerminalRequest & { readonly defaultColors: TerminalDefaultColors }>(
    'terminal:appearance',
  ),
  closeTerminal: request<TerminalRequest, true | ProjectSessionFailure>('terminal:close'),
};
