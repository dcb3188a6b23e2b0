import type { Readable } from 'node:stream';
import { GitFailure } from './git-failure.ts';
import { endGit, startGit, type GitProcess } from './git-process.ts';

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
  /** For reads that nobody asked for: the configuration of a folder can name programs that fetch what it lacks. */
  readonly offline?: boolean;
}

/** Enough for a question about a repository. */
const GIT_READ_TIMEOUT_MS = 5_000;
const GIT_CLONE_TIMEOUT_MS = 600_000;
/** Of the output and of the error output. */
const GIT_MAX_BUFFER = 4 * 1024 * 1024;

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

/** Runs a git command in a folder. */
export function execGit(
  rootPath: string,
  args: readonly string[],
  { timeout = GIT_READ_TIMEOUT_MS, ...options }: GitOptions = {},
): Promise<GitOutput> {
  return runGit(['-C', rootPath, '-c', 'core.quotePath=false', ...args], args, { ...options, timeout });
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

async function runGit(
  commandLine: readonly string[],
  gitArgs: readonly string[],
  options: GitOptions & { readonly timeout: number; readonly folder?: string },
): Promise<GitOutput> {
  const { signal, timeout: gitTimeoutMs, folder } = options;
  if (signal?.aborted) throw createCancellation();
  const child = startGit(commandLine, { folder, environment: buildGitEnvironment(options) });
  let stopped: 'late' | 'long' | null = null;
  function stop(reason: 'late' | 'long'): void {
    if (stopped === null) endGit(child);
    stopped ??= reason;
  }
  const readOutput = collectText(child.stdout, () => stop('long'));
  const readErrors = collectText(child.stderr, () => stop('long'));
  const timer = setTimeout(stop, gitTimeoutMs, 'late');
  const cancel = () => endGit(child);
  signal?.addEventListener('abort', cancel);
  const { code, startFailure } = await waitForEnd(child);
  clearTimeout(timer);
  signal?.removeEventListener('abort', cancel);
  if (signal?.aborted) throw createCancellation();

  const output = { stdout: readOutput(), stderr: readErrors() };
  if (code === 0 && stopped === null) return output;
  const message =
    (stopped === 'late' && `Git command timed out after ${Math.round(gitTimeoutMs / 1000)}s.`) ||
    (stopped === 'long' && 'Git wrote more than 4 MiB.') ||
    startFailure ||
    output.stderr.trim() ||
    `Git exited with code ${code}.`;
  throw new GitFailure(message, { code, killed: stopped === 'late', ...output, gitArgs, gitTimeoutMs });
}

function buildGitEnvironment({ optionalLocks = true, offline = false }: GitOptions): NodeJS.ProcessEnv {
  const environment: NodeJS.ProcessEnv = {
    ...process.env,
    LC_ALL: 'C',
    LANG: 'C',
    GCM_INTERACTIVE: 'never',
    GIT_TERMINAL_PROMPT: '0',
    ...(!optionalLocks && { GIT_OPTIONAL_LOCKS: '0' }),
    ...(offline && { GIT_ALLOW_PROTOCOL: '' }),
  };
  for (const name of REDIRECTIONS) delete environment[name];
  return environment;
}

/** What the stream says, up to the limit; `tooLong` is called whenever there is more. */
function collectText(stream: Readable, tooLong: () => void): () => string {
  const chunks: Buffer[] = [];
  let size = 0;
  stream.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size <= GIT_MAX_BUFFER) chunks.push(chunk);
    else tooLong();
  });
  return () => Buffer.concat(chunks).toString();
}

function waitForEnd(child: GitProcess): Promise<{ code: number | string | null; startFailure?: string }> {
  return new Promise((resolve) => {
    child.once('error', (error: NodeJS.ErrnoException) =>
      resolve({ code: error.code ?? null, startFailure: error.message }),
    );
    child.once('close', (code) => resolve({ code }));
  });
}

function createCancellation(): Error {
  return Object.assign(new Error('Git command was cancelled.'), { name: 'AbortError', code: 'ABORT_ERR' });
}
