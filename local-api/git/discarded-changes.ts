import { copyFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../files/allow-missing.ts';
import { askGit, listWithGit } from './ask-git.ts';
import { changeGit } from './change-git.ts';
import { applyStash, commitTree } from './stash-changes.ts';

/**
 * Names what was discarded last in this worktree. Git forgets the discards before it after some weeks, which the stash
 * would keep for ever, in the way of what people have put there.
 */
const LAST_DISCARD = 'refs/worktree/marrovek-discarded';

interface Discard {
  /** Of files that git knows; null for all below the folder. */
  readonly changed: readonly string[] | null;
  readonly created: readonly string[];
}

/** Keeps the text of files before it is discarded, in the form of a stash entry on top of what is staged. */
export async function keepDiscarded(rootPath: string, { changed, created }: Discard): Promise<void> {
  const ask = (...args: string[]) => askGit(rootPath, args);
  const [gitDir, topLevel] = await Promise.all([
    ask('rev-parse', '--absolute-git-dir'),
    ask('rev-parse', '--show-toplevel'),
  ]);
  const indexFile = path.join(gitDir, `marrovek-index-${crypto.randomUUID()}`);
  const run = { indexFile };
  const writeTree = async () =>
    (await changeGit(rootPath, ['write-tree', '--missing-ok'], run)).stdout.trim();
  const commit = (tree: string, ...parents: string[]) =>
    commitTree(rootPath, tree, parents, 'MarroVek: discarded');
  try {
    await copyFile(path.join(gitDir, 'index'), indexFile).catch(allowMissing);
    // Conflicts are never discarded, and no tree can hold them.
    const paths = await listWithGit(rootPath, ['diff', '--name-only', '--diff-filter=U', '--cached', '-z']);
    if (paths.length > 0) await changeGit(topLevel, ['rm', '--quiet', '--cached'], { ...run, paths });
    const staged = await writeTree();
    if (changed === null) await changeGit(rootPath, ['add', '--update', '--', '.'], run);
    else if (changed.length > 0) await changeGit(rootPath, ['add', '--update'], { ...run, paths: changed });
    const files = await writeTree();
    await rm(indexFile, { force: true });
    if (created.length > 0) await changeGit(rootPath, ['add', '--force'], { ...run, paths: created });
    const newFiles = await writeTree();

    const base = await commit(staged);
    const entry = await commit(files, base, await commit(staged, base), await commit(newFiles));
    await changeGit(rootPath, ['update-ref', '--create-reflog', '-m', 'discard', LAST_DISCARD, entry]);
  } finally {
    await rm(indexFile, { force: true });
  }
}

/**
 * Puts it back into the files. Answers whether some of it does not fit them any more; then it can be had again. What was
 * discarded before `since`, in milliseconds, is not meant: a later attempt may have failed before it discarded anything.
 */
export async function restoreDiscardedGitChanges(rootPath: string, since: unknown = 0): Promise<boolean> {
  const [entry = '', seconds] = (
    await askGit(rootPath, ['log', '-1', '--format=%H %ct', LAST_DISCARD, '--'])
  ).split(' ');
  if (entry === '' || Number(seconds) < Math.floor(Number(since) / 1000))
    throw new Error('Nothing was discarded.');
  return !(await applyStash(rootPath, entry));
}
