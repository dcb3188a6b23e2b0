import { spawn, type ChildProcess } from 'node:child_process';
import { once, type EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { codedError } from '#shared/coded-error.ts';
import { resolveProcessInvocation, type Environment } from './process-invocation.ts';

export interface ProgramOptions {
  readonly folder?: string | undefined;
  /** That of this process unless given. */
  readonly environment?: Environment | undefined;
  /** Between the request to end and the end by force. Git, for one, removes what it has half done. */
  readonly mercyMs?: number;
  /** When it ends by itself, what it has started may go on: a keeper of passwords, for instance. */
  readonly leavesOthers?: boolean;
  /** Also ends it when this process is killed, which takes a shell beside it. */
  readonly isGuarded?: boolean;
  /** What only this program may know. It reads it from its descriptor 3. */
  readonly privateInput?: string | undefined;
}

export interface RunningProgram {
  readonly stdin: Writable;
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** When it has ended and its output has been read. Fails when it could not be started. */
  readonly ended: Promise<ProgramEnd>;
  /** Ends it with all that it has started. */
  end(): void;
}

export interface ProgramEnd {
  /** Null when a signal ended it. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

const MERCY_MS = 5_000;
const LAST_WORDS_MS = 250;

/** What this process does at its own end for each program that still runs. */
const leavings = new Set<() => void>();

type ReportStart = (pid: number) => () => void;
let reportStart: ReportStart = () => () => {};

/** Tells of every program that this process starts from now on, and, by the returned function, of its end. */
export function observeStartedPrograms(report: ReportStart): void {
  reportStart = report;
}

/** Starts a program without a shell and without a terminal. It does not outlive this process. */
export function startProgram(
  file: string,
  args: readonly string[],
  {
    folder,
    environment = process.env,
    mercyMs = MERCY_MS,
    leavesOthers = false,
    isGuarded = false,
    privateInput,
  }: ProgramOptions = {},
): RunningProgram {
  const invocation = resolveProcessInvocation(file, args, { env: environment });
  const child = spawn(invocation.file, invocation.args, {
    ...invocation.options,
    cwd: folder,
    env: environment,
    stdio: ['pipe', 'pipe', 'pipe', ...(privateInput === undefined ? [] : ['pipe' as const])],
    windowsHide: true,
    // A session of its own has no terminal, and can be ended as a whole.
    detached: process.platform !== 'win32',
  });
  if (!('stdio' in child)) throw tooManyOpenFiles(child, file);
  for (const input of [child.stdin, child.stdio[3] as Writable | undefined]) {
    input?.on('error', () => {}); // it may end without reading
  }
  if (privateInput !== undefined) (child.stdio[3] as Writable).end(privateInput);

  const endGuard = isGuarded ? guard(child, mercyMs) : () => {};
  const reportEnd = child.pid === undefined ? () => {} : reportStart(child.pid);
  const closed = new Promise((resolve) => void child.once('close', resolve));
  const forced = Promise.withResolvers<void>();
  let state: 'running' | 'ending' | 'ended' = 'running';
  let mercy: NodeJS.Timeout | undefined;

  function end(): void {
    if (state !== 'running') return;
    state = 'ending';
    if (mercyMs > 0) signalFamily(child, 'SIGTERM');
    mercy = setTimeout(() => {
      signalFamily(child, 'SIGKILL');
      forced.resolve();
    }, mercyMs);
  }

  async function waitForEnd(): Promise<ProgramEnd> {
    const leave = () => endWithoutWaiting(child, mercyMs);
    if (leavings.size === 0) process.on('exit', leaveAll);
    leavings.add(leave);
    try {
      const [code, signal] = (await once(child, 'exit')) as [number | null, NodeJS.Signals | null];
      if (state === 'ending') await Promise.race([closed, forced.promise]); // its family may still tidy up
      // One of the family may hold the output open for ever. What the program itself has said arrives by the next turn.
      await Promise.race([closed, delay(LAST_WORDS_MS).then(() => nextTurn())]);
      if (state === 'ending' || !leavesOthers) signalFamily(child, 'SIGKILL');
      return { code, signal };
    } finally {
      state = 'ended'; // its id may soon belong to another program
      endGuard();
      clearTimeout(mercy);
      child.stdout.destroy();
      child.stderr.destroy();
      leavings.delete(leave);
      if (leavings.size === 0) process.off('exit', leaveAll);
      reportEnd();
    }
  }

  const { stdin, stdout, stderr } = child;
  return Object.freeze({ stdin, stdout, stderr, ended: waitForEnd(), end });
}

/** Then there are not even pipes to the program, and its failure is told later, to nobody. */
function tooManyOpenFiles(child: EventEmitter, file: string): Error {
  child.on('error', () => {});
  return codedError('EMFILE', `EMFILE: too many open files, spawn ${file}`);
}

function leaveAll(): void {
  for (const leave of leavings) leave();
}

/** Programs leave much of their work to children, which would go on and keep the output open. */
function signalFamily({ pid, exitCode, signalCode }: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  if (pid === undefined) return; // it has not started
  if (process.platform === 'win32') {
    // There is no request to end. Once a program has ended, nobody knows its children, and its id is free.
    const hasEnded = exitCode !== null || signalCode !== null;
    if (!hasEnded) startAside('taskkill', ['/pid', String(pid), '/t', '/f']);
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // Nothing is left of it.
  }
}

/** This process ends at once; a shell stays to see to the rest. */
export function endWithoutWaiting(child: ChildProcess, mercyMs: number): void {
  signalFamily(child, 'SIGTERM');
  if (child.pid === undefined || process.platform === 'win32') return;
  startAside('/bin/sh', ['-c', 'sleep "$0"; kill -KILL "-$1"', String(mercyMs / 1000), String(child.pid)]);
}

/** Leaves a shell that hears when this process ends, however it does: then nobody holds its input open any more. */
function guard({ pid }: ChildProcess, mercyMs: number): () => void {
  if (pid === undefined || process.platform === 'win32') return () => {};
  const script = 'read -r _; kill -TERM "-$1"; sleep "$0"; kill -KILL "-$1"';
  const shell = spawn('/bin/sh', ['-c', script, String(mercyMs / 1000), String(pid)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  shell.on('error', () => {});
  shell.stdin.on('error', () => {});
  return () => void shell.kill('SIGKILL');
}

function startAside(file: string, args: readonly string[]): void {
  const child = spawn(file, args, { stdio: 'ignore', windowsHide: true, detached: true });
  child.on('error', () => {});
  child.unref();
}
