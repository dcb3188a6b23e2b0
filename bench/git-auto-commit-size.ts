/*
 * Measures whether the time of an automatic commit grows with the size of the files that are
 * already committed. Two repositories get the same number of files, one with a thousand times the
 * bytes, and each round commits one small new file in both. Because they take turns, a slow moment
 * of the machine is less likely to fall on one side alone.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { runWorkspaceGitAutoCommit } from '#local-api/git/auto-commit/auto-commit.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import { median, type Figure } from './parts/figure.ts';

const FILES = 200;
const ROUNDS = 15;
const MOST_TIMES = 1.2;

/** A new file becomes a commit by itself, however large the others are. */
export async function measure(): Promise<Figure> {
  // 200 files of 10,000,000 bytes make 2 GB, and 200 of 10,000 bytes make 2 MB.
  const large = createRepository(10_000_000);
  const small = createRepository(10_000);
  const times: Record<string, number[]> = { [large]: [], [small]: [] };
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const root of [large, small]) times[root]!.push(await commitNewFile(root, `own-${round}.md`));
    }
  } finally {
    for (const root of [large, small]) rmSync(root, { recursive: true, force: true });
  }
  const [value, limit] = [median(times[large]!), median(times[small]!)];
  return {
    name: 'Automatic commit of a new file in 2 GB',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'the same in 2 MB' },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * limit },
  };
}

function createRepository(bytesPerFile: number): string {
  const root = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const git = (...command: readonly string[]) => execFileSync('git', command, { cwd: root });
  git('init', '--quiet');
  git('config', 'user.name', 'A');
  git('config', 'user.email', 'a@example.org');
  // Random bytes do not get smaller, so compressing them would only lengthen the preparation.
  git('config', 'core.compression', '0');
  const content = randomBytes(bytesPerFile);
  for (let number = 0; number < FILES; number += 1) {
    // The number in the first four bytes makes each content different. Git stores equal contents
    // once, so without it the 2 GB would shrink to a single object of 10 MB.
    content.writeUInt32LE(number);
    writeFileSync(path.join(root, `${number}.bin`), content);
  }
  git('add', '.');
  git('commit', '--quiet', '--message', 'First');
  return root;
}

async function commitNewFile(root: string, name: string): Promise<number> {
  writeFileSync(path.join(root, name), 'New\n');
  // The clock starts after the file is written and includes finding the repository, which comes
  // before each commit.
  const start = performance.now();
  const repository = await resolveGitRepositoryIdentity(root);
  const { commitId } = repository.repository
    ? await runWorkspaceGitAutoCommit(repository, () => true)
    : { commitId: null };
  // A run that commits nothing would be quick and flatter the median, so it ends the measurement
  // instead.
  if (commitId === null) throw new Error('The new file is not committed.');
  return performance.now() - start;
}
