/*
 * Turns the lines of "git remote -v" into one entry per remote, joining its fetch and push
 * addresses.
 */
import type { GitRemote } from '#shared/git/workspace-git-status.ts';
import { askGit } from '../ask-git.ts';
import { hideUserInfo } from '../hide-credentials.ts';

/** The repository's remotes in git's order, without passwords; none when git cannot tell. */
export async function readGitRemotes(rootPath: string, signal?: AbortSignal): Promise<readonly GitRemote[]> {
  const remotes = new Map<string, GitRemote>();
  for (const line of (await askGit(rootPath, ['remote', '-v'], signal)).split('\n')) {
    // The pattern is open at the end, since git may add a note after "(fetch)".
    const [, name, url, use] = /^(\S+)\s+(.+)\s\((fetch|push)\)/.exec(line) ?? [];
    if (!name || !url) continue;
    const known = remotes.get(name) ?? { name, fetchUrl: null, pushUrl: null };
    // Setting a known name again keeps its place in the map, and so git's order.
    remotes.set(name, { ...known, [use === 'fetch' ? 'fetchUrl' : 'pushUrl']: hideUserInfo(url) });
  }
  return [...remotes.values()];
}
