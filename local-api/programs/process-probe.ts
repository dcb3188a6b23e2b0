import { homedir } from 'node:os';
import path from 'node:path';
import type { Environment } from './process-invocation.ts';
import { runProgram } from './run-program.ts';
import type { ProgramEnd } from './start-program.ts';

export interface ProbeOptions {
  /** The environment of this process when absent. */
  readonly env?: Environment;
  /** The home folder when absent: in a project, its own programs may come first. */
  readonly cwd?: string;
  /** At most 15 seconds, whatever is asked for. */
  readonly timeoutMs?: number;
  /** Of both outputs together. */
  readonly maxOutputBytes?: number;
  readonly signal?: AbortSignal | undefined;
  /** What failure messages begin with. */
  readonly label?: string;
  /** What the program has started may go on when it ends by itself. */
  readonly leavesOthers?: boolean;
}

export interface ProbeResult extends ProgramEnd {
  readonly stdout: string;
  readonly stderr: string;
}

const DEFAULT_TIMEOUT_MS = 1_500;
const MAX_TIMEOUT_MS = 15_000;
const DEFAULT_MAX_OUTPUT_BYTES = 16 * 1024;
/** A shell that is ended in its start-up files takes back their locks, for which each later shell would wait. */
const MERCY_MS = 1_000;
const MAX_ARGUMENTS = 16;
const MAX_ARGUMENT_LENGTH = 4_096;

const STOPPED = {
  cancelled: 'was cancelled.',
  late: 'timed out.',
  long: 'output exceeded the safety limit.',
};

/** Runs one short program without a shell. It never runs longer and never says more than it may. */
export async function runBoundedProcessProbe(
  executablePath: string,
  args: readonly string[],
  options: ProbeOptions = {},
): Promise<ProbeResult> {
  validateLaunch(executablePath, args);
  const { label = 'Desktop process probe', maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES } = options;
  const { code, signal, stdout, stderr, stopped } = await runProgram(
    executablePath,
    args,
    {
      folder: options.cwd ?? homedir(),
      environment: options.env,
      timeoutMs: Math.max(1, Math.min(options.timeoutMs ?? DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS)),
      maxOutputBytes,
      mercyMs: MERCY_MS,
      leavesOthers: options.leavesOthers ?? false,
    },
    options.signal,
  ).catch((error: unknown) => {
    throw new Error(`${label} could not start.`, { cause: error });
  });
  const isLong = Buffer.byteLength(stdout + stderr) > maxOutputBytes;
  const reason = stopped ?? (isLong ? 'long' : null);
  if (reason) throw new Error(`${label} ${STOPPED[reason]}`);
  return { code, signal, stdout, stderr };
}

function validateLaunch(executablePath: unknown, args: unknown): void {
  const isSafe = (value: unknown): value is string => typeof value === 'string' && !/[\r\n\0]/.test(value);
  if (
    !isSafe(executablePath) ||
    !(path.posix.isAbsolute(executablePath) || path.win32.isAbsolute(executablePath))
  ) {
    throw new TypeError('Local Agent probes require a safe absolute executable path.');
  }
  const isArgument = (value: unknown) => isSafe(value) && value.length <= MAX_ARGUMENT_LENGTH;
  if (!Array.isArray(args) || args.length > MAX_ARGUMENTS || !args.every(isArgument)) {
    throw new TypeError('Local Agent probe arguments are invalid.');
  }
}
