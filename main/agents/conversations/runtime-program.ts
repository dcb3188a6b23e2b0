import { findAgentRuntime } from '#local-api/agents/runtimes/agent-runtimes.ts';
import { checkAgentProgram } from '#local-api/agents/runtimes/check-program.ts';
import type { AgentRuntimeFinding } from '#local-api/agents/runtimes/runtime-manifest.ts';
import type { InstalledAgents } from '../installed/installed-agents.ts';

/** The user's own program of this agent, ready to be started, or an error that says what is missing. */
export async function findAgentRuntimeProgram(
  agents: InstalledAgents,
  runtimeId: string,
): Promise<AgentRuntimeFinding> {
  const program = await agents.findRuntimeProgram(runtimeId);
  const environment = { ...program.environment, TERM: 'dumb', MARROVEK_AGENT: '1' };
  const version = await checkAgentProgram(findAgentRuntime(runtimeId)!, { ...program, environment });
  return {
    provider: runtimeId,
    status: 'ready',
    code: 'READY',
    message: `${program.displayName} is ready.`,
    version,
    minimumVersion: null,
    executablePath: program.executablePath,
    environment,
  };
}
