import path from 'node:path';
import type { GitOperationKind } from '#shared/git/workspace-git-status.ts';
import { askGit, findHead } from '../ask-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { withIndexCopy } from '../stash/index-copy.ts';
import { commitTree, storeStash } from '../stash/stash-changes.ts';
import { readMark } from './read-mark.ts';

/**
 * Puts a copy of all tracked files into the stash if somebody has worked on them since git stopped for a conflict. Git
 * itself can only stash what has no conflicts, and forgets what was committed meanwhile. Answers whether there was
 * anything to keep.
 */
export async function keepUnfinishedWork(rootPath: string, kind: GitOperationKind): Promise<boolean> {
  const ask = (...args: string[]) => askGit(rootPath, args);
  const [gitDir, topLevel, head, merged, conflicts, holders] = await Promise.all([
    ask('rev-parse', '--absolute-git-dir'),
    ask('rev-parse', '--show-toplevel'),
    findHead(rootPath),
    ask('rev-parse', '--verify', '--quiet', 'AUTO_MERGE'), // the files as git has left them, marks and all
    ask('diff', '--name-only', '--diff-filter=U', '--cached'),
    ask('for-each-ref', '--contains', 'HEAD', '--format=%(refname)'),
  ]);
  const tree = await withIndexCopy(topLevel, async (indexFile) => {
    const run = { indexFile, timeout: GIT_MUTATION_TIMEOUT_MS };
    await execGit(topLevel, ['add', '--update', '--', '.'], run);
    // That leaves out files beside those of a sparse checkout.
    const list = ['diff-files', '--name-only', '--ignore-submodules', '-z'];
    const { stdout: input } = await execGit(topLevel, list, run);
    await execGit(topLevel, ['update-index', '--remove', '-z', '--stdin'], { ...run, input });
    return (await execGit(topLevel, ['write-tree'], run)).stdout.trim();
  });
  // Once a conflict of a rebase is resolved, these may be of something else: what came back from the stash.
  const left = conflicts !== '' || kind === 'merge' ? merged || head : head;
  const isUnchanged = tree === (await ask('rev-parse', `${left}^{tree}`));
  const [branch, goal, base] = await Promise.all(['head-name', 'orig-head', 'onto'].map(readNoteOfRebase));
  // The branch goes back too. A rebase that was killed at its very end has already moved it.
  const isHeld = holders.split('\n').some((name) => name !== '' && name !== branch);
  // A rebase makes the commits of the user again. Those that are not the same hold what was resolved, or are others.
  const hasOwnCommits =
    !isHeld &&
    (await ask('rev-list', '--right-only', '--cherry-pick', '-1', `${goal}...${head}`, `^${base}`)) !== '';
  if (isUnchanged && !hasOwnCommits) return false;
  // The form that git gives its own entries, so that it fits the commit to which the user goes back.
  const message = `MarroVek: before giving up the ${kind}`;
  const parents = [...new Set([goal!, head])];
  const staged = await commitTree(topLevel, `${goal}^{tree}`, parents, message);
  await storeStash(topLevel, tree, [goal!, staged], message);
  return true;

  async function readNoteOfRebase(name: string): Promise<string> {
    return (await readMark(path.join(gitDir, 'rebase-merge', name))).trim() || head;
  }
}
