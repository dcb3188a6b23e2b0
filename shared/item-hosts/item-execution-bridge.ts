import { inquiry, request, subscription } from '../bridge-member.ts';

interface SessionRuntimeFailure {
  readonly kind: 'agent' | 'terminal';
  /** The agent session's id or the terminal's. */
  readonly id: string;
  readonly instanceId: string;
  readonly message: string;
}

/** What runs in the background of the window: agents, terminals, previews. */
export const itemExecutionBridge = {
  listItemExecutions: request('item-execution:list'),
  terminateItemExecution: request('item-execution:terminate'),
  retryItemExecutionCleanup: request('item-execution:retry-cleanup'),
  openItemExecutionManager: inquiry('item-execution:manage'),
  onSessionRuntimeFailure: subscription<SessionRuntimeFailure>('session:failure'),
};
