import { changeGit } from '../change-git.ts';
import { explainedByGit } from '../git-failure.ts';
import { normalizeOneShotGitIdentity } from '../git-texts.ts';

/** Tells git who makes the commits of this repository, whatever makes them: a pull, a terminal, an agent. */
export async function setWorkspaceGitAuthor(
  rootPath: string,
  author: { readonly authorName?: unknown; readonly authorEmail?: unknown },
): Promise<void> {
  const name = normalizeOneShotGitIdentity(author.authorName);
  const email = normalizeOneShotGitIdentity(author.authorEmail);
  if (name === null || email === null) throw new Error('A name and an email address are required.');
  async function set(): Promise<void> {
    await changeGit(rootPath, ['config', 'user.name', name!]);
    await changeGit(rootPath, ['config', 'user.email', email!]);
  }
  await explainedByGit('Unable to set the author', set());
}
