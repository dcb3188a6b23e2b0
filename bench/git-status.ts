/*
 * Measures how long the application takes to read the state of a large repository, against a plain
 * git status in the same place. The two take turns, and their medians are compared.
 */
import { createGitOperationCoordinator } from '../main/git/git-operation-coordinator.ts';
import { createRepositoryChanges } from '../main/git/repository-changes.ts';
import { median, type Figure } from './parts/figure.ts';
import { createLargeRepository } from './parts/large-repository.ts';

const MOST_TIMES = 3;
const ROUNDS = 20;

/** All that the window shows of a repository, after somebody has changed something. */
export async function measure(): Promise<Figure> {
  const repository = createLargeRepository();
  // Made once for all rounds, so whatever it keeps between reads counts in the result as well.
  const changes = createRepositoryChanges(createGitOperationCoordinator());
  const { signal } = new AbortController();
  const reads: number[] = [];
  const bareReads: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      const start = performance.now();
      // Only the time matters here and the answer is dropped; a read that fails ends the
      // measurement, and the repository is still removed.
      await changes.readStatus(repository.root, signal);
      reads.push(performance.now() - start);
      bareReads.push(repository.time('status'));
    }
  } finally {
    repository.remove();
  }
  const value = median(reads);
  const bare = median(bareReads);
  return {
    name: 'State of a repository with 50,000 files',
    unit: 'ms',
    value,
    limit: { value: bare, of: 'git status' },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * bare },
  };
}
