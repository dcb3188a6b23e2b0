import { redactSecretText } from '#local-api/agents/agent-events/redaction.ts';
import {
  MAX_FAILURE_FIELD_LENGTH,
  MAX_FAILURE_MESSAGE_LENGTH,
  type AgentFailureEnvelope,
  type AgentOperationFailure,
} from '#shared/agents/contract/operation-failure.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';

const ACTIONS = new Map<string, AgentOperationFailure['actions']>([
  ['AUTHENTICATION_REQUIRED', ['sign-in', 'refresh']],
  ['RUNTIME_SETUP_REQUIRED', ['learn-more', 'refresh']],
  ['RUNTIME_NOT_INSTALLED', ['learn-more', 'refresh']],
  ['RUNTIME_VERSION_UNSUPPORTED', ['update', 'refresh']],
]);

/** A failure as data, with what the user can do about it. Secrets are taken out. */
export function agentFailure(error: unknown): AgentFailureEnvelope {
  const given = fieldsOf(error);
  const code = usableText(given['code'])?.slice(0, MAX_FAILURE_FIELD_LENGTH) ?? 'AGENT_OPERATION_FAILED';
  const message = redactSecretText(describeError(error)).trim().slice(0, MAX_FAILURE_MESSAGE_LENGTH);
  const stage = usableText(given['stage'])?.slice(0, MAX_FAILURE_FIELD_LENGTH);
  return {
    agentFailure: {
      schemaVersion: 1,
      code,
      message: message || 'The agent could not do this.',
      retryable: given['retryable'] !== false,
      actions: ACTIONS.get(code) ?? [],
      ...(stage && { stage }),
    },
  };
}
