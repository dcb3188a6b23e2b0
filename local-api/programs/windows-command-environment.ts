/*
 * Asks PowerShell for the persistent PATH and PATHEXT and lays them over the inherited
 * environment, leaving its other variables as they are. The script joins the machine's folders
 * before the user's and prints both values as JSON. The caller passes in the function that runs
 * it. Without a usable PATH this throws instead of falling back to the inherited one.
 */
import path from 'node:path';
import type { Environment } from './process-invocation.ts';
import type { runBoundedProcessProbe } from './process-probe.ts';

/** One line for the command line. References are expanded as in a new terminal, with all persistent variables. */
const SCRIPT = [
  `$ErrorActionPreference = 'Stop'`,
  `[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false`,
  `$machine = [Environment]::GetEnvironmentVariables('Machine')`,
  `$user = [Environment]::GetEnvironmentVariables('User')`,
  `foreach ($name in $machine.Keys) { [Environment]::SetEnvironmentVariable($name, $machine[$name], 'Process') }`,
  `foreach ($name in $user.Keys) { if ($name -ne 'Path') { [Environment]::SetEnvironmentVariable($name, $user[$name], 'Process') } }`,
  `$path = (@($machine['Path'], $user['Path']) | Where-Object { $_ }) -join ';'`,
  `$path = [Environment]::ExpandEnvironmentVariables($path)`,
  `$extensions = [Environment]::GetEnvironmentVariable('PATHEXT', 'Process')`,
  `@{ PATH = $path; PATHEXT = $extensions } | ConvertTo-Json -Compress`,
].join('; ');

/** The application keeps the search path that it was started with; the persistent one may have changed since. */
export async function readWindowsCommandEnvironment(
  inherited: Environment,
  run: typeof runBoundedProcessProbe,
): Promise<Environment> {
  // `??` skips only what is missing: an empty value is taken and then fails the check for an
  // absolute path.
  const root = inherited['SystemRoot'] ?? inherited['SYSTEMROOT'] ?? inherited['windir'];
  if (root === undefined || !path.win32.isAbsolute(root)) {
    throw new Error('Windows system root unavailable.');
  }
  const shell = path.win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const { code, stdout } = await run(
    shell,
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', SCRIPT],
    { env: inherited, label: 'Windows command environment' },
  );
  if (code !== 0) throw new Error('Windows environment failed.');
  // JSON.parse refuses a byte order mark. Object() turns a printed `null` into an empty object, so
  // the check of PATH reports it.
  const found: { PATH?: unknown; PATHEXT?: unknown } = Object(JSON.parse(stdout.replace(/^\uFEFF/, '')));
  const { PATH, PATHEXT } = found;
  if (typeof PATH !== 'string' || PATH.includes('\0')) throw new Error('Windows PATH unavailable.');
  // PATHEXT is optional: when it is no string, the spread adds nothing and an inherited one stays.
  return { ...inherited, PATH, ...(typeof PATHEXT === 'string' && { PATHEXT }) };
}
