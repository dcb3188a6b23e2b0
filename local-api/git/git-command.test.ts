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

async function sleeper(): Promise<number> {
  const text = await vi.waitUntil(() => readFile(path.join(root, 'pid'), 'utf8').catch(() => ''));
  return Number(text);
}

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
  const late = execGit(root, sleeping(), { timeout: 2_000 }); // a loaded machine starts its child late
  const first = await sleeper();
  await expect(late).rejects.toMatchObject({ killed: true, message: 'Git command timed out after 2s.' });
  expect(isRunning(first)).toBe(false);

  await rm(path.join(root, 'pid'));
  const abort = new AbortController();
  const cancelled = execGit(root, sleeping(), { signal: abort.signal });
  const second = await sleeper();
  abort.abort();
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', code: 'ABORT_ERR' });
  expect(isRunning(second)).toBe(false);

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
  const pid = await sleeper();
  program.stdin.write('exit');
  await once(program, 'exit');
  await vi.waitUntil(() => !isRunning(pid));
});
