import { execFileSync } from 'node:child_process';

const SETTINGS = [
  'user.name=Ada',
  'user.email=ada@example.org',
  'init.defaultBranch=main',
  'protocol.file.allow=always',
];

/** Git as a person would use it, whatever the settings of the machine. */
export function runTestGit(folder: string, args: readonly string[]): string {
  const settings = SETTINGS.flatMap((setting) => ['-c', setting]);
  return execFileSync('git', [...settings, ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim();
}
