import { spawn, type ChildProcess } from 'node:child_process';
import path from 'node:path';
import { resolveProcessInvocation, type Environment } from './process-invocation.ts';

export interface ProbeOptions {
  /** The environment of this process when absent. */
  readonly env?: Environment;
  readonly cwd?: string;
  /** At most ten seconds, whatever is asked for. */
  readonly timeoutMs?: number;
  /** Of both outputs together. */
  readonly maxOutputBytes?: number;
  readonly signal?: AbortSignal | undefined;
  /** What failure messages begin with. */
  readonly label?: string;
  /** What the program starts ends with it when it is killed. Not on Windows. */
  readonly isolatedProcessGroup?: boolean;
}

export interface ProbeResult {
  readonly stdout: string;
  readonly stderr: string;
  /** Null when a signal ended the program. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

const DEFAULT_TIMEOUT_MS = 1_500;
const MAX_TIMEOUT_MS = 10_000;
const DEFAULT_MAX_OUTPUT_BYTES = 16 * 1024;
const MAX_ARGUMENTS = 16;
const MAX_ARGUMENT_LENGTH = 4_096;

/** Runs one short program without a shell. It never runs longer and never says more than it may. */
export async function runBoundedProcessProbe(
  executablePath: string,
  args: readonly string[],
  options: ProbeOptions = {},
): Promise<ProbeResult> {
  validateLaunch(executablePath, args);
  const { signal, label = 'Desktop process probe', maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES } = options;
  if (signal?.aborted) throw new Error(`${label} was cancelled.`);
  const isolated = options.isolatedProcessGroup === true && process.platform !== 'win32';
  const child = start(executablePath, args, options, isolated);
  if (child === null) throw new Error(`${label} could not start.`);

  const outcome = Promise.withResolvers<ProbeResult>();
  const fail = (reason: string): void => {
    kill(child, isolated);
    child.stdout?.destroy();
    child.stderr?.destroy();
    outcome.reject(new Error(`${label} ${reason}`));
  };
  const cancel = () => fail('was cancelled.');
  const timeoutMs = Math.max(1, Math.min(options.timeoutMs ?? DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS));
  const timer = setTimeout(() => fail('timed out.'), timeoutMs).unref();
  signal?.addEventListener('abort', cancel, { once: true });

  const texts = { stdout: '', stderr: '' };
  let bytes = 0;
  for (const name of ['stdout', 'stderr'] as const) {
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
    child[name]?.on('data', (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > maxOutputBytes) fail('output exceeded the safety limit.');
      else texts[name] += decoder.decode(chunk, { stream: true });
    });
    child[name]?.once('end', () => void (texts[name] += decoder.decode()));
  }
  child.once('error', () => fail('could not start.'));
  child.once('close', (code, endSignal) => outcome.resolve({ ...texts, code, signal: endSignal }));
  try {
    return await outcome.promise;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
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

function start(
  executablePath: string,
  args: readonly string[],
  { env, cwd }: ProbeOptions,
  detached: boolean,
): ChildProcess | null {
  try {
    const invocation = resolveProcessInvocation(executablePath, args, env && { env });
    return spawn(invocation.file, invocation.args, {
      ...invocation.options,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached,
      ...(env && { env }),
      ...(cwd !== undefined && { cwd }),
    });
  } catch {
    return null;
  }
}

function kill(child: ChildProcess, isolated: boolean): void {
  if (isolated && child.pid !== undefined) {
    try {
      process.kill(-child.pid, 'SIGKILL');
      return;
    } catch {
      // the group has ended, or may not be signalled as a whole
    }
  }
  child.kill('SIGKILL');
}
