import { spawn, type ChildProcessByStdio } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';

export type GitProcess = ChildProcessByStdio<Writable, Readable, Readable>;

/** Git removes what it has half done before it ends; whoever needs longer hangs. */
const MERCY_MS = 5_000;

const running = new Set<GitProcess>();

/** Starts git without a shell and without a terminal on which it could ask. It does not outlive this process. */
export function startGit(
  args: readonly string[],
  options: {
    readonly folder: string | undefined;
    readonly environment: NodeJS.ProcessEnv;
    readonly input: string;
  },
): GitProcess {
  const child = spawn('git', args, {
    cwd: options.folder,
    env: options.environment,
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
    // A session of its own has no terminal, and can be ended as a whole.
    detached: process.platform !== 'win32',
  });
  child.stdin.on('error', () => {}); // git may end before it has read everything, and says itself why
  child.stdin.end(options.input);
  if (running.size === 0) process.on('exit', endAll);
  running.add(child);
  const forget = () => {
    running.delete(child);
    if (running.size === 0) process.off('exit', endAll);
  };
  child.once('error', forget);
  child.once('close', forget);
  return child;
}

export function endGit(child: GitProcess): void {
  signalFamily(child, 'SIGTERM');
  const timer = setTimeout(() => signalFamily(child, 'SIGKILL'), MERCY_MS);
  child.once('close', () => clearTimeout(timer));
}

function endAll(): void {
  for (const child of running) signalFamily(child, 'SIGTERM');
}

/** Git leaves much of its work to children, which would go on and keep its output open. */
function signalFamily({ pid }: GitProcess, signal: NodeJS.Signals): void {
  if (pid === undefined) return; // it has not started
  if (process.platform === 'win32') {
    const killer = spawn('taskkill', ['/pid', String(pid), '/t', '/f'], {
      stdio: 'ignore',
      windowsHide: true,
    });
    killer.on('error', () => {});
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // It has just ended.
  }
}
