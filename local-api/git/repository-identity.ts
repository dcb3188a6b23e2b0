import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../files/allow-missing.ts';
import { isSameOrInsidePath } from '../files/path-policy.ts';
import { askGit } from './ask-git.ts';
import { readMark } from './unfinished/read-mark.ts';

/** Where git keeps what belongs to a folder. All paths are real ones. */
export interface GitRepository {
  readonly repository: true;
  readonly workspaceRoot: string;
  /** The top of the checkout, which may lie above the folder. */
  readonly topLevel: string;
  /** What belongs to this checkout alone, such as its index. */
  readonly gitDir: string;
  /** What all worktrees of the repository share, such as its branches. */
  readonly commonDir: string;
}

export type GitRepositoryIdentity =
  | GitRepository
  | {
      readonly repository: false;
      readonly workspaceRoot: string;
      readonly topLevel: null;
      readonly gitDir: null;
      readonly commonDir: null;
    };

/**
 * Fails when the repository says that its files lie somewhere else, such as in the home folder, or that it shares the
 * branches of another one: whoever packed a folder can have written that, and a change would replace what lies there.
 */
export async function assertOwnCheckout({
  topLevel,
  gitDir,
  commonDir,
}: GitRepositoryIdentity): Promise<void> {
  if (topLevel === null) return;
  if (!isSameOrInsidePath(commonDir, gitDir)) {
    throw new Error('The repository of this folder keeps its branches somewhere else.');
  }
  if (path.dirname(gitDir) === topLevel) return;
  const entry = path.join(topLevel, '.git');
  // In a worktree or a submodule, a file there names the repository.
  const text = await readMark(entry);
  const place = /^gitdir: (.+)$/m.exec(text)?.[1] ?? entry;
  if ((await realpath(path.resolve(topLevel, place)).catch(allowMissing)) === gitDir) return;
  throw new Error('The repository of this folder keeps its files somewhere else.');
}

const isMissingEntry = ({ code }: NodeJS.ErrnoException) => code === 'ENOENT';

/** Whether it is worth asking git: in the folders of many people there is no repository, and each start of it takes time. */
export async function mayHaveRepository(rootPath: string): Promise<boolean> {
  let folder = await realpath(rootPath).catch(() => path.resolve(rootPath));
  for (;;) {
    const isMissing = await lstat(path.join(folder, '.git')).then(() => false, isMissingEntry);
    if (!isMissing) return true;
    const parent = path.dirname(folder);
    if (parent === folder) return false;
    folder = parent;
  }
}

/** Git itself finds the repository: it may lie above the folder, and its data somewhere else. Never fails. */
export async function resolveGitRepositoryIdentity(rootPath: string): Promise<GitRepositoryIdentity> {
  const workspaceRoot = path.resolve(rootPath);
  const places = ['--show-toplevel', '--absolute-git-dir', '--git-common-dir'];
  const mayBeThere = await mayHaveRepository(workspaceRoot);
  const answer = mayBeThere ? await askGit(workspaceRoot, ['rev-parse', ...places]).catch(() => '') : '';
  const [topLevel, gitDir, commonDir] = await Promise.all(
    answer.split('\n').map((place) => {
      const absolute = path.resolve(workspaceRoot, place);
      return realpath(absolute).catch(() => absolute);
    }),
  );
  if (!answer || !topLevel || !gitDir || !commonDir) {
    return { repository: false, workspaceRoot, topLevel: null, gitDir: null, commonDir: null };
  }
  return { repository: true, workspaceRoot, topLevel, gitDir, commonDir };
}
