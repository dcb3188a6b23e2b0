import { homedir } from 'node:os';
import type { Environment } from '#local-api/programs/process-invocation.ts';
import { runProgram } from '#local-api/programs/run-program.ts';
import { ActivationError } from './activation-error.ts';

const VERIFY_MS = 20_000;
const MAX_VERIFY_BYTES = 512 * 1024;

/** Whether a program that was just installed runs at all. */
export async function verifyProgram(program: string, signal: AbortSignal): Promise<void> {
  const options = {
    folder: homedir(),
    environment: ownCodeOnly(process.env),
    timeoutMs: VERIFY_MS,
    maxOutputBytes: MAX_VERIFY_BYTES,
    mercyMs: 0,
  };
  const { code, stdout, stderr, stopped } = await runProgram(program, ['--version'], options, signal).catch(
    (error: unknown) => {
      throw new ActivationError('process', { cause: error });
    },
  );
  signal.throwIfAborted();
  if (stopped) throw new ActivationError(stopped === 'late' ? 'timeout' : 'process');
  if (code !== 0 || (stdout + stderr).trim() === '') throw new ActivationError('installation');
}

/** Without the variables that would have a program load other code than its own. */
function ownCodeOnly(environment: Environment): Environment {
  const foreign = /^(NODE_OPTIONS|NODE_PATH|BUN_OPTIONS|LD_PRELOAD|LD_LIBRARY_PATH|DYLD_.*)$/i;
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !foreign.test(name)));
}
