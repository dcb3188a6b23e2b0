import type { GitConflictState } from '#shared/git/workspace-git-status.ts';
import { askGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { getWorkspaceGitFileDiff } from './diff/file-diff.ts';
import { explainedByGit } from './git-failure.ts';
import { readGitOperation } from './git-operation.ts';
import { normalizeGitPath } from './git-paths.ts';

/**
 * How far a conflict is resolved. A text holds both versions, with marks around them. Of what git cannot merge, such as a
 * Word document, it leaves one version as if that had been decided.
 */
export async function readGitConflict(rootPath: string, value: unknown): Promise<GitConflictState> {
  const path = normalizeGitPath(value);
  const { files } = await getWorkspaceGitFileDiff(rootPath, path, 'unstaged');
  const isMarked = files.some(({ lines }) =>
    lines.some(({ kind, text }) => kind === 'add' && text.startsWith('<<<<<<< ')),
  );
  if (isMarked) return 'marked';
  if (files.length > 0) return 'decided'; // somebody has written it since
  const counts = await askGit(rootPath, ['diff', '--numstat', `:2:./${path}`, `:3:./${path}`]);
  return counts.startsWith('-\t-') ? 'undecided' : 'decided';
}

/** Takes one version of the file as it is. */
export async function resolveGitConflict(
  rootPath: string,
  request: { readonly path?: unknown; readonly version?: unknown },
): Promise<void> {
  const { path, version } = request;
  const paths = [normalizeGitPath(path)];
  if (version !== 'mine' && version !== 'theirs') throw new Error('A version is required.');
  async function resolve(): Promise<void> {
    const { kind } = await readGitOperation(rootPath);
    // The others put the user's work on top of theirs: that of a pull, and what comes back from the stash.
    const isOnOwnWork = kind === 'merge' || kind === 'cherry-pick' || kind === 'revert';
    const side = isOnOwnWork === (version === 'mine') ? '--ours' : '--theirs';
    await changeGit(rootPath, ['checkout', side], { paths });
    await changeGit(rootPath, ['add'], { paths });
  }
  await explainedByGit('Unable to resolve the conflict', resolve());
}
