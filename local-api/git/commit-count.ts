import { execGit } from './git-command.ts';

/** The commits that HEAD can reach; 0 without a repository, without a commit and when git cannot tell. */
export async function getWorkspaceCommitCount(rootPath: string): Promise<number> {
  const ask = (...args: string[]) =>
    execGit(rootPath, args, { offline: true }).then(
      ({ stdout }) => stdout.trim(),
      () => '',
    );
  if ((await ask('rev-parse', '--is-inside-work-tree')) !== 'true') return 0;
  return Number(await ask('rev-list', '--count', 'HEAD'));
}
