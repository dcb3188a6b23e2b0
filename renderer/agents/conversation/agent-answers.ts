import {
  readAgentOperationFailure,
  type AgentFailureEnvelope,
  type AgentOperationFailure,
} from '#shared/agents/contract/operation-failure.ts';

/** The answer itself; a failure that came in its place is thrown. */
export function answerOf<Answer>(answer: Answer): Exclude<Answer, AgentFailureEnvelope> {
  const failure = readAgentOperationFailure(answer);
  if (failure) throw Object.assign(new Error(failure.message), { failure });
  return answer as Exclude<Answer, AgentFailureEnvelope>;
}

export function failureOf(error: unknown): AgentOperationFailure {
  const known = (error as { readonly failure?: AgentOperationFailure }).failure;
  const message = error instanceof Error ? error.message : String(error);
  return known ?? { schemaVersion: 1, code: 'unknown', message, retryable: true, actions: [] };
}
