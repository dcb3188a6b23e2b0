import { copyFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { askGit } from './ask-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';
import { commitTree, storeStash } from './stash-changes.ts';

/**
 * Puts a copy of all tracked files into the stash if somebody has written in them since git stopped for a conflict. Git
 * itself can only stash what has no conflicts. Answers whether there was anything to keep.
 */
export async function keepUnfinishedWork(rootPath: string, message: string): Promise<boolean> {
  const ask = (...args: string[]) => askGit(rootPath, args);
  const [gitDir, topLevel, head, merged] = await Promise.all([
    ask('rev-parse', '--absolute-git-dir'),
    ask('rev-parse', '--show-toplevel'),
    ask('rev-parse', '--verify', '--quiet', 'HEAD'),
    ask('rev-parse', '--verify', '--quiet', 'AUTO_MERGE'), // the files as git has left them, marks and all
  ]);
  const indexFile = path.join(gitDir, `marrovek-index-${crypto.randomUUID()}`);
  try {
    await copyFile(path.join(gitDir, 'index'), indexFile);
    await execInIndex('add', '--update', '--', '.');
    const tree = await execInIndex('write-tree');
    if (tree === (await ask('rev-parse', `${merged || head}^{tree}`))) return false;
    const staged = await commitTree(topLevel, `${head}^{tree}`, [head], message);
    await storeStash(topLevel, tree, [head, staged], message);
    return true;
  } finally {
    await rm(indexFile, { force: true });
  }

  async function execInIndex(...args: string[]): Promise<string> {
    return (await execGit(topLevel, args, { indexFile, timeout: GIT_MUTATION_TIMEOUT_MS })).stdout.trim();
  }
}
