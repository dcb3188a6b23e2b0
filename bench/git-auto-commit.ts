/*
 * Measures the application's automatic commit against git's own add and commit in the same large
 * repository. Each round makes one new file for either side, and the history grows by both
 * commits, so the two sides meet nearly the same state throughout.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { runWorkspaceGitAutoCommit } from '#local-api/git/auto-commit/auto-commit.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { median, type Figure } from './parts/figure.ts';
import { createLargeRepository } from './parts/large-repository.ts';

const MOST_TIMES = 4;
const ROUNDS = 10;

/** A new file becomes a commit by itself. */
export async function measure(): Promise<Figure> {
  const { root, time, remove } = createLargeRepository();
  const commits: number[] = [];
  const bareCommits: number[] = [];
  try {
    // Git refuses to commit without a name and an address, and the machine may have none
    // configured.
    time('config', 'user.name', 'A');
    time('config', 'user.email', 'a@example.org');
    for (let round = 0; round < ROUNDS; round += 1) {
      writeFileSync(path.join(root, `own-${round}.md`), 'New\n');
      const start = performance.now();
      const repository = await resolveGitRepositoryIdentity(root);
      const { commitId } = repository.repository
        ? await runWorkspaceGitAutoCommit(repository, () => true)
        : { commitId: null };
      commits.push(performance.now() - start);
      if (commitId === null) throw new Error('The new file is not committed.');
      // Written only after the automatic commit has ended, so that this file is not yet there when
      // that commit looks for new ones.
      writeFileSync(path.join(root, `bare-${round}.md`), 'New\n');
      // Two git processes are needed for the same result, so their times are added: 20 ms and 30
      // ms count as 50 ms.
      bareCommits.push(time('add', `bare-${round}.md`) + time('commit', '--message', 'New'));
    }
  } finally {
    remove();
  }
  const value = median(commits);
  const bare = median(bareCommits);
  return {
    name: 'Automatic commit of a new file among 50,000',
    unit: 'ms',
    value,
    limit: { value: bare, of: 'git add and git commit' },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * bare },
  };
}
