import { write } from 'node:fs';
import { spawn, type IPty } from '@lydell/node-pty';
import type { TerminalSize } from '#shared/terminals/terminal-records.ts';

/** A shell that believes to sit at a terminal. */
export interface PseudoTerminal extends ShellOutput {
  readonly pid: number;
  /** Arrives whole, whenever the program reads it. */
  write(text: string): void;
  resize(size: TerminalSize): void;
  /** Tells the shell that its terminal is gone, and so all that runs in it. */
  hangUp(): void;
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

/** How long a program that does not read is left alone. */
const RETRY_MS = 10;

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
    hangUp: () => terminal.kill(),
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    isRunning: () => isRunning(pid),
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

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
