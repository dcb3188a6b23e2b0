import { exchangeWithRemote } from '../change-git.ts';
import { getGitErrorOutput } from '../git-failure.ts';
import { readGitRemotes } from './git-remotes.ts';

/** Asks one remote for news, or all of them. Fails only when none of them answers. */
export async function fetchWorkspaceGit(
  rootPath: string,
  options: {
    readonly remoteName?: unknown;
    readonly signal?: AbortSignal;
    readonly isUnasked?: boolean;
  } = {},
): Promise<void> {
  const { remoteName, ...exchange } = options;
  const names = (await readGitRemotes(rootPath)).map(({ name }) => name);
  if (names.length === 0) throw new Error('Unable to fetch remotes: no Git remotes are configured.');
  const requested = typeof remoteName === 'string' ? remoteName.trim() : '';
  if (requested && !names.includes(requested)) {
    throw new Error(`Unable to fetch remote '${requested}': remote is not configured.`);
  }
  const selected = requested ? [requested] : names;
  const failures: string[] = [];
  for (const name of selected) {
    await fetchRemote(rootPath, name, exchange).catch((error: unknown) => {
      failures.push(`remote '${name}': ${getGitErrorOutput(error)}`);
    });
  }
  const report = failures.join('; ');
  if (failures.length === selected.length) throw new Error(`Unable to fetch remotes: ${report}`);
  if (report) console.warn(`Some Git remotes could not be fetched: ${report}`);
}

export async function fetchRemote(
  rootPath: string,
  name: string,
  exchange: Parameters<typeof exchangeWithRemote>[2] = {},
): Promise<void> {
  // Somebody who pulls in a terminal just then would merge what git notes there of this fetch, too.
  const options = exchange.isUnasked ? ['--no-write-fetch-head'] : [];
  await exchangeWithRemote(rootPath, ['fetch', '--prune', ...options, name], exchange);
}
