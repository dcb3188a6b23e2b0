import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isOursMine } from '#shared/git/ours-is-mine.ts';
import type { GitConflictState } from '#shared/git/workspace-git-status.ts';
import { askGit, listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { getWorkspaceGitFileDiff } from '../diff/file-diff.ts';
import { withoutFolderPrograms } from '../folder-programs.ts';
import { explainedByGit } from '../git-failure.ts';
import { readGitOperation } from '../unfinished/git-operation.ts';
import { normalizeGitPath } from '../git-paths.ts';

/**
 * How far a conflict is resolved. A text holds both versions, with marks around them. Of what git cannot merge, such as a
 * Word document, it leaves one version as if that had been decided, and also where one side has deleted the file.
 */
export async function readGitConflict(rootPath: string, value: unknown): Promise<GitConflictState> {
  const path = normalizeGitPath(value);
  const deleting = await findDeletingSide(rootPath, path);
  if (deleting !== null) {
    const { kind } = await readGitOperation(rootPath);
    return isOursMine(kind) === (deleting === 'ours') ? 'deleted-by-me' : 'deleted-by-others';
  }
  if (await hasNewMarks(rootPath, path)) return 'marked';
  const { files } = await getWorkspaceGitFileDiff(rootPath, path, 'unstaged');
  if (files.length > 0) return 'decided'; // somebody has written it since
  const counts = await askGit(rootPath, ['diff', '--numstat', `:2:./${path}`, `:3:./${path}`]);
  return counts.startsWith('-\t-') ? 'undecided' : 'decided';
}

/** However long the file is. A text about git may hold such lines on the own side already. */
async function hasNewMarks(rootPath: string, path: string): Promise<boolean> {
  const filters = await withoutFolderPrograms(rootPath, undefined);
  const options = ['--ours', '-G^<<<<<<< ', '--no-textconv', '--diff-filter=u', '--name-only', '-z'];
  const args = [...filters, '--literal-pathspecs', 'diff', ...options, '--', path];
  return (await listWithGit(rootPath, args)).length > 0;
}

/** Null unless one side has deleted what the other has changed. */
async function findDeletingSide(rootPath: string, path: string): Promise<'ours' | 'theirs' | null> {
  const args = ['--literal-pathspecs', 'ls-files', '--unmerged', '-z', '--', path];
  // "100644 <id> 1" for what both began with, 2 for ours, 3 for theirs, each with its path
  const stages = (await listWithGit(rootPath, args)).map((record) => /^\d+ \w+ (\d)\t/.exec(record)?.[1]);
  return ({ 13: 'ours', 12: 'theirs' } as const)[stages.join('')] ?? null;
}

/** Takes one version of the file as it is. Where that side has deleted it, the file goes. */
export async function resolveGitConflict(
  rootPath: string,
  request: { readonly path?: unknown; readonly version?: unknown },
): Promise<void> {
  const { path, version } = request;
  const name = normalizeGitPath(path);
  const paths = [name];
  if (version !== 'mine' && version !== 'theirs') throw new Error('A version is required.');
  async function resolve(): Promise<void> {
    const { kind } = await readGitOperation(rootPath);
    const side = isOursMine(kind) === (version === 'mine') ? 'ours' : 'theirs';
    const deleting = await findDeletingSide(rootPath, name);
    if (deleting === side) {
      await changeGit(rootPath, ['rm', '--quiet', '--force'], { paths });
      return;
    }
    // The only version there is stands in the file already, with what somebody may have written since.
    const isThere = deleting !== null && existsSync(join(rootPath, name));
    if (!isThere) await changeGit(rootPath, ['checkout', `--${side}`], { paths });
    await changeGit(rootPath, ['add'], { paths });
  }
  await explainedByGit('Unable to resolve the conflict', resolve());
}
