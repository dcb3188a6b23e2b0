import { askGit, findHead } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { normalizeCommitMessage } from './commit-message.ts';
import { explainedByGit, GitFailure } from '../git-failure.ts';
import { normalizeOneShotGitIdentity } from '../git-texts.ts';

interface CommitOptions {
  readonly allowEmpty?: boolean;
  /** For this commit alone, and only together. */
  readonly authorName?: unknown;
  readonly authorEmail?: unknown;
}

/** Commits what is staged in the whole repository. */
export async function commitWorkspaceGit(
  rootPath: string,
  message: unknown,
  options: CommitOptions = {},
): Promise<void> {
  const name = normalizeOneShotGitIdentity(options.authorName);
  const email = normalizeOneShotGitIdentity(options.authorEmail);
  const identity =
    name && email
      ? ['-c', `user.name=${name}`, '-c', `user.email=${email}`, '-c', 'commit.gpgsign=false'] // not theirs
      : [];
  const text = await normalizeCommitMessage(rootPath, message);
  const args = [
    ...identity,
    'commit',
    ...(options.allowEmpty ? ['--allow-empty'] : []),
    '--cleanup=whitespace',
    '--file=-',
  ];
  await explainedByGit('Unable to commit changes', commit(rootPath, args, text));
}

/** A hook that runs after the commit may never end. The commit is there all the same. */
async function commit(rootPath: string, args: readonly string[], message: string): Promise<void> {
  const before = await findHead(rootPath);
  try {
    await changeGit(rootPath, args, { input: message });
  } catch (error) {
    const parents = await askGit(rootPath, ['rev-list', '--parents', '--max-count=1', 'HEAD']);
    const [after = '', parent = ''] = parents.split(' ');
    const isMade = after !== '' && after !== before && parent === before;
    if (!isMade || !(error instanceof GitFailure && error.killed)) throw error;
  }
}
