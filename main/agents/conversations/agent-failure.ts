import { redactSecretText } from '#local-api/agents/agent-events/redaction.ts';
import { codedError, codeOf, type CodedError } from '#shared/coded-error.ts';
import { describeError } from '#shared/describe-error.ts';

const MAX_MESSAGE_LENGTH = 4_000;

/** A failure for the page. Secrets are taken out. */
export function agentFailure(error: unknown): CodedError {
  const code = codeOf(error) ?? 'AGENT_OPERATION_FAILED';
  const message = redactSecretText(describeError(error)).trim().slice(0, MAX_MESSAGE_LENGTH);
  return codedError(code, message || 'The agent could not do this.');
}
