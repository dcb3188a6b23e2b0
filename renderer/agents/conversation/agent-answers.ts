/*
 * Carries agent failures across a throw: `answerOf` hangs the failure it finds in an answer on the
 * Error, and `failureOf` reads it there again, so its code is not lost.
 */
import type { AgentFailureEnvelope, AgentOperationFailure } from '#shared/agents/contract/requests.ts';
import { isFields } from '#shared/fields.ts';

/** The answer itself; a failure that came in its place is thrown. */
export function answerOf<Answer>(answer: Answer): Exclude<Answer, AgentFailureEnvelope> {
  if (isFields(answer) && 'agentFailure' in answer) {
    const failure = answer['agentFailure'] as AgentOperationFailure;
    throw Object.assign(new Error(failure.message), { failure });
  }
  return answer as Exclude<Answer, AgentFailureEnvelope>;
}

export function failureOf(error: unknown): AgentOperationFailure {
  const known = (error as { readonly failure?: AgentOperationFailure }).failure;
  const message = error instanceof Error ? error.message : String(error);
  // An error without a failure of its own keeps its message under the code `unknown`.
  return known ?? { code: 'unknown', message };
}
