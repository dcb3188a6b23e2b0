import { inquiry, request, subscription } from '../bridge-member.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';
import type { ItemExecutionRequest, ItemExecutionSummary } from './item-execution.ts';

/** The process of an agent or a terminal has failed, or has ended unasked. */
export interface SessionRuntimeFailure {
  readonly kind: 'agent' | 'terminal';
  /** The agent session's id or the terminal's; null when it failed before it had one. */
  readonly id: string | null;
  readonly instanceId: string | null;
  readonly code: string;
  readonly message: string;
}

/** What runs in the background of the window: agents and terminals. */
export const itemExecutionBridge = {
  /** Those of this opening of the project, also those that a page before this one has started. */
  listItemExecutions: request<
    { readonly projectContext: ProjectSessionContext },
    readonly ItemExecutionSummary[]
  >('item-execution:list'),
  terminateItemExecution: request<ItemExecutionRequest, ItemExecutionSummary>('item-execution:terminate'),
  retryItemExecutionCleanup: request<ItemExecutionRequest, ItemExecutionSummary>(
    'item-execution:retry-cleanup',
  ),
  openItemExecutionManager: inquiry<void>('item-execution:manage'),
  onSessionRuntimeFailure: subscription<SessionRuntimeFailure>('session:failure'),
};
