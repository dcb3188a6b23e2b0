import { write } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { spawn, type IPty } from '@lydell/node-pty';
import { runProgram } from '#local-api/programs/run-program.ts';
import type { TerminalSize } from '#shared/terminals/terminal-records.ts';

/** A shell that believes to sit at a terminal. */
export interface PseudoTerminal extends ShellOutput {
  readonly pid: number;
  /** Arrives whole, whenever the program reads it. */
  write(text: string): void;
  resize(size: TerminalSize): void;
  /** Nothing that was started in it still runs. False where nobody can tell. */
  isAtRest(): Promise<boolean>;
  /** Tells all that runs in it that the terminal is gone. Completes when the program that had the keys has ended. */
  hangUp(): Promise<void>;
  onData(listener: (text: string) => void): void;
  onExit(listener: (code: number, signal: string | null) => void): void;
}

export interface ShellOutput {
  /** The shell waits as soon as it has written a little more. */
  pause(): void;
  resume(): void;
  isRunning(): boolean;
}

interface ShellOptions {
  readonly file: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly environment: Readonly<Record<string, string>>;
  readonly size: TerminalSize;
}

/** How long a program that does not read, or that is about to end, is left alone. */
const RETRY_MS = 10;
/** Servers take no notice when their terminal goes: they end when they are asked to, and save then. */
const ASK_MS = 1_000;
/** Less than the main process leaves this one for its end. */
const MERCY_MS = 4_000;
const PS_LIMITS = { timeoutMs: 500, maxOutputBytes: 1_024 };

export function openPseudoTerminal({ file, args, cwd, environment, size }: ShellOptions): PseudoTerminal {
  const terminal = spawn(file, [...args], { name: 'xterm-256color', cwd, env: { ...environment }, ...size });
  const { pid } = terminal;
  const input = process.platform === 'win32' ? terminal : createInput(terminal);

  return Object.freeze({
    pid,
    write: (text: string) => input.write(text),
    resize({ cols, rows }: TerminalSize) {
      try {
        terminal.resize(cols, rows);
      } catch {
        // The shell has just ended.
      }
    },
    isAtRest: () => hasNoChildren(pid).catch(() => false),
    async hangUp() {
      const foreground = await readForegroundGroup(pid).catch(() => null);
      terminal.kill();
      if (foreground !== null && foreground > 0 && foreground !== pid) await endGroup(foreground);
    },
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    isRunning: () => sendSignal(pid, 0),
    onData: (listener: (text: string) => void) => void terminal.onData(listener),
    onExit: (listener: (code: number, signal: string | null) => void) =>
      void terminal.onExit(({ exitCode, signal }) => listener(exitCode, signal ? String(signal) : null)),
  });
}

/**
 * The library's own `write` stops this process for as long as the program does not read, which may be for good after a
 * paste during a build. The descriptor takes what there is room for, and the rest waits here.
 */
function createInput(terminal: IPty): { write(text: string): void } {
  const { fd } = terminal as IPty & { readonly fd: number };
  const waiting: Buffer[] = [];
  let ended = false;
  terminal.onExit(() => (ended = true));

  function writeNext(): void {
    const next = waiting[0];
    if (ended || next === undefined) return;
    write(fd, next, (error, written) => {
      if (error?.code === 'EAGAIN') {
        setTimeout(writeNext, RETRY_MS);
        return;
      }
      if (error) {
        ended = true; // the shell has gone, and its end will be told
        return;
      }
      if (written < next.length) waiting[0] = next.subarray(written);
      else waiting.shift();
      writeNext();
    });
  }

  return {
    write(text) {
      waiting.push(Buffer.from(text));
      if (waiting.length === 1) writeNext();
    },
  };
}

/** By force when it takes no notice. */
async function endGroup(group: number): Promise<void> {
  const endsWithin = async (limitMs: number) => {
    const deadline = performance.now() + limitMs;
    while (sendSignal(-group, 0)) {
      if (performance.now() > deadline) return false;
      await delay(RETRY_MS);
    }
    return true;
  };
  if (await endsWithin(ASK_MS)) return;
  sendSignal(-group, 'SIGTERM');
  if (!(await endsWithin(MERCY_MS - ASK_MS))) sendSignal(-group, 'SIGKILL');
}

/** At a prompt it is the shell's own. Null where nobody can tell. */
async function readForegroundGroup(shell: number): Promise<number | null> {
  if (process.platform === 'linux') {
    // "42 (bash) S 1 42 42 34816 57 …": behind the name, which can hold anything, it is the sixth.
    const status = await readFile(`/proc/${shell}/stat`, 'utf8');
    return Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[5]);
  }
  if (process.platform !== 'darwin') return null;
  const { stdout } = await runProgram('/bin/ps', ['-o', 'tpgid=', '-p', String(shell)], PS_LIMITS);
  return Number(stdout);
}

async function hasNoChildren(shell: number): Promise<boolean> {
  if (process.platform === 'linux') {
    return (await readFile(`/proc/${shell}/task/${shell}/children`, 'utf8')).trim() === '';
  }
  if (process.platform !== 'darwin') return false;
  const { code } = await runProgram('/usr/bin/pgrep', ['-P', String(shell)], PS_LIMITS);
  return code === 1; // it has found none
}

/** False when there is nobody to hear it. */
function sendSignal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name);
  } catch {
    return false;
  }
}
