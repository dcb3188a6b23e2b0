import { rm } from 'node:fs/promises';
import { askGit, listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { getGitErrorOutput } from '../git-failure.ts';
import { withIndexCopy } from '../stash/index-copy.ts';
import { assertRoomFor } from '../room-on-disk.ts';
import { applyStash, commitTree } from '../stash/stash-changes.ts';

/**
 * Names what was discarded last in this worktree. Its log has the discards before it that are not back yet. The stash
 * would keep them for ever, in the way of what people have put there.
 */
const DISCARDS = 'refs/worktree/marrovek-discarded';
/** Git itself forgets them some weeks later. */
const OFFERED_SINCE = '1 week ago';

/** Those that can be had again, the last one first. */
export async function listDiscards(rootPath: string, signal?: AbortSignal): Promise<readonly string[]> {
  const args = ['log', '--walk-reflogs', `--since=${OFFERED_SINCE}`, '--format=%H', DISCARDS, '--'];
  return (await askGit(rootPath, args, signal)).split('\n').filter(Boolean);
}

interface Discard {
  /** Files that git knows. */
  readonly changed: readonly string[];
  /** New ones, also those that stand where others come back. */
  readonly created: readonly string[];
}

/**
 * Keeps the text of files, in the form of a stash entry on top of what is staged, and gives them back what is staged. False
 * when somebody has written one of them meanwhile: then nothing was discarded.
 */
export async function discardFiles(rootPath: string, { changed, created }: Discard): Promise<boolean> {
  const topLevel = await askGit(rootPath, ['rev-parse', '--show-toplevel']);
  // Git would not note the same commit twice, as of somebody who brings all back and discards it again at once.
  const message = `MarroVek: discarded ${crypto.randomUUID()}`;
  const commit = (tree: string, ...parents: string[]) => commitTree(rootPath, tree, parents, message);
  const add = async (indexFile: string, option: '--update' | '--force', paths: readonly string[]) => {
    if (paths.length > 0) await changeGit(rootPath, ['add', option], { indexFile, paths });
    return (await changeGit(rootPath, ['write-tree', '--missing-ok'], { indexFile })).stdout.trim();
  };
  const newFiles = await withIndexCopy(rootPath, async (indexFile) => {
    await rm(indexFile, { force: true });
    return commit(await add(indexFile, '--force', created));
  });
  return withIndexCopy(rootPath, async (indexFile) => {
    // Conflicts are never discarded, and no tree can hold them.
    const conflicts = await listWithGit(rootPath, [
      'diff',
      '--name-only',
      '--diff-filter=U',
      '--cached',
      '-z',
    ]);
    if (conflicts.length > 0)
      await changeGit(topLevel, ['rm', '--quiet', '--cached'], { indexFile, paths: conflicts });
    const staged = await add(indexFile, '--update', []);
    const files = await add(indexFile, '--update', changed);
    const all = await add(indexFile, '--force', created);

    const base = await commit(staged);
    const entry = await commit(files, base, await commit(staged, base), newFiles);
    await assertRoomFor(rootPath, { among: changed });
    await changeGit(rootPath, ['update-ref', '--create-reflog', '-m', 'discard', DISCARDS, entry]);
    // Unlike "restore", this writes over nothing that differs from what was kept.
    const options = ['-m', '-u', '--no-sparse-checkout', '--no-recurse-submodules'];
    try {
      await changeGit(topLevel, ['read-tree', ...options, all, staged], { indexFile });
    } catch (error) {
      if (!/not uptodate|would be (?:overwritten|removed)|would lose/i.test(getGitErrorOutput(error)))
        throw error;
      await forgetLastDiscard(rootPath);
      return false;
    }
    await forgetLengths(rootPath, changed).catch((error: unknown) => {
      console.warn('Unable to tell git of discarded files:', error); // some may seem to have changed still
    });
    return true;
  });
}

/**
 * To git, a file whose length is not that from the time when it was staged has changed, also when only its line ends are
 * written otherwise now. Without a length it compares the texts.
 */
async function forgetLengths(rootPath: string, paths: readonly string[]): Promise<void> {
  const names = new Set(paths);
  const folder = await askGit(rootPath, ['rev-parse', '--show-prefix']);
  // "100644 <id> 0", a tab, and the path, which is wanted from the top of the checkout
  const staged = await listWithGit(rootPath, ['ls-files', '--stage', '-z']);
  const entries = staged.flatMap((entry) => {
    const [, version, name] = /^(.+?\t)(.+)$/s.exec(entry)!;
    return names.has(name!) ? `${version}${folder}${name}\0` : [];
  });
  const input = entries.join('');
  if (input !== '') await changeGit(rootPath, ['update-index', '-z', '--index-info'], { input });
}

async function forgetLastDiscard(rootPath: string): Promise<void> {
  await changeGit(rootPath, ['reflog', 'delete', '--updateref', '--rewrite', `${DISCARDS}@{0}`]);
}

/**
 * Puts the last one back into the files, where conflicts show what has changed there since. Answers whether it did not
 * fit; then all of it is in the stash as well.
 */
export async function restoreDiscardedGitChanges(rootPath: string): Promise<boolean> {
  const [entry] = await listDiscards(rootPath);
  if (entry === undefined) throw new Error('Nothing was discarded.');
  const fits = await withIndexCopy(rootPath, async (indexFile) => {
    // Git brings nothing into a file that has changed since it was staged.
    await changeGit(rootPath, ['add', '--update', '--', ':/'], { indexFile });
    return applyStash(rootPath, entry, { indexFile });
  });
  if (!fits) {
    const message = 'MarroVek: discarded, did not fit when it came back';
    await changeGit(rootPath, ['stash', 'store', '--message', message, entry]);
  }
  await forgetLastDiscard(rootPath);
  return !fits;
}
