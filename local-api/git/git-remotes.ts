import { execGit } from './git-command.ts';

export interface GitRemote {
  readonly name: string;
  readonly fetchUrl: string | null;
  readonly pushUrl: string | null;
}

/** The repository's remotes in git's order; none when git cannot tell. */
export async function readGitRemotes(rootPath: string): Promise<readonly GitRemote[]> {
  const answer = await execGit(rootPath, ['remote', '-v'], { optionalLocks: false }).catch(() => null);
  const remotes = new Map<string, GitRemote>();
  for (const line of answer?.stdout.split('\n') ?? []) {
    const [, name, url, use] = /^(\S+)\s+(.+)\s\((fetch|push)\)/.exec(line) ?? [];
    if (!name || !url) continue;
    const known = remotes.get(name) ?? { name, fetchUrl: null, pushUrl: null };
    remotes.set(name, { ...known, [use === 'fetch' ? 'fetchUrl' : 'pushUrl']: url });
  }
  return [...remotes.values()];
}
