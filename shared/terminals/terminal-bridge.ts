import { message, request, subscription } from '../bridge-member.ts';
import type { SessionConnection, SessionConnectionRequest } from '../item-hosts/session-connection.ts';

export const terminalBridge = {
  createTerminal: request('terminal:create'),
  connectTerminalSession: request<SessionConnectionRequest & { readonly id: string }, SessionConnection>(
    'terminal:connect',
  ),
  writeTerminal: message('terminal:input'),
  resizeTerminal: message('terminal:resize'),
  updateTerminalAppearance: message('terminal:appearance'),
  closeTerminal: request('terminal:close'),
  onTerminalData: subscription('terminal:data'),
  onTerminalExit: subscription('terminal:exit'),
};
