import { isFields } from '../../fields.ts';
import { assertRecord, checkFields, enumValue, optionalText, text } from './validation.ts';

/*
 * A request that fails would reach the page as a message alone. Failures of agents cross as data instead, in the place of
 * the answer, so that the page knows what the user can do about them.
 */

export const AGENT_FAILURE_ACTIONS = ['sign-in', 'refresh', 'learn-more', 'update'] as const;
export type AgentFailureAction = (typeof AGENT_FAILURE_ACTIONS)[number];

export interface AgentOperationFailure {
  readonly schemaVersion: 1;
  readonly code: string;
  /** For people. Secrets have been taken out. */
  readonly message: string;
  readonly retryable: boolean;
  readonly actions: readonly AgentFailureAction[];
  readonly runtimeId?: string;
  readonly operation?: string;
  readonly stage?: string;
  readonly status?: string;
}

export interface AgentFailureEnvelope {
  readonly agentFailure: AgentOperationFailure;
}

const MAX_FAILURE_ACTIONS = 4;
export const MAX_FAILURE_MESSAGE_LENGTH = 4_000;
export const MAX_FAILURE_FIELD_LENGTH = 160;

/** The failure that came in place of an answer; null when it is an answer. */
export function readAgentOperationFailure(answer: unknown): AgentOperationFailure | null {
  if (!isFields(answer) || !Object.hasOwn(answer, 'agentFailure')) return null;
  const failure = assertRecord(answer['agentFailure'], 'Agent operation failure');
  if (failure['schemaVersion'] !== 1) throw new TypeError('Unsupported Agent failure version.');
  const field = optionalText(MAX_FAILURE_FIELD_LENGTH);
  checkFields(failure, 'Agent failure', {
    message: text(MAX_FAILURE_MESSAGE_LENGTH),
    code: text(MAX_FAILURE_FIELD_LENGTH),
    runtimeId: field,
    operation: field,
    stage: field,
    status: field,
  });
  if (typeof failure['retryable'] !== 'boolean') throw new TypeError('Invalid Agent failure retry policy.');
  const { actions } = failure;
  if (!Array.isArray(actions) || actions.length > MAX_FAILURE_ACTIONS) {
    throw new TypeError('Invalid Agent failure actions.');
  }
  for (const action of actions) enumValue(action, 'Agent failure action', AGENT_FAILURE_ACTIONS);
  return failure as unknown as AgentOperationFailure;
}
