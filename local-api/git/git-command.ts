import { runProgram } from '../programs/run-program.ts';
import { createGitCancellation, GitFailure } from './git-failure.ts';

export interface GitOutput {
  readonly stdout: string;
  readonly stderr: string;
}

interface GitOptions {
  /** In milliseconds. */
  readonly timeout?: number;
  readonly signal?: AbortSignal | undefined;
  /** False for reads in the background, which would otherwise get in the way of the user's own git commands. */
  readonly optionalLocks?: boolean;
  /**
   * For reads that nobody asked for: the configuration of a folder can name programs that watch its files or fetch
   * what it lacks.
   */
  readonly isolated?: boolean;
}

interface OutputLimit {
  readonly maxBytes?: number;
  /** Of texts that end in NUL. */
  readonly recordLimit?: number;
}

interface GitRun extends GitOptions {
  readonly timeout: number;
  readonly folder?: string;
  readonly input?: string;
  /** How much is wanted of an output that may well be longer. */
  readonly wanted?: OutputLimit;
}

/** Enough for a question about a repository. */
const GIT_DEFAULT_TIMEOUT_MS = 5_000;
/** Enough for a change on this computer, with the programs that the user has tied to it. */
export const GIT_MUTATION_TIMEOUT_MS = 120_000;
const GIT_CLONE_TIMEOUT_MS = 600_000;
/** Of the output and of the error output. */
const GIT_MAX_BUFFER = 4 * 1024 * 1024;
const GIT_STREAM_MAX_BYTES = 8 * 1024 * 1024;

/** Set by git for its hooks, for instance: every command would then work in another repository than the one named. */
const REDIRECTIONS = [
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_DIR',
  'GIT_INDEX_FILE',
  'GIT_NAMESPACE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
];

/** Runs a git command in a folder. `input` is for commands that read, such as those that must not show a secret. */
export function execGit(
  rootPath: string,
  args: readonly string[],
  { timeout = GIT_DEFAULT_TIMEOUT_MS, ...options }: GitOptions & { readonly input?: string } = {},
): Promise<GitOutput> {
  return runGit(inFolder(rootPath, args, options), args, { ...options, timeout });
}

/** Reads the beginning of what may be long: complete records, each with its NUL. */
export function execGitStreaming(
  rootPath: string,
  args: readonly string[],
  options: GitOptions & OutputLimit = {},
): Promise<GitOutput & { readonly didHitLimit: boolean }> {
  const {
    timeout = GIT_DEFAULT_TIMEOUT_MS,
    maxBytes = GIT_STREAM_MAX_BYTES,
    recordLimit = Infinity,
  } = options;
  const wanted = { maxBytes, recordLimit };
  return runGit(inFolder(rootPath, args, options), args, { ...options, timeout, wanted });
}

/** Clones into an existing empty folder. */
export function cloneGitRepository(
  targetPath: string,
  repositoryUrl: string,
  { timeout = GIT_CLONE_TIMEOUT_MS, signal }: Pick<GitOptions, 'timeout' | 'signal'> = {},
): Promise<GitOutput> {
  const args = ['clone', '--progress', '--', repositoryUrl, '.'];
  return runGit(args, args, { timeout, signal, folder: targetPath });
}

function inFolder(rootPath: string, args: readonly string[], { isolated }: GitOptions): string[] {
  const settings = [
    'core.quotePath=false',
    // A folder that merely looks like the inside of a repository may have come with somebody's files.
    'safe.bareRepository=explicit',
    ...(isolated ? ['core.fsmonitor=false'] : []),
  ];
  return ['-C', rootPath, ...settings.flatMap((setting) => ['-c', setting]), ...args];
}

async function runGit(
  commandLine: readonly string[],
  gitArgs: readonly string[],
  run: GitRun,
): Promise<GitOutput & { readonly didHitLimit: boolean }> {
  const { signal, timeout: gitTimeoutMs, folder, input = '', wanted } = run;
  const { maxBytes = GIT_MAX_BUFFER, recordLimit = Infinity } = wanted ?? {};
  let records = 0;
  const hasAllRecords = (part: Buffer) => {
    records += part.reduce((count, byte) => count + Number(byte === 0), 0);
    return records > recordLimit;
  };
  const fail = (message: string, reason: Partial<GitFailure>) =>
    new GitFailure(message, {
      code: null,
      killed: false,
      stdout: '',
      stderr: '',
      ...reason,
      gitArgs,
      gitTimeoutMs,
    });

  const { code, stopped, stdout, stderr } = await runProgram(
    'git',
    commandLine,
    {
      folder,
      environment: buildGitEnvironment(run),
      input,
      timeoutMs: gitTimeoutMs,
      maxOutputBytes: maxBytes,
      ...(recordLimit < Infinity && { isEnough: hasAllRecords }),
      leavesOthers: true, // it keeps passwords and watches files in programs of their own
    },
    signal,
  ).catch((error: NodeJS.ErrnoException) => {
    throw fail(error.message, { code: error.code ?? null });
  });
  if (signal?.aborted) throw createGitCancellation('Git command was cancelled.');
  if (code === 0 && stopped === null) return { stdout, stderr, didHitLimit: false };
  if (stopped === 'long' && wanted) {
    return { stdout: stdout.slice(0, stdout.lastIndexOf('\0') + 1), stderr, didHitLimit: true };
  }
  const message =
    (stopped === 'late' && `Git command timed out after ${Math.round(gitTimeoutMs / 1000)}s.`) ||
    (stopped === 'long' && 'Git wrote more than 4 MiB.') ||
    stderr.trim() ||
    `Git exited with code ${code}.`;
  throw fail(message, { code, killed: stopped === 'late', stdout, stderr });
}

function buildGitEnvironment({ optionalLocks = true, isolated = false }: GitOptions): NodeJS.ProcessEnv {
  const environment: NodeJS.ProcessEnv = {
    ...process.env,
    LC_ALL: 'C',
    LANG: 'C',
    GCM_INTERACTIVE: 'never',
    GIT_TERMINAL_PROMPT: '0',
    ...(!optionalLocks && { GIT_OPTIONAL_LOCKS: '0' }),
    ...(isolated && { GIT_ALLOW_PROTOCOL: '' }),
  };
  for (const name of REDIRECTIONS) delete environment[name];
  return environment;
}
