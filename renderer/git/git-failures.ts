import { describeError } from '#shared/describe-error.ts';

/** What the messages for people are chosen by. */
export type GitErrorCode =
  | 'checkout-overwrite'
  | 'checkout-worktree'
  | 'checkout-not-found'
  | 'checkout'
  | 'branch-exists'
  | 'branch-name'
  | 'init'
  | 'pull-conflict'
  | 'pull-diverged'
  | 'pull'
  | 'push-rejected'
  | 'push'
  | 'cloud-backup'
  | 'commit-push-rejected'
  | 'commit-push'
  | 'commit-push-needs-pull'
  | 'author-unknown'
  | 'nothing-to-commit'
  | 'unfinished'
  | 'in-the-way'
  | 'disk-full'
  | 'disk-silent'
  | 'locked'
  | 'forbidden'
  | 'interrupted'
  | 'sign-in'
  | 'signing'
  | 'unreachable'
  | 'server-busy'
  | 'not-allowed'
  | 'no-repository'
  | 'no-git'
  | 'commit'
  | 'generic';

interface GitErrorClassification {
  readonly code: GitErrorCode;
  /** What git has said, for a failure that the code does not explain. */
  readonly detail: string | null;
}

export interface GitOperationErrorRecord extends GitErrorClassification {
  /** All that the failed command has said. */
  readonly raw: string | null;
  readonly operation: string;
  readonly workspacePath: string | null;
}

/** "Unable to push changes: " stands before what git has said. */
const PREFIXES = /^(?:Unable to [\w' ]+:\s*)+/i;

/** Leaves what git has said, without what was put around it on the way here. */
export function cleanGitErrorMessage(text: string): string {
  return text
    .replace(/^Error:\s*/i, '')
    .replace(PREFIXES, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(
      (line) => line !== '' && !/^(?:Command failed:|git -C\s)/i.test(line) && !line.includes(' git -C '),
    )
    .join(' ')
    .replace(/^Error:\s*/i, '')
    .trim();
}

type KnownFailure = readonly [words: RegExp, code: GitErrorCode];

/** Other refusals, such as that of a protected branch, do not end with a pull. */
const REMOTE_IS_AHEAD = /non-fast-forward|fetch first/i;
const CONFLICT: KnownFailure = [
  /\bconflict\b|could not apply|resolve all conflicts manually/i,
  'pull-conflict',
];
const NOTHING_TO_COMMIT: KnownFailure = [
  /nothing (?:added )?to commit|no changes added to commit/i,
  'nothing-to-commit',
];

/** Those of one operation. */
const OWN_FAILURES: Readonly<Record<string, readonly KnownFailure[]>> = {
  'create-branch': [
    [/already exists|exists; cannot create/i, 'branch-exists'], // also "main/next" beside "main"
    [/not a valid branch name|branch name is invalid/i, 'branch-name'],
  ],
  checkout: [
    [
      /local changes.*overwritten|would be overwritten|commit or stash|commit your changes or stash/i,
      'checkout-overwrite',
    ],
    [/already checked out|already used by worktree/i, 'checkout-worktree'],
    [
      /pathspec .* did not match|invalid reference|not a commit|cannot find that branch/i,
      'checkout-not-found',
    ],
  ],
  pull: [
    CONFLICT,
    [/not possible to fast-forward|diverging branches|diverged|non-fast-forward/i, 'pull-diverged'],
  ],
  continue: [CONFLICT], // in the next of several commits
  commit: [NOTHING_TO_COMMIT],
  'stage-commit': [NOTHING_TO_COMMIT],
  push: [[REMOTE_IS_AHEAD, 'push-rejected']],
  publish: [[REMOTE_IS_AHEAD, 'push-rejected']],
  'commit-push': [[REMOTE_IS_AHEAD, 'commit-push-rejected']],
};

/** Those that any operation may meet. */
const COMMON_FAILURES: readonly KnownFailure[] = [
  [
    /resolve your current index|while \S+ is in progress|unresolved file conflicts remain|cannot switch branch while/i,
    'unfinished',
  ],
  [/interrupted in the middle/, 'interrupted'],
  [/\.lock': File exists|another git process/i, 'locked'],
  [
    /tell me who you are|empty ident name|name consists only of disallowed characters|unable to auto-detect email/i,
    'author-unknown',
  ],
  // Nobody can be asked for the passphrase of a key.
  [/failed to sign the data|incorrect passphrase|signing failed/i, 'signing'],
  [
    /authentication failed|could not read (?:username|password)|permission denied \(publickey|host key verification failed|terminal prompts disabled|invalid username or/i,
    'sign-in',
  ],
  [
    /could not resolve host|couldn't connect|failed to connect|connection (?:refused|timed out|reset)|network is unreachable|no route to host/i,
    'unreachable',
  ],
  [/returned error: 5\d\d\b/i, 'server-busy'],
  [/returned error: 403\b|permission to \S+ denied/i, 'not-allowed'], // they may only read it, for instance
  // Somebody has used git as root, for instance. A hook that may not run says something else.
  [
    /insufficient permission|(?:create|lock|open|write|unlink)\b[^:]*: permission denied|read-only file system/i,
    'forbidden',
  ],
  [/\b(?:ENOSPC|EDQUOT)\b|no space left on device|out of diskspace|disk quota exceeded/i, 'disk-full'],
  [/^Saving takes too long/, 'disk-silent'], // of a document, which comes before anything that git does
  [/does not appear to be a git repository|repository (?:\S+ )?not found/i, 'no-repository'],
  [/^Git is not installed|spawn git ENOENT/, 'no-git'],
];

const CODES: Readonly<Record<string, GitErrorCode>> = {
  checkout: 'checkout',
  init: 'init',
  pull: 'pull',
  push: 'push',
  publish: 'push',
  'commit-push': 'commit-push',
  'cloud-backup': 'cloud-backup',
  commit: 'commit',
  'commit-switch': 'commit',
  'stage-commit': 'commit',
};

export function classifyGitOperationError(failure: unknown, operation: string): GitErrorClassification {
  const text = cleanGitErrorMessage(describeError(failure));
  const [, inTheWay] = /in the way of others with the same names: (.+)$/.exec(text) ?? [];
  if (inTheWay !== undefined) return { code: 'in-the-way', detail: inTheWay };
  const known = [...(OWN_FAILURES[operation] ?? []), ...COMMON_FAILURES].find(([words]) => words.test(text));
  return known
    ? { code: known[1], detail: null }
    : { code: CODES[operation] ?? 'generic', detail: text || null };
}

const OPERATIONS_WITH_AUTHOR: readonly string[] = [
  'commit',
  'stage-commit',
  'commit-switch',
  'pull',
  'continue',
];

/** Who is asked goes on with the answer. Other operations only say what to do. */
export function asksForAuthor({ code, operation }: GitOperationErrorRecord): boolean {
  return code === 'author-unknown' && OPERATIONS_WITH_AUTHOR.includes(operation);
}
