import { rm } from 'node:fs/promises';
import path from 'node:path';
import { writeDurableFile } from '../../files/durable-file.ts';
import { askGit, listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';
import { listFolderPrograms } from '../folder-programs.ts';
import type { GitRepository } from '../repository-identity.ts';
import { readMark } from '../unfinished/read-mark.ts';
import { dropStash, findStashEntry } from './stash-entries.ts';

const noteIn = (gitDir: string): string => path.join(gitDir, 'marrovek/putting-aside');

/**
 * Git deletes all changed files before it writes them as they were committed. A power cut in between leaves them deleted,
 * with all of their text in the stash, and nothing would say so. Hence the note.
 */
export async function noteStash<Result>(
  rootPath: string,
  message: string,
  stash: () => Promise<Result>,
): Promise<Result> {
  const note = noteIn(await askGit(rootPath, ['rev-parse', '--absolute-git-dir']));
  const earlier = await findStashEntry(rootPath, message);
  await writeDurableFile(note, `${earlier ?? ''} ${message}`);
  try {
    return await stash();
  } finally {
    await rm(note, { force: true });
  }
}

/**
 * Nobody has asked for it, so in a folder that is not trusted nothing runs that it names; where its files cannot do
 * without, all stays.
 */
export async function recoverHalfStash(
  { topLevel, gitDir }: GitRepository,
  isTrusted: boolean,
): Promise<void> {
  const note = await readMark(noteIn(gitDir));
  if (note === '') return;
  if (!isTrusted && (await listFolderPrograms(topLevel, 'writing')).length > 0) return;
  const [earlier] = note.split(' ', 1);
  const entry = await findStashEntry(topLevel, note.slice(note.indexOf(' ') + 1));
  const options = { isUnasked: !isTrusted };
  const change = (...args: string[]) => changeGit(topLevel, args, options);
  const missing = await listWithGit(topLevel, ['ls-files', '--deleted', '-z']);
  if (entry !== null && entry !== earlier && missing.length > 0) {
    await change('reset', '--quiet');
    await change('checkout-index', '--all', '--quiet').catch(() => {}); // fails for those that are there
    await change('stash', 'apply', '--quiet', entry);
    await dropStash(topLevel, entry, options);
  }
  await rm(noteIn(gitDir), { force: true });
}
