import { copyFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../../files/allow-missing.ts';
import { askGit } from '../ask-git.ts';

/** Runs git on a copy of the checkout's index: what is staged stays, and so does the lock of anybody else. */
export async function withIndexCopy<Result>(
  rootPath: string,
  run: (indexFile: string) => Promise<Result>,
): Promise<Result> {
  const gitDir = await askGit(rootPath, ['rev-parse', '--absolute-git-dir']);
  const indexFile = path.join(gitDir, `marrovek-index-${crypto.randomUUID()}`);
  try {
    await copyFile(path.join(gitDir, 'index'), indexFile).catch(allowMissing); // there is none before the first commit
    return await run(indexFile);
  } finally {
    await rm(indexFile, { force: true });
  }
}
