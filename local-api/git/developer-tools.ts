import { access, constants } from 'node:fs/promises';
import path from 'node:path';
import { runProgram } from '../programs/run-program.ts';

const STAND_IN = '/usr/bin/git';

let isThere = false;

/**
 * A new macOS has a stand-in for git, which opens a window to install the real one. Nobody who opens a folder expects
 * that, so git counts as missing until it is there.
 */
export async function hasGit(): Promise<boolean> {
  isThere ||= process.platform !== 'darwin' || (await findGit()) !== STAND_IN || (await hasDeveloperTools());
  return isThere;
}

async function findGit(): Promise<string | null> {
  for (const folder of (process.env['PATH'] ?? '').split(path.delimiter)) {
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
