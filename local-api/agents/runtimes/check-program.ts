import { codedError } from '#shared/coded-error.ts';
import type { AgentLocalConnection } from '#shared/agents/installed/local-connection.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import { runBoundedProcessProbe } from '../../programs/process-probe.ts';
import type { AgentProgram, AgentRuntime, AskProgram } from './agent-runtime.ts';

const DISCOVERY_FAILED = 'RUNTIME_DISCOVERY_FAILED';
/** A busy computer takes seconds to start a program. */
const ANSWER_MS = 20_000;
/** A program that cannot start says there what to do. */
const LAST_LINES = 4;
const MAX_ANSWER_BYTES = 64 * 1024;

type FoundProgram = Pick<AgentProgram, 'executablePath' | 'environment'>;

/** The user's own program of an agent, ready to be started. Fails with what the user can do about one that cannot be. */
export async function checkAgentProgram(runtime: AgentRuntime, found: FoundProgram): Promise<AgentProgram> {
  const { ask, environment } = approachProgram(runtime, found);
  const version = await readVersion(runtime, ask);
  await checkUse(runtime, version, ask);
  if (runtime.signsInByItself) {
    await runtime.checkAccount?.(ask, environment).catch((error: unknown) => {
      if (codeOf(error) !== DISCOVERY_FAILED) throw error; // what it cannot tell, its start shows
    });
  }
  return { executablePath: found.executablePath, environment, version };
}

/** What a program tells of itself while nobody needs it. It never fails: what is wrong is part of the answer. */
export async function inspectAgentProgram(
  runtime: AgentRuntime,
  search: Promise<FoundProgram>,
  signal: AbortSignal,
): Promise<Omit<AgentLocalConnection, 'scannedAt'>> {
  let version: string | null = null;
  try {
    const { ask, environment } = approachProgram(runtime, await search, signal);
    version = await readVersion(runtime, ask);
    await checkUse(runtime, version, ask);
    const isReady = (await runtime.checkAccount?.(ask, environment)) ?? false;
    return { version, isReady, failureCode: null };
  } catch (error) {
    return { version, isReady: false, failureCode: codeOf(error) };
  }
}

function approachProgram(
  { displayName: label, probeEnvironment }: AgentRuntime,
  { executablePath, environment: inherited }: FoundProgram,
  signal?: AbortSignal,
) {
  const environment = { ...inherited, TERM: 'dumb', MARROVEK_AGENT: '1' };
  const ask: AskProgram = async (args, timeoutMs = ANSWER_MS) => {
    const { code, stdout, stderr } = await runBoundedProcessProbe(executablePath, args, {
      // By the first, a wrapper of the user can tell a question from a start.
      env: { ...environment, MARROVEK_AGENT_PROBE: '1', NO_COLOR: '1', ...probeEnvironment },
      timeoutMs,
      maxOutputBytes: MAX_ANSWER_BYTES,
      label,
      signal,
    }).catch((error: unknown) => {
      throw codedError(DISCOVERY_FAILED, describeError(error));
    });
    return { code, text: `${stdout}\n${stderr}` };
  };
  return { ask, environment };
}

async function readVersion({ displayName: label }: AgentRuntime, ask: AskProgram): Promise<string> {
  const { code, text } = await ask(['--version']);
  if (code !== 0) {
    const words = text.trim().split('\n').slice(-LAST_LINES).join('\n');
    throw codedError('PROGRAM_BROKEN', redactSecretText(words) || `${label} has ended with code ${code}.`);
  }
  const version = /\d+\.\d+\.\d+/u.exec(text)?.[0];
  if (version !== undefined) return version;
  const message = `The installed ${label} version could not be verified. Update it and refresh.`;
  throw codedError('RUNTIME_VERSION_UNVERIFIED', message);
}

async function checkUse(
  { displayName: label, minimumVersion, checkProgram }: AgentRuntime,
  version: string,
  ask: AskProgram,
): Promise<void> {
  if (minimumVersion !== undefined && isOlder(version, minimumVersion)) {
    const message = `${label} ${version} is older than the tested baseline ${minimumVersion}.`;
    throw codedError('RUNTIME_VERSION_UNSUPPORTED', message);
  }
  await checkProgram?.(ask);
}

function codeOf(error: unknown): string {
  const { code } = fieldsOf(error);
  return typeof code === 'string' ? code : DISCOVERY_FAILED;
}

function isOlder(version: string, other: string): boolean {
  return version.localeCompare(other, 'en', { numeric: true }) < 0;
}
