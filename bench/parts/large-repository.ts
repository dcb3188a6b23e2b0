import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

const FILES = 50_000;
const FILES_IN_FOLDER = 100;

interface LargeRepository {
  readonly root: string;
  /** By its path in the repository, with a line that is not committed. */
  readonly changedFile: string;
  /** Runs git as somebody would in a terminal. Answers how long that took, in milliseconds. */
  time(...args: readonly string[]): number;
  remove(): void;
}

/** A repository of 50,000 files, of which one has changed. */
export function createLargeRepository(): LargeRepository {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  for (let index = 0; index < FILES; index += 1) {
    const folder = path.join(root, String(Math.floor(index / FILES_IN_FOLDER)));
    if (index % FILES_IN_FOLDER === 0) mkdirSync(folder);
    writeFileSync(path.join(folder, `${index}.md`), `Note ${index}\n`);
  }
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: root, stdio: 'ignore' });
  git('init');
  git('add', '--all');
  git('-c', 'user.name=A', '-c', 'user.email=a@example.org', 'commit', '--message', 'First');
  const changedFile = '250/25000.md';
  appendFileSync(path.join(root, changedFile), 'One more line\n');
  git('status'); // which notes what has not changed since
  return {
    root,
    changedFile,
    time(...args) {
      const start = performance.now();
      git(...args);
      return performance.now() - start;
    },
    remove: () => rmSync(root, { recursive: true }),
  };
}
