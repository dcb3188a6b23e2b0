import { describeError } from '#shared/describe-error.ts';
import { askGit, doesGitList, listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { createInTheWayFailure } from '../stash/files-in-the-way.ts';
import { execGit } from '../git-command.ts';
import { explainedByGit, getGitErrorOutput } from '../git-failure.ts';
import { assertNoInProgressGitOperation } from '../unfinished/git-operation.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { assertRoomFor } from '../room-on-disk.ts';
import { stageEverything } from './stage-changes.ts';
import { popStash, pushStash } from '../stash/stash-changes.ts';
import { withSubmodules } from '../sync/submodules.ts';

interface Branch {
  readonly branchName?: unknown;
  /** The name is that of a remote's branch, such as "origin/main". */
  readonly remote?: unknown;
}

const REFUSALS: readonly (readonly [words: RegExp, message: string])[] = [
  [
    /would be overwritten|would lose untracked files|commit your changes or stash/i,
    'Cannot switch branch because local changes would be overwritten. Commit or stash your changes before switching branches.',
  ],
  [
    /already checked out|is already used by worktree/i,
    'Cannot switch branch because that branch is already checked out in another worktree.',
  ],
  [
    /pathspec .* did not match|invalid reference|not a commit/i,
    'Cannot find that branch. Fetch remotes and try again.',
  ],
];

/** Git refuses when that would overwrite changes. */
export async function checkoutWorkspaceGitBranch(rootPath: string, branch: Branch): Promise<void> {
  const name = await normalizeGitBranchName(rootPath, branch.branchName);
  await switchTo(rootPath, name, Boolean(branch.remote));
}

/** All changes of the repository stay in the stash. */
export async function stashAndCheckoutWorkspaceGitBranch(rootPath: string, branch: Branch): Promise<void> {
  const name = await normalizeGitBranchName(rootPath, branch.branchName);
  const { topLevel } = await requireRepository(rootPath);
  await assertNoInProgressGitOperation(topLevel, 'stash');
  const message = `MarroVek: before switching to ${name}`;
  const stashing = pushStash(topLevel, message, { includesNewFiles: true });
  const stash = await explainedByGit('Unable to stash changes', stashing);
  try {
    await switchTo(topLevel, name, Boolean(branch.remote));
  } catch (error) {
    if (stash === null || (await popStash(topLevel, stash).catch(() => false))) throw error;
    throw new Error(`${describeError(error)} Your changes are safe in the stash.`, { cause: error });
  }
}

/** Commits all changes of the repository first. */
export async function commitAndCheckoutWorkspaceGitBranch(rootPath: string, branch: Branch): Promise<void> {
  const name = await normalizeGitBranchName(rootPath, branch.branchName);
  const { topLevel } = await requireRepository(rootPath);
  await assertNoInProgressGitOperation(topLevel, 'commit');
  await explainedByGit('Unable to stage changes', stageEverything(topLevel));
  if (await doesGitList(topLevel, ['diff', '--cached', '--name-only', '-z'])) {
    const committing = changeGit(topLevel, ['commit', '-m', `Commit before switching to ${name}`]);
    await explainedByGit('Unable to commit changes', committing);
  }
  await switchTo(topLevel, name, Boolean(branch.remote));
}

/** Where the user is, with all changes. */
export async function createWorkspaceGitBranch(rootPath: string, branchName: unknown): Promise<void> {
  const name = await normalizeGitBranchName(rootPath, branchName);
  await explainedByGit('Unable to create branch', changeGit(rootPath, ['switch', '--create', name]));
}

export async function normalizeGitBranchName(rootPath: string, value: unknown): Promise<string> {
  const name = typeof value === 'string' ? value.trim() : '';
  if (name === '') throw new Error('Branch name is required.');
  if (name.startsWith('-')) throw new Error('Branch name is invalid.');
  await explainedByGit(
    'Branch name is invalid',
    execGit(rootPath, ['check-ref-format', `refs/heads/${name}`]).catch(() => {
      throw new Error(`'${name}' is not a valid branch name`); // git refuses without a word
    }),
  );
  return name;
}

async function requireRepository(rootPath: string): Promise<GitRepository> {
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (!repository.repository) throw new Error('Current workspace is not a Git repository.');
  return repository;
}

/** Commits that were made on no branch can be found no more once it is left. */
async function keepLooseCommits(rootPath: string): Promise<void> {
  const [branch, head] = await Promise.all([
    askGit(rootPath, ['symbolic-ref', '--quiet', 'HEAD']),
    askGit(rootPath, ['rev-parse', '--verify', '--quiet', '--short', 'HEAD']),
  ]);
  if (branch !== '' || head === '') return;
  const places = ['refs/heads', 'refs/remotes', 'refs/tags'];
  const holder = await askGit(rootPath, ['for-each-ref', '--contains', 'HEAD', '--count=1', ...places]);
  if (holder === '') await changeGit(rootPath, ['branch', `kept-${head}`]);
}

async function switchTo(rootPath: string, name: string, isRemote: boolean): Promise<void> {
  await keepLooseCommits(rootPath);
  // An ignored file, such as one with settings of this computer, may be tracked on the other branch.
  const args = ['switch', '--no-overwrite-ignore'];
  const localName = isRemote ? name.slice(name.indexOf('/') + 1) : name;
  if (localName.startsWith('-')) throw new Error('Branch name is invalid.'); // git would read it as an option
  const isKnown =
    !isRemote || (await askGit(rootPath, ['rev-parse', '-q', '--verify', `refs/heads/${localName}`]));
  const target = isKnown ? [localName] : ['--track', name];
  const topLevel = await askGit(rootPath, ['rev-parse', '--show-toplevel']);
  await assertRoomFor(topLevel, { target: isKnown ? `refs/heads/${localName}` : `refs/remotes/${name}` });
  await withSubmodules(topLevel, () =>
    changeGit(rootPath, [...args, ...target], { endsWhenSilent: true }),
  ).catch(async (error: unknown) => {
    const reason = getGitErrorOutput(error);
    const inTheWay = Array.from(reason.matchAll(/^\t(.+)$/gm), ([, place]) => place!);
    const ignored = await listIgnoredFiles(rootPath, inTheWay);
    if (ignored.length > 0) throw createInTheWayFailure(ignored); // no stash takes them away
    const known = REFUSALS.find(([words]) => words.test(reason));
    throw new Error(known?.[1] ?? `Unable to checkout branch: ${reason}`, { cause: error });
  });
}

async function listIgnoredFiles(rootPath: string, names: readonly string[]): Promise<readonly string[]> {
  const args = ['--literal-pathspecs', 'ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--'];
  return names.length > 0 ? listWithGit(rootPath, [...args, ...names]) : [];
}
