import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { askGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { readGitOperationKind } from '../unfinished/git-operation.ts';
import type { GitRepository } from '../repository-identity.ts';
import { popStash, pushStash, storeStash } from './stash-changes.ts';
import { dropStash } from './stash-entries.ts';

/**
 * Uncommitted text that is in the way of a pull lies in the stash meanwhile, where people find it too. Whatever cuts
 * the pull off, the next look at the repository brings it back. Answers whether it still fits.
 */
export async function withChangesAside(
  repository: GitRepository,
  change: () => Promise<unknown>,
): Promise<boolean> {
  const { topLevel } = repository;
  const id = await pushStash(topLevel, describeEntry(repository), { includesNewFiles: false });
  let fits = true;
  try {
    await change();
  } finally {
    if (id !== null) fits = await bringBack(repository, id);
  }
  return fits;
}

/** Brings back what a pull that was cut off has left in the stash. Answers whether all of it still fits. */
export async function recoverChangesAside(repository: GitRepository): Promise<boolean> {
  let fits = true;
  const entries = await askGit(repository.topLevel, ['stash', 'list', '--format=%H %gs']);
  for (const entry of entries.split('\n')) {
    const [id = ''] = entry.split(' ');
    if (entry.endsWith(`: ${describeEntry(repository)}`)) fits = (await bringBack(repository, id)) && fits;
  }
  return fits;
}

/** All worktrees of a repository share one stash. */
function describeEntry({ topLevel }: GitRepository): string {
  // Git writes no more space than this into its list.
  return `MarroVek: put aside for a pull in ${topLevel}`.replaceAll(/\s+/g, ' ').trimEnd();
}

async function bringBack(repository: GitRepository, id: string): Promise<boolean> {
  const { topLevel } = repository;
  if (await leaveToOperation(repository, id)) {
    await dropStash(topLevel, id);
    return true;
  }
  const fits = await popStash(topLevel, id).catch(() => null);
  if (fits === null) return false; // somebody else holds the repository: the next look brings it back
  if (fits) return true;
  // It stays under another name, or the next pull would try again.
  const message = 'MarroVek: did not fit after a pull';
  const parents = (await askGit(topLevel, ['rev-parse', `${id}^@`])).split('\n');
  await storeStash(topLevel, `${id}^{tree}`, parents, message);
  await dropStash(topLevel, id);
  return false;
}

/** What waits for the user gives the text back when it ends or is given up, in a terminal too. */
async function leaveToOperation({ topLevel, gitDir }: GitRepository, id: string): Promise<boolean> {
  const kind = await readGitOperationKind(gitDir);
  if (kind !== 'rebase' && kind !== 'merge') return false;
  const place = existsSync(path.join(gitDir, 'rebase-apply')) ? 'rebase-apply' : 'rebase-merge'; // as configured
  const leaving =
    kind === 'merge'
      ? changeGit(topLevel, ['update-ref', 'MERGE_AUTOSTASH', id, '']) // "" stands for none
      : writeFile(path.join(gitDir, place, 'autostash'), `${id}\n`, { flag: 'wx' });
  return leaving.then(
    () => true,
    () => false, // it holds text of its own
  );
}
