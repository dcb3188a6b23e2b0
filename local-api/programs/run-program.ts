import { startProgram, type ProgramEnd, type ProgramOptions } from './start-program.ts';

export interface RunOptions extends ProgramOptions {
  readonly timeoutMs: number;
  /** The time is that between two signs of life: whatever goes on saying something may take as long as it needs. */
  readonly endsWhenSilent?: boolean;
  /** A longer output ends the program. */
  readonly maxOutputBytes: number;
  /** Called with each part of the output: whether what has come is all that is wanted. */
  readonly isEnough?: (part: Buffer) => boolean;
  readonly input?: string;
}

export interface ProgramResult extends ProgramEnd {
  readonly output: Buffer;
  /** The output as text. */
  readonly stdout: string;
  /** Its end, when it is longer than the output may be. */
  readonly stderr: string;
  /** Why the program was ended before it had ended by itself. */
  readonly stopped: 'cancelled' | 'late' | 'long' | null;
}

/** Runs a program to its end, or until it takes too long or says too much. Fails only when it cannot be started. */
export async function runProgram(
  file: string,
  args: readonly string[],
  {
    timeoutMs,
    endsWhenSilent = false,
    maxOutputBytes,
    isEnough = () => false,
    input = '',
    ...options
  }: RunOptions,
  signal?: AbortSignal,
): Promise<ProgramResult> {
  if (signal?.aborted) {
    return {
      output: Buffer.alloc(0),
      stdout: '',
      stderr: '',
      code: null,
      signal: null,
      stopped: 'cancelled',
    };
  }
  const program = startProgram(file, args, options);
  let stopped: ProgramResult['stopped'] = null;
  const stop = (reason: 'cancelled' | 'late' | 'long'): void => {
    stopped ??= reason;
    program.end();
  };
  const output: Buffer[] = [];
  let outputBytes = 0;
  program.stdout.on('data', (part: Buffer) => {
    if (stopped === 'long') return;
    output.push(part);
    outputBytes += part.length;
    if (isEnough(part) || outputBytes > maxOutputBytes) stop('long');
  });
  const errors: Buffer[] = [];
  let errorBytes = 0;
  program.stderr.on('data', (part: Buffer) => {
    errors.push(part);
    errorBytes += part.length;
    while (errorBytes - errors[0]!.length >= maxOutputBytes) errorBytes -= errors.shift()!.length;
  });
  program.stdin.end(input);

  const timer = setTimeout(stop, timeoutMs, 'late');
  if (endsWhenSilent)
    for (const stream of [program.stdout, program.stderr]) stream.on('data', () => timer.refresh());
  const cancel = () => stop('cancelled');
  signal?.addEventListener('abort', cancel);
  try {
    const end = await program.ended;
    const said = Buffer.concat(output);
    return {
      ...end,
      output: said,
      get stdout() {
        return said.toString();
      },
      stderr: Buffer.concat(errors).toString(),
      stopped,
    };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
