import path from 'node:path';
import { runProgram } from '../programs/run-program.ts';
import { withFixedSearchPath } from '../programs/search-path.ts';
import type { Environment } from '../programs/process-invocation.ts';
import { findGitEnvironment, leaveOwnPath } from './git-environment.ts';
import { createGitCancellation, GitFailure } from './git-failure.ts';
import { hideCredentials } from './hide-credentials.ts';

export interface GitOutput {
  readonly stdout: string;
  readonly stderr: string;
}

export interface GitOptions {
  /** In milliseconds. */
  readonly timeout?: number;
  /** The time is that without a word from git, which may take as long as it makes progress. */
  readonly endsWhenSilent?: boolean;
  readonly signal?: AbortSignal | undefined;
  /** False for reads in the background, which would otherwise get in the way of the user's own git commands. */
  readonly optionalLocks?: boolean;
  /**
   * For clones, and what nobody asked for: the configuration of a folder can name programs that watch its files or fetch
   * what it lacks, and a search path can lead to others in it.
   */
  readonly isolated?: boolean;
  /** Git may fetch what a partial clone lacks all the same. */
  readonly mayFetch?: boolean;
  /** Another index than that of the checkout, by its absolute path. */
  readonly indexFile?: string | null;
  /** That of this process unless given, with a search path that leads to git. */
  readonly environment?: Environment;
}

interface GitInput {
  /** For commands that read, such as those that must not show a secret. */
  readonly input?: string;
  /** What the command is about, however many there are: none of these names acts as a pattern or as an option. */
  readonly paths?: readonly string[];
}

interface OutputLimit {
  readonly maxBytes?: number;
  /** Of texts that end in NUL. */
  readonly recordLimit?: number;
}

interface PartialOutput extends GitOutput {
  /** There is more. */
  readonly didHitLimit: boolean;
}

interface GitRun extends GitOptions {
  readonly timeout: number;
  readonly folder?: string;
  readonly input?: string;
  readonly maxBytes?: number;
  /** How much is wanted of an output that may well be longer. */
  readonly wanted?: OutputLimit;
}

interface GitResult {
  readonly output: Buffer;
  readonly stderr: string;
  readonly didHitLimit: boolean;
}

/** How shells report a program that was ended since nobody listened to it any more. */
const BROKEN_PIPE_CODE = 141;
/** Enough for a question about a repository. */
const GIT_DEFAULT_TIMEOUT_MS = 5_000;
/** Enough for a change on this computer, with the programs that the user has tied to it. */
export const GIT_MUTATION_TIMEOUT_MS = 120_000;
/** Without a word: a large repository takes as long as it needs, and nobody can leave the dialog meanwhile. */
const GIT_CLONE_TIMEOUT_MS = 120_000;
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

/** No monitor, no hook, nobody who checks signatures, and no new index for having looked at a difference. */
const ISOLATION = [
  'core.fsmonitor=false',
  'core.hooksPath=/dev/null',
  'log.showSignature=false',
  'diff.autoRefreshIndex=false',
];

/** Runs a git command in a folder. */
export async function execGit(
  rootPath: string,
  args: readonly string[],
  { timeout = GIT_DEFAULT_TIMEOUT_MS, paths, ...options }: GitOptions & GitInput = {},
): Promise<GitOutput> {
  const commandLine = inFolder(rootPath, paths ? withPaths(args) : args, options);
  const input = paths?.join('\0') ?? options.input;
  const { output, stderr } = await runGit(commandLine, args, {
    ...options,
    timeout,
    ...(input !== undefined && { input }),
  });
  return { stdout: output.toString(), stderr };
}

/** Reads what need not be text. */
export async function execGitBuffer(
  rootPath: string,
  args: readonly string[],
  { timeout = GIT_DEFAULT_TIMEOUT_MS, ...options }: GitOptions & Pick<OutputLimit, 'maxBytes'> = {},
): Promise<Buffer> {
  return (await runGit(inFolder(rootPath, args, options), args, { ...options, timeout })).output;
}

/** Reads the beginning of what may be long: complete records, each with its end. */
export async function execGitStreaming(
  rootPath: string,
  args: readonly string[],
  options: GitOptions & OutputLimit & { readonly recordEnd?: '\0' | '\n' } = {},
): Promise<PartialOutput> {
  const {
    timeout = GIT_DEFAULT_TIMEOUT_MS,
    maxBytes = GIT_STREAM_MAX_BYTES,
    recordLimit = Infinity,
    recordEnd = '\0',
  } = options;
  const { output, stderr, didHitLimit } = await runGit(inFolder(rootPath, args, options), args, {
    ...options,
    timeout,
    wanted: { maxBytes, recordLimit },
  });
  const end = didHitLimit ? output.lastIndexOf(recordEnd) + 1 : output.length;
  return { stdout: output.toString('utf8', 0, end), stderr, didHitLimit };
}

