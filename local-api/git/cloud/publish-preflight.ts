/*
 * Decides whether a commit can be the first one of a cloud project, and throws a publish error at
 * the first obstacle. The checks go from the folder to the depth of the history, then to the tip
 * and at last to the files of the commit. For Git LFS a quick search names the candidates, and
 * reading each of them decides.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { execGit, execGitBuffer, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { GitFailure } from '../git-failure.ts';
import type { GitRepository } from '../repository-identity.ts';

/** The first line of what Git LFS keeps in a repository instead of a large file. */
const LFS_VERSION_LINE = 'version https://git-lfs.github.com/spec/v1';
const MAX_POINTER_BYTES = 512;

const READING = { timeout: GIT_MUTATION_TIMEOUT_MS, optionalLocks: false };

/** Fails for what the cloud would refuse, before there is a project that stays empty. */
export async function assertPublishable(
  repository: GitRepository,
  commitId: string,
  /** The name of the repository's folder, when the user has agreed that more than the project's own is published. */
  confirmedFolder: string | null,
): Promise<void> {
  const { topLevel, workspaceRoot } = repository;
  const folder = path.basename(topLevel);
  // The paths are compared as texts, so the project's links are resolved first. With the
  // repository in /work/shop and the project in /work/shop/site, only the confirmation "shop" lets
  // it pass.
  if (topLevel !== (await realpath(workspaceRoot)) && confirmedFolder !== folder) {
    const message = `The Git repository begins in the folder "${folder}" above this project, and would be published as a whole.`;
    // The error carries the folder's name, the same value that has to come back as
    // confirmedFolder.
    throw Object.assign(createPublishError('UPPER_FOLDER_UNCONFIRMED', message), { folder });
  }
  // This comes before the look at the parents: where a shallow history is cut off, git reports
  // none, and a merge would look like an ordinary commit.
  const { stdout: shallow } = await execGit(topLevel, ['rev-parse', '--is-shallow-repository'], READING);
  if (shallow.trim() === 'true') {
    throw createPublishError(
      'SHALLOW_UNSUPPORTED',
      'This repository has only the latest part of its history. Run "git fetch --unshallow" before publishing.',
    );
  }
  await assertVersionEnginePreflight(topLevel, commitId);
}

async function assertVersionEnginePreflight(topLevel: string, commitId: string): Promise<void> {
  // Prints the commit followed by its parents: one id for a first commit, two for an ordinary one,
  // three or more for a merge. Merges further back are not looked at.
  const args = ['rev-list', '--parents', '-n', '1', commitId];
  const { stdout } = await execGit(topLevel, args, READING).catch((error: unknown) => {
    throw createPublishError('COMMIT_REQUIRED', 'Unable to inspect the expected Git commit.', false, error);
  });
  if (stdout.trim().split(' ').length > 2) {
    throw createPublishError(
      'MERGE_TIP_UNSUPPORTED',
      'The current merge commit cannot be the initial MarroVek Cloud tip. Publish a linearized tip.',
    );
  }
  for (const entry of await listPossiblePointers(topLevel, commitId)) {
    if (!(await isLfsPointer(topLevel, entry))) continue;
    throw createPublishError(
      'LFS_UNSUPPORTED',
      'Git LFS pointer files are not supported by the MarroVek Cloud repository engine.',
    );
  }
}

/** Each with its commit, such as `4b825dc…:films/garden.mp4`. */
async function listPossiblePointers(topLevel: string, commitId: string): Promise<readonly string[]> {
  // The dots are escaped and both ends anchored, so only this exact line matches. The kind of
  // expression is fixed below, whatever the user's settings say.
  const line = `^${LFS_VERSION_LINE.replaceAll('.', String.raw`\.`)}$`;
  const options = ['--null', '--files-with-matches', '--full-name', '--no-color', '--no-recurse-submodules'];
  const args = ['grep', '--basic-regexp', ...options, '-e', line, commitId, '--'];
  try {
    return (await execGit(topLevel, args, READING)).stdout.split('\0').filter(Boolean);
  } catch (error) {
    // Git grep ends with 1 when nothing matches. Other failures stop the publishing, because the
    // files then remain unchecked.
    if (error instanceof GitFailure && error.code === 1) return []; // there is none
    throw createPublishError('LFS_UNSUPPORTED', 'Unable to complete the Git LFS preflight.', false, error);
  }
}

async function isLfsPointer(topLevel: string, entry: string): Promise<boolean> {
  const options = { ...READING, maxBytes: MAX_POINTER_BYTES };
  const body = await execGitBuffer(topLevel, ['cat-file', 'blob', entry], options).catch(() => ''); // it is longer
  const text = body.toString();
  // The search accepts the version line anywhere in a file; here it has to be the first one, with
  // an object id and a size besides.
  return (
    text.startsWith(`${LFS_VERSION_LINE}\n`) &&
    /^oid sha256:[\da-f]{64}\n/im.test(text) &&
    /^size \d+$/m.test(text)
  );
}
