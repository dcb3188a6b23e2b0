import { listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';

/**
 * People hide a file with settings of their computer by "update-index --assume-unchanged". Whoever gives up a rebase would
 * lose it: git then writes over such files, and spares only those that "--skip-worktree" hides.
 */
export async function sparingHiddenFiles<Result>(
  topLevel: string,
  change: () => Promise<Result>,
): Promise<Result> {
  // "h settings.json"
  const listed = await listWithGit(topLevel, ['ls-files', '-v', '-z']);
  const paths = listed.flatMap((record) => (record.startsWith('h ') ? [record.slice(2)] : []));
  if (paths.length === 0) return change();
  const input = paths.join('\0');
  const mark = (option: string) => changeGit(topLevel, ['update-index', '-z', option, '--stdin'], { input });
  await mark('--skip-worktree');
  try {
    return await change();
  } finally {
    await mark('--no-skip-worktree');
  }
}
