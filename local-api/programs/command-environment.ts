import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { homedir as userHome } from 'node:os';
import path from 'node:path';
import type { Environment } from './process-invocation.ts';
import { runBoundedProcessProbe, type ProbeOptions, type ProbeResult } from './process-probe.ts';
import { normalizeEnvironment } from './normalize-environment.ts';
import { readWindowsCommandEnvironment } from './windows-command-environment.ts';

/** The variables that a program started from the user's terminal would have, above all its search path. */
export type EnvironmentSnapshot =
  | {
      readonly environment: Environment;
      readonly complete: true;
      readonly source: 'shell-environment' | 'windows-environment';
    }
  /** They could not be read: these are the application's own. */
  | {
      readonly environment: Environment;
      readonly complete: false;
      readonly source: 'inherited-environment';
      readonly reasonCode: 'environment-unavailable';
    };

interface EnvironmentRequest {
  readonly env?: Environment;
  readonly platform?: string;
  readonly homedir?: string;
  readonly signal?: AbortSignal | undefined;
  readonly runProbe?: typeof runBoundedProcessProbe;
  readonly timeoutMs?: number;
}

/** Start-up files of shells can be slow and talkative, and the computer busy. */
const commandEnvironmentPolicy = Object.freeze({ timeoutMs: 15_000, maxOutputBytes: 256 * 1024 });

const PROBE_VARIABLES = { MARROVEK_RESOLVING_ENVIRONMENT: '1', DISABLE_AUTO_UPDATE: 'true' };
const SHELLS: ReadonlySet<string> = new Set(['zsh', 'bash', 'fish', 'sh', 'dash', 'ksh']);

/** Reads it afresh at each call. Fails only when the signal is cancelled. */
export async function readUserCommandEnvironment({
  env = process.env,
  platform = process.platform,
  homedir = userHome(),
  signal,
  runProbe = runBoundedProcessProbe,
  timeoutMs = commandEnvironmentPolicy.timeoutMs,
}: EnvironmentRequest = {}): Promise<EnvironmentSnapshot> {
  signal?.throwIfAborted();
  const inherited = normalizeEnvironment(env, platform);
  const isWindows = platform === 'win32';
  const { maxOutputBytes } = commandEnvironmentPolicy;
  const run = (file: string, args: readonly string[], options?: ProbeOptions): Promise<ProbeResult> =>
    runProbe(file, args, { cwd: homedir, signal, timeoutMs, maxOutputBytes, ...options });
  try {
    const environment = isWindows
      ? await readWindowsCommandEnvironment(inherited, run)
      : await readShellEnvironment(inherited, run, platform);
    signal?.throwIfAborted();
    const source = isWindows ? 'windows-environment' : 'shell-environment';
    return Object.freeze({ environment: Object.freeze(environment), complete: true, source });
  } catch {
    signal?.throwIfAborted();
    return Object.freeze({
      environment: Object.freeze(inherited),
      complete: false,
      source: 'inherited-environment',
      reasonCode: 'environment-unavailable',
    });
  }
}

export function resolveDefaultDesktopShell({
  platform = process.platform,
  environment = process.env,
}: { platform?: string; environment?: Environment } = {}): string {
  if (platform === 'win32') return environment['ComSpec'] ?? environment['COMSPEC'] ?? 'cmd.exe';
  const standard = platform === 'darwin' ? '/bin/zsh' : '/bin/bash';
  // Who has uninstalled their shell still gets a terminal.
  return [environment['SHELL'], standard].find((shell) => shell && existsSync(shell)) ?? '/bin/sh';
}

async function readShellEnvironment(
  inherited: Environment,
  run: typeof runBoundedProcessProbe,
  platform: string,
): Promise<Environment> {
  const shell = resolveDefaultDesktopShell({ platform, environment: inherited });
  const name = path.posix.basename(shell);
  const read = (file: string, ...options: readonly string[]) =>
    askShell(file, options, inherited, run, platform);
  // Nobody knows how any other shell takes a command; the system's own one reads `.profile`.
  if (!path.posix.isAbsolute(shell) || !SHELLS.has(name)) return read('/bin/sh', '-lc');
  if (name === 'fish') return read(shell, '--login', '--interactive', '--command');
  // Interactive start-up files may ask something, or hand over to another program.
  return read(shell, '-ilc').catch(() => read(shell, '-lc'));
}

async function askShell(
  shell: string,
  options: readonly string[],
  inherited: Environment,
  run: typeof runBoundedProcessProbe,
  platform: string,
): Promise<Environment> {
  // Start-up files may print too: what counts stands between the marks.
  const marker = `marrovek-env-${randomUUID()}`;
  const command = `printf '\\0%s\\0' ${marker}-begin; /usr/bin/env -0; printf '\\0%s\\0' ${marker}-end`;
  const { code, stdout } = await run(shell, [...options, command], {
    env: { ...inherited, ...PROBE_VARIABLES },
    label: 'Desktop command environment',
    leavesOthers: true, // start-up files may start a keeper of keys
  });
  if (code !== 0) throw new Error('Shell environment failed.');
  const environment = normalizeEnvironment(parseVariables(textBetweenMarks(stdout, marker)), platform);
  if (environment['PATH'] === undefined) throw new Error('Shell environment has no PATH.');
  for (const variable of Object.keys(PROBE_VARIABLES)) {
    const own = inherited[variable];
    if (own === undefined) delete environment[variable];
    else environment[variable] = own;
  }
  return environment;
}

function textBetweenMarks(output: string, marker: string): string {
  const begin = `\0${marker}-begin\0`;
  const start = output.indexOf(begin);
  const end = output.indexOf(`\0${marker}-end\0`, start + begin.length);
  if (start === -1 || end === -1) throw new Error('Shell environment framing failed.');
  return output.slice(start + begin.length, end);
}

function parseVariables(text: string): Record<string, string> {
  const pairs = text.split('\0').map((line) => /^([^=]+)=(.*)$/s.exec(line));
  return Object.fromEntries(pairs.flatMap((pair) => (pair ? [[pair[1], pair[2]]] : [])));
}
