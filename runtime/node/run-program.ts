import { spawn } from 'node:child_process';

export interface ProgramResult {
  /** Null when a signal ended it. */
  readonly code: number | null;
  readonly output: string;
  readonly errors: string;
}

/** Runs a program of the system to its end. It gets no shell, and does not outlive this process. */
export function runProgram(
  file: string,
  args: readonly string[],
  options: { input?: string; environment?: Readonly<Record<string, string>>; timeoutMs?: number } = {},
): Promise<ProgramResult> {
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
      env: { ...process.env, ...options.environment },
      ...(options.timeoutMs !== undefined && { timeout: options.timeoutMs }),
    });
    const end = () => void child.kill();
    process.once('exit', end);
    let output = '';
    let errors = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => void (output += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => void (errors += text));
    child.stdin.on('error', () => {}); // it may end without reading
    child.stdin.end(options.input ?? '');
    child.once('error', reject);
    child.once('close', (code) => {
      process.off('exit', end);
      resolve({ code, output, errors });
    });
  });
}

/** Runs the first of these programs that is installed; null when none is. */
export async function runFirstInstalled(
  programs: readonly (readonly [file: string, args: readonly string[]])[],
  environment: Readonly<Record<string, string>> = {},
): Promise<ProgramResult | null> {
  for (const [file, args] of programs) {
    try {
      return await runProgram(file, args, { environment });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
  return null;
}
