/*
 * Measures how long the application takes to deliver the changed lines of one file in a large
 * repository, against a plain git diff of that file. Both read the same unstaged change in turns,
 * and nothing modifies it between rounds.
 */
import { getWorkspaceGitFileDiff } from '#local-api/git/diff/file-diff.ts';
import { createGitOperationCoordinator } from '../main/git/git-operation-coordinator.ts';
import { createRepositoryChanges } from '../main/git/repository-changes.ts';
import { median, type Figure } from './parts/figure.ts';
import { createLargeRepository } from './parts/large-repository.ts';

const MOST_TIMES = 4;
const ROUNDS = 30;

/** From the click on a changed file to its lines. */
export async function measure(): Promise<Figure> {
  const { root, changedFile, time, remove } = createLargeRepository();
  const changes = createRepositoryChanges(createGitOperationCoordinator());
  // The calls want a signal, but this one is never aborted, because nothing keeps its controller.
  const { signal } = new AbortController();
  const reads: number[] = [];
  const bareReads: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      const start = performance.now();
      // Waiting for the repository to become idle is part of what a click costs, so it lies within
      // the measured time.
      await changes.whenIdle(root, signal);
      const { files } = await getWorkspaceGitFileDiff(root, changedFile, 'unstaged', { signal });
      reads.push(performance.now() - start);
      // The file differs by one added line; any other count means that the time belongs to a wrong
      // answer.
      if (files[0]?.additions !== 1) throw new Error('The changed line is not shown.');
      bareReads.push(time('diff', '--', changedFile));
    }
  } finally {
    remove();
  }
  const value = median(reads);
  const bare = median(bareReads);
  return {
    name: 'Lines of a changed file among 50,000',
    unit: 'ms',
    value,
    limit: { value: bare, of: 'git diff -- FILE' },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * bare },
  };
}
