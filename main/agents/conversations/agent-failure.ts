import { redactSecretText } from '#local-api/agents/agent-events/redaction.ts';
import type { AgentFailureEnvelope } from '#shared/agents/contract/requests.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';

const MAX_MESSAGE_LENGTH = 4_000;

/** A failure as data. Secrets are taken out. */
export function agentFailure(error: unknown): AgentFailureEnvelope {
  const code = usableText(fieldsOf(error)['code']) ?? 'AGENT_OPERATION_FAILED';
  const message = redactSecretText(describeError(error)).trim().slice(0, MAX_MESSAGE_LENGTH);
  return { agentFailure: { code, message: message || 'The agent could not do this.' } };
}
