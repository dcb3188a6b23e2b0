import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { cloneGitRepository, execGit } from './git-command.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));
afterEach(() => {
  vi.unstubAllEnvs();
});

/** Git with a child whose own child sleeps, and holds git's output open. */
const sleeping = () => ['-c', `alias.sleeping=!sleep 60 & echo $! >${root}/pid; wait`, 'sleeping'];

/** The id of the sleeping child; nothing before it has begun. */
const readSleeper = () => readFile(path.join(root, 'pid'), 'utf8').then(Number, () => 0);

function isRunning(pid: number): boolean {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' });
  return stdout !== '' && !stdout.startsWith('Z'); // ended, but not yet collected by its parent
}

test('an environment made for another repository changes nothing', async () => {
  execFileSync('git', ['init', '--quiet', root]);
  vi.stubEnv('GIT_DIR', '/nowhere');
  vi.stubEnv('GIT_WORK_TREE', '/nowhere');
  const { stdout } = await execGit(root, ['rev-parse', '--show-toplevel']);
  expect(stdout).toBe(`${root}\n`);
});

test.each([
  ['ext::sh -c touch% pwned', "transport 'ext' not allowed"],
  ['--upload-pack=touch pwned;', "repository '--upload-pack=touch pwned;' does not exist"],
  ['-utouch', "repository '-utouch' does not exist"],
])('cloning from "%s" runs nothing', async (address, message) => {
  const target = path.join(root, 'target');
  await mkdir(target);
  await expect(cloneGitRepository(target, address)).rejects.toThrow(message);
  expect(await readdir(target)).toEqual([]);
});

test('whoever takes too long, is cancelled or says too much ends with all its children', async () => {
  // A loaded machine may not even have begun with the child.
  for (let seconds = 1; (await readSleeper()) === 0; seconds *= 2) {
    const message = `Git command timed out after ${seconds}s.`;
    const late = execGit(root, sleeping(), { timeout: seconds * 1000 });
    await expect(late).rejects.toMatchObject({ killed: true, message });
  }
  expect(isRunning(await readSleeper())).toBe(false);

  await rm(path.join(root, 'pid'));
  const abort = new AbortController();
  const cancelled = execGit(root, sleeping(), { signal: abort.signal });
  const child = await vi.waitUntil(readSleeper);
  abort.abort();
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', code: 'ABORT_ERR' });
  expect(isRunning(child)).toBe(false);

  await expect(execGit(root, ['-c', 'alias.endless=!yes', 'endless'])).rejects.toThrow('more than 4 MiB');
});

test('git does not outlive the process that started it', async () => {
  await writeFile(
    path.join(root, 'program.mjs'),
    `import { execGit } from ${JSON.stringify(path.join(import.meta.dirname, 'git-command.ts'))};
     execGit(${JSON.stringify(root)}, ${JSON.stringify(sleeping())});
     process.stdin.once('data', () => process.exit());`,
  );
  const program = spawn(process.execPath, [path.join(root, 'program.mjs')], {
    stdio: ['pipe', 'inherit', 'inherit'],
  });
  onTestFinished(() => void program.kill('SIGKILL'));
  const pid = await vi.waitUntil(readSleeper);
  program.stdin.write('exit');
  await once(program, 'exit');
  await vi.waitUntil(() => !isRunning(pid));
});
