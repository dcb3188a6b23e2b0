import type { AgentRuntimeFinding } from '#local-api/agents/runtimes/runtime-manifest.ts';
import { runBoundedProcessProbe } from '#local-api/programs/process-probe.ts';
import { hostError } from '#shared/item-hosts/host-rpc.ts';
import type { InstalledAgents } from '../installed/installed-agents.ts';

const VERSION_MS = 4_000;

/** The user's own program of this agent, ready to be started, or an error that says what is missing. */
export async function findAgentRuntimeProgram(
  agents: InstalledAgents,
  runtimeId: string,
): Promise<AgentRuntimeFinding> {
  const program = await agents.findRuntimeProgram(runtimeId);
  const { displayName, executablePath } = program;
  const environment = { ...program.environment, TERM: 'dumb', MARROVEK_AGENT: '1' };
  const label = displayName;
  const { stdout, stderr } = await runBoundedProcessProbe(executablePath, ['--version'], {
    env: environment,
    timeoutMs: VERSION_MS,
    label,
  });
  const version = /\d+\.\d+\.\d+/u.exec(stdout + stderr)?.[0] ?? null;
  if (version === null) {
    const message = `The installed ${label} version could not be verified. Update it and refresh.`;
    throw hostError('RUNTIME_VERSION_UNVERIFIED', message);
  }
  return {
    provider: runtimeId,
    status: 'ready',
    code: 'READY',
    message: `${label} is ready.`,
    version,
    minimumVersion: null,
    executablePath,
    environment,
  };
}
