import { stat } from 'node:fs/promises';
import type { GitDiffDetail, GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { explained } from '../files/explained-failure.ts';
import { MAX_EDITOR_BYTES } from '../files/file-size-limits.ts';
import { resolveExistingWorkspacePath, resolveWorkspacePath } from '../files/path-policy.ts';
import { readRegularFile } from '../files/regular-file.ts';
import { UNASKED } from './ask-git.ts';
import { execGit } from './git-command.ts';
import { parseGitPatch } from './git-patch.ts';
import { assertSafeCommitId } from './git-texts.ts';

/** One form of patch, whatever the settings, and no program that the repository names. */
const SHOW = [
  '-c',
  'diff.suppressBlankEmpty=false',
  'show',
  '--format=',
  '--patch',
  '--unified=3',
  '--find-renames',
  '--relative',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--submodule=short',
  '--no-show-signature',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
];

/**
 * What a commit has changed in the folder, line by line.
 * @public for source control
 */
export async function getWorkspaceGitCommitDetail(
  rootPath: string,
  commitId: unknown,
): Promise<GitDiffDetail> {
  const root = resolveWorkspacePath(rootPath);
  assertSafeCommitId(commitId);
  const showing = execGit(root, [...SHOW, `${commitId}^{commit}`, '--'], UNASKED);
  const { stdout } = await explained('Unable to read git commit detail', showing);
  return { commit_id: commitId, files: parseGitPatch(stdout) };
}

/**
 * A file that git does not know yet: all of it is new.
 * @public for source control
 */
export async function buildUntrackedFileDiff(rootPath: string, relativePath: string): Promise<GitFileDiff> {
  const filePath = await resolveExistingWorkspacePath(rootPath, relativePath);
  const failure = 'Unable to read untracked file';
  const status = await explained(failure, stat(filePath));
  const isText = status.isFile() && status.size <= MAX_EDITOR_BYTES;
  const bytes = isText ? await explained(failure, readRegularFile(filePath, MAX_EDITOR_BYTES)) : null;
  const texts = bytes && !bytes.includes(0) ? bytes.toString().split(/\r?\n/) : null;
  return {
    path: relativePath,
    oldPath: null,
    status: 'added',
    binary: texts === null,
    lines: texts?.map((text, index) => ({ kind: 'add', text, newLine: index + 1 })) ?? [],
    additions: texts?.length ?? null,
    deletions: texts && 0,
    truncated: false,
    omittedLines: 0,
  };
}
