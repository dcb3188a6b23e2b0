import { stripVTControlCharacters } from 'node:util';
import { describeError } from '#shared/describe-error.ts';

/** A run of git that did not end well. */
export class GitFailure extends Error {
  override name = 'GitFailure';
  /** Git's exit status, or the system's code when it could not be started. */
  readonly code: number | string | null;
  /** It took longer than `gitTimeoutMs` and was ended. */
  readonly killed: boolean;
  readonly stdout: string;
  readonly stderr: string;
  readonly gitArgs: readonly string[];
  readonly gitTimeoutMs: number;

  constructor(message: string, run: Omit<GitFailure, keyof Error>) {
    super(message);
    this.code = run.code;
    this.killed = run.killed;
    this.stdout = run.stdout;
    this.stderr = run.stderr;
    this.gitArgs = run.gitArgs;
    this.gitTimeoutMs = run.gitTimeoutMs;
  }
}

export function createGitCancellation(message: string): Error {
  return Object.assign(new Error(message), { name: 'AbortError', code: 'ABORT_ERR' });
}

/** Waits for a change. When it fails, the message says what could not be done and what git says about it. */
export async function explainedByGit<T>(failure: string, change: Promise<T>): Promise<T> {
  try {
    return await change;
  } catch (error) {
    throw new Error(`${failure}: ${getGitErrorOutput(error)}`, { cause: error });
  }
}

/** "Writing objects: 100% (3/3), done.", "Total 3 (delta 0)", "Rebasing (1/2)": how far git has come, not why it stopped. */
const PROGRESS =
  /^(?:remote: )?(?:[A-Z][\w ]+: +\d+%.*|Enumerating objects: .*|Delta compression using .*|Total \d+ \(delta .*|Rebasing \(\d+\/\d+\))$/;

/** What went wrong, in git's own words if it said any. */
export function getGitErrorOutput(error: unknown): string {
  const { stderr = '', stdout = '', gitTimeoutMs = 5_000 }: Partial<GitFailure> = Object(error);
  const texts = [withoutProgress(stderr), stdout.trim()];
  const said = texts.map((text) => stripVTControlCharacters(text)).filter(Boolean); // hooks colour what they say
  if (!isGitTimeoutError(error)) {
    // Git prints what other hooks say as its own failure. The output of one that looks at a push stays apart.
    return NOT_PUSHED.test(stderr) ? said.toReversed().join('\n') : (said[0] ?? describeError(error));
  }
  const seconds = Math.round(gitTimeoutMs / 1000);
  const reason = `Git command timed out after ${seconds}s. The operation may be waiting for credentials, network access, or a remote server response.`;
  return [...said, reason].join('\n');
}

/** Ends what git says when a hook has refused a push, and when a server or the way to it has. */
const NOT_PUSHED = /^error: failed to push some refs.*/m;
const ON_THE_WAY = /^ ?! \[|^error: RPC failed|^fatal: the remote end hung up/m;

/** The words of a hook that has refused a push; null when it was not one. */
export function readRefusalOfHook(error: unknown): string | null {
  const output = getGitErrorOutput(error);
  if (!NOT_PUSHED.test(output) || ON_THE_WAY.test(output)) return null;
  return output.replace(NOT_PUSHED, '').trim();
}

function withoutProgress(text: string): string {
  const lines = text.split(/[\r\n]+/).map((line) => line.trimEnd());
  return lines
    .filter((line) => !PROGRESS.test(line))
    .join('\n')
    .trim();
}

function isGitTimeoutError(error: unknown): boolean {
  return Object(error).killed === true || /timed out|timeout/i.test(describeError(error));
}
