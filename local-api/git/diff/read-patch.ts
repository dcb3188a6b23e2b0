import type { GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { execGitStreaming, type GitOptions } from '../git-command.ts';
import { parseGitPatch } from './git-patch.ts';

/** One form of patch, whatever the settings, and no program that the repository names. */
const FORM = [
  '--patch',
  '--unified=3',
  '--find-renames',
  '--relative',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--submodule=short',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
];

/** What "show" or "diff" prints, file by file. Of a huge patch the beginning. */
export async function readGitPatch(
  rootPath: string,
  [command, ...args]: readonly [command: 'show' | 'diff', ...args: string[]],
  options: GitOptions & { readonly filters?: readonly string[] },
): Promise<readonly GitFileDiff[]> {
  const { filters = [], ...run } = options;
  const settings = ['-c', 'diff.suppressBlankEmpty=false', ...filters, '--literal-pathspecs'];
  const { stdout, didHitLimit } = await execGitStreaming(rootPath, [...settings, command, ...FORM, ...args], {
    ...run,
    recordEnd: '\n',
  });
  const files = parseGitPatch(stdout);
  const last = files.at(-1);
  if (!didHitLimit || !last) return files;
  return [...files.slice(0, -1), { ...last, additions: null, deletions: null, truncated: true }];
}
