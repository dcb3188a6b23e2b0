import { access, constants } from 'node:fs/promises';
import path from 'node:path';
import type { Environment } from '../programs/process-invocation.ts';
import { runProgram } from '../programs/run-program.ts';

const STAND_IN = '/usr/bin/git';

/** The variables that git would have in the user's terminal. */
export let readUserEnvironment = (): Promise<Environment> => Promise.resolve(process.env);

/** Read once, when they are needed first. */
export function setUserEnvironment(read: () => Promise<Environment>): void {
  let known: Promise<Environment> | undefined;
  readUserEnvironment = () => (known ??= read());
}

/** Null until git is found there. */
let isOwnPathEnough: boolean | null = null;

/**
 * The variables with which a command finds git; null when it is not installed. Whoever starts the application from its
 * icon gives it a short search path, on which there may be no git, or only the stand-in of a new macOS. The user's own
 * takes longer to find out.
 */
export async function findGitEnvironment(): Promise<Environment | null> {
  isOwnPathEnough ??= (await hasGit(process.env)) || null;
  if (isOwnPathEnough) return process.env;
  const user = await readUserEnvironment();
  return (await hasGit(user)) ? { ...process.env, PATH: user['PATH'] } : null;
}

/** Git lacks a program, such as the one for large files. Answers whether the user's path has not been tried yet. */
export function leaveOwnPath(): boolean {
  const isNew = isOwnPathEnough === true;
  isOwnPathEnough = false;
  return isNew;
}

/** The stand-in opens a window to install the real git. Nobody who opens a folder expects that. */
async function hasGit(environment: Environment): Promise<boolean> {
  if (process.platform === 'win32') return true; // it tells when there is none
  const program = await findGit(environment);
  if (process.platform !== 'darwin' || program !== STAND_IN) return program !== null;
  return hasDeveloperTools();
}

async function findGit(environment: Environment): Promise<string | null> {
  for (const folder of (environment['PATH'] ?? '').split(path.delimiter)) {
    const candidate = path.join(folder, 'git');
    const isProgram = await access(candidate, constants.X_OK).then(
      () => true,
      () => false,
    );
    if (isProgram) return candidate;
  }
  return null;
}

async function hasDeveloperTools(): Promise<boolean> {
  const limits = { timeoutMs: 5_000, maxOutputBytes: 10_000 };
  return runProgram('xcode-select', ['-p'], limits).then(
    ({ code }) => code === 0,
    () => false,
  );
}
