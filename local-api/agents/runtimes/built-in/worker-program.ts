import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import type { VerifyModel } from '#shared/agents/models/model-lease.ts';
import { parseFields, usableText } from '#shared/fields.ts';
import type { Environment } from '../../../programs/process-invocation.ts';
import { runProgram, type RunOptions } from '../../../programs/run-program.ts';
import { redactSecretText } from '../../agent-events/redaction.ts';
import type { AgentProgram } from '../agent-runtime.ts';
import { buildMarroVekAgentEnvironment } from './worker-environment.ts';

export interface WorkerProgramOptions {
  /** Runs the worker's file. */
  readonly scriptProgram: string;
  /** The variable that must be "1" for it, if any. */
  readonly scriptSwitch: string | null;
  readonly workerPath: string;
  /** The agent's own folder among the user's data. */
  readonly profilePath: string;
  /** That of programs which the user starts in a terminal. */
  readonly readEnvironment: () => Promise<Environment>;
}

/** As long as for other agents: a busy computer must not take its own for broken. */
const VERSION_MS = 20_000;
/** A large model on this machine is loaded first, and may think before each of its two answers. */
const VERIFY_MS = 180_000;
const MAX_OUTPUT = 64 * 1024;

export type WorkerProgram = ReturnType<typeof createWorkerProgram>;

/** The program of the built-in agent, which comes with the application. */
export function createWorkerProgram(options: WorkerProgramOptions) {
  const { scriptProgram, scriptSwitch, workerPath, profilePath } = options;
  let version: Promise<string> | null = null;

  function prepareEnvironment(inherited: Environment): Environment {
    const environment = buildMarroVekAgentEnvironment(inherited, { profilePath });
    return scriptSwitch === null ? environment : { ...environment, [scriptSwitch]: '1' };
  }

  function run(
    mode: string,
    limits: Pick<RunOptions, 'timeoutMs' | 'privateInput'>,
    signal?: AbortSignal,
    inherited: Environment = process.env,
  ) {
    const environment = prepareEnvironment(inherited);
    const folder = path.dirname(workerPath);
    const bounds = { maxOutputBytes: MAX_OUTPUT, mercyMs: 0, ...limits };
    return runProgram(scriptProgram, [workerPath, mode], { folder, environment, ...bounds }, signal);
  }

  async function readVersion(): Promise<string> {
    const { code, stdout, stderr, stopped } = await run('--version', { timeoutMs: VERSION_MS });
    if (stopped || code !== 0 || stdout === '') throw new Error(stderr || 'The worker gave no answer.');
    return stdout.trim();
  }

  /** Fails when the build is damaged. It can't change while it runs, so one look is enough when it is not. */
  async function find(): Promise<AgentProgram> {
    version ??= readVersion();
    try {
      const [known, inherited] = await Promise.all([version, options.readEnvironment()]);
      return {
        executablePath: scriptProgram,
        argsPrefix: [workerPath],
        environment: prepareEnvironment(inherited),
        version: known,
      };
    } catch (error) {
      version = null;
      console.warn('The built-in agent could not be started:', redactSecretText(error));
      throw codedError(
        'RUNTIME_DISCOVERY_FAILED',
        'This MarroVek build could not start its managed Agent kernel. Update or reinstall MarroVek, then retry.',
      );
    }
  }

  const verifyModel: VerifyModel = async (configuration, { signal }) => {
    const privateInput = JSON.stringify(configuration);
    const limits = { timeoutMs: VERIFY_MS, privateInput };
    const { stdout, stopped } = await run('--verify-model', limits, signal, await options.readEnvironment());
    if (stopped) throw connectionError(stopped === 'late' ? 'TIMEOUT' : 'CANCELLED');
    const { verified, code } = parseFields(stdout) ?? {};
    if (verified !== true) throw connectionError(usableText(code) ?? 'VERIFICATION_FAILED');
  };

  return Object.freeze({ find, verifyModel });
}
