import { describeError } from '#shared/describe-error.ts';
import { hostError } from '#shared/item-hosts/host-rpc.ts';
import { runBoundedProcessProbe } from '../../programs/process-probe.ts';
import type { AgentProgram, AgentRuntime, AskProgram } from './agent-runtime.ts';

const ANSWER_MS = 5_000;
const MAX_ANSWER_BYTES = 64 * 1024;

/** The user's own program of an agent, ready to be started. Fails with what the user can do about one that cannot be. */
export async function checkAgentProgram(
  { displayName: label, minimumVersion, probeEnvironment, checkProgram }: AgentRuntime,
  { executablePath, environment: inherited }: Pick<AgentProgram, 'executablePath' | 'environment'>,
): Promise<AgentProgram> {
  const environment = { ...inherited, TERM: 'dumb', MARROVEK_AGENT: '1' };
  const ask: AskProgram = async (args, timeoutMs = ANSWER_MS) => {
    const { code, stdout, stderr } = await runBoundedProcessProbe(executablePath, args, {
      env: { ...environment, ...probeEnvironment },
      timeoutMs,
      maxOutputBytes: MAX_ANSWER_BYTES,
      label,
    }).catch((error: unknown) => {
      throw hostError('RUNTIME_DISCOVERY_FAILED', describeError(error));
    });
    return { code, text: `${stdout}\n${stderr}` };
  };

  const { code, text } = await ask(['--version']);
  const version = /\d+\.\d+\.\d+/u.exec(text)?.[0];
  if (code !== 0 || version === undefined) {
    const message = `The installed ${label} version could not be verified. Update it and refresh.`;
    throw hostError('RUNTIME_VERSION_UNVERIFIED', message);
  }
  if (minimumVersion !== undefined && isOlder(version, minimumVersion)) {
    const message = `${label} ${version} is older than the tested baseline ${minimumVersion}.`;
    throw hostError('RUNTIME_VERSION_UNSUPPORTED', message);
  }
  await checkProgram?.(ask);
  return { executablePath, environment, version };
}

function isOlder(version: string, other: string): boolean {
  return version.localeCompare(other, 'en', { numeric: true }) < 0;
}