/** Clones into an existing empty folder. */
export async function cloneGitRepository(
  targetPath: string,
  repositoryUrl: string,
  { timeout = GIT_CLONE_TIMEOUT_MS, signal }: Pick<GitOptions, 'timeout' | 'signal'> = {},
): Promise<void> {
  const args = ['clone', '--progress', '--', repositoryUrl, '.'];
  const run = { isolated: true, mayFetch: true, endsWhenSilent: true, folder: targetPath };
  await runGit(args, args, { ...run, timeout, signal });
}

function inFolder(rootPath: string, args: readonly string[], { isolated }: GitOptions): string[] {
  // Git would take the folder of this process. Whoever asks has not learned where the repository is.
  if (rootPath === '') throw new Error('The folder of the repository is not known.');
  const settings = [
    'core.quotePath=false',
    // Whatever the user's terminal needs: we write and read no other letters.
    'i18n.commitEncoding=UTF-8',
    'i18n.logOutputEncoding=UTF-8',
    // A folder that merely looks like the inside of a repository may have come with somebody's files.
    'safe.bareRepository=explicit',
    ...(isolated ? ISOLATION : []),
  ];
  return ['-C', rootPath, ...settings.flatMap((setting) => ['-c', setting]), ...args];
}

/** The names come by the input, since a command line has an end. */
function withPaths(args: readonly string[]): readonly string[] {
  return ['--literal-pathspecs', ...args, '--pathspec-from-file=-', '--pathspec-file-nul'];
}

async function runGit(
  commandLine: readonly string[],
  gitArgs: readonly string[],
  run: GitRun,
): Promise<GitResult> {
  const { signal, timeout: gitTimeoutMs, folder, input = '', wanted } = run;
  const { maxBytes = run.maxBytes ?? GIT_MAX_BUFFER, recordLimit = Infinity } = wanted ?? {};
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
      gitArgs: gitArgs.map(hideCredentials),
      gitTimeoutMs,
    });

  const found = await findGitEnvironment();
  if (!found) throw fail('Git is not installed.', { code: 'ENOENT' });
  const result = await runProgram(
    'git',
    commandLine,
    {
      folder,
      environment: buildGitEnvironment({ environment: found, ...run }),
      input,
      timeoutMs: gitTimeoutMs,
      endsWhenSilent: run.endsWhenSilent ?? false,
      maxOutputBytes: maxBytes,
      ...(recordLimit < Infinity && { isEnough: hasAllRecords }),
      leavesOthers: true, // it keeps passwords and watches files in programs of their own
    },
    signal,
  ).catch((error: NodeJS.ErrnoException) => {
    throw fail(error.message, { code: error.code ?? null });
  });
  if (signal?.aborted) throw createGitCancellation('Git command was cancelled.');
  const { stopped, output } = result;
  // Not we, but a program of git's own has ended early, such as one that may not fetch what is missing.
  const code = result.signal === 'SIGPIPE' ? BROKEN_PIPE_CODE : result.code;
  const stderr = hideCredentials(result.stderr);
  if (code === 0 && stopped === null) return { output, stderr, didHitLimit: false };
  const lacksProgram = run.environment === undefined && /filter '.+' failed/.test(stderr);
  if (lacksProgram && leaveOwnPath()) return runGit(commandLine, gitArgs, run);
  if (stopped === 'long' && wanted) return { output, stderr, didHitLimit: true };
  const message =
    (stopped === 'late' && `Git command timed out after ${Math.round(gitTimeoutMs / 1000)}s.`) ||
    (stopped === 'long' && `Git wrote more than ${Math.round(maxBytes / 2 ** 20)} MiB.`) ||
    stderr.trim() ||
    `Git exited with code ${code}.`;
  throw fail(message, {
    code,
    killed: stopped === 'late',
    stdout: hideCredentials(output.toString('utf8', 0, GIT_MAX_BUFFER)),
    stderr,
  });
}

function buildGitEnvironment({
  optionalLocks = true,
  isolated = false,
  mayFetch = !isolated,
  indexFile = null,
  environment: base = {},
}: GitOptions): NodeJS.ProcessEnv {
  const environment: NodeJS.ProcessEnv = {
    ...(isolated ? withFixedSearchPath(base) : base),
    LC_ALL: 'C',
    LANG: 'C',
    GCM_INTERACTIVE: 'never',
    GIT_TERMINAL_PROMPT: '0',
    // Nobody sees an editor that git opens: it takes the text that it has prepared.
    GIT_EDITOR: 'true',
    GIT_SEQUENCE_EDITOR: 'true',
    ...(!optionalLocks && { GIT_OPTIONAL_LOCKS: '0' }),
    ...(!mayFetch && { GIT_ALLOW_PROTOCOL: '' }),
  };
  for (const name of REDIRECTIONS) delete environment[name];
  if (indexFile !== null) {
    if (!path.isAbsolute(indexFile) || indexFile.includes('\0')) {
      throw new TypeError('Git indexFile must be an absolute path.');
    }
    environment['GIT_INDEX_FILE'] = indexFile;
  }
  return environment;
}
