/*
 * Forwards a named call to a host and casts its answer to the type belonging to that name,
 * unchecked at run time; without timeoutMs the options stay empty.
 */
import type { AgentHostAnswers, AgentHostCalls } from '#local-api/agents/conversation/agent-host-calls.ts';
import type { UtilityHost } from '../../item-hosts/utility-host.ts';

/** Asks the process of a conversation. */
export function callAgentHost<Name extends keyof AgentHostCalls>(
  host: UtilityHost,
  name: Name,
  args: AgentHostCalls[Name],
  timeoutMs?: number,
): Promise<AgentHostAnswers[Name]> {
  return host.call(name, args, timeoutMs === undefined ? {} : { timeoutMs }) as Promise<
    AgentHostAnswers[Name]
  >;
}
