/*
 * Runs the git wrapper against real git, with small shell scripts in place of the tools, filters
 * and servers that git would call. Each test gets a new folder and changes the environment before
 * the call, since the wrapper reads it for every run. What the wrapper learns about the search
 * path outlives a test, so the order of the tests matters.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { askGit } from './ask-git.ts';
import { cloneGitRepository, execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';

let root: string;
beforeEach(() => void (root = makeTestFolder()));
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

// Has to come first: once git is found on the path of the process, the wrapper no longer checks,
// and the refusal would not occur.
test('git counts as missing while macOS only offers to install it', async () => {
  const tools = path.join(root, 'xcode-select');
  await writeFile(tools, '#!/bin/sh\nexit 2\n', { mode: 0o755 });
  // No git lies in the test folder, so the search ends at /usr/bin/git, which on macOS counts only
  // if xcode-select succeeds. The script above is found before the real one and fails.
  vi.stubEnv('PATH', `${root}:/usr/bin:/bin`);
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  await expect(execGit(root, ['--version'])).rejects.toThrow('Git is not installed.');
  // The file keeps its executable mode when it is overwritten. The earlier failure was not
  // remembered, so the next call asks again.
  await writeFile(tools, '#!/bin/sh\n');
  expect((await execGit(root, ['--version'])).stdout).toContain('git version');
  platform.mockRestore();
});

test.skipIf(process.platform === 'win32')(
  'git and its filters are found where the user’s terminal finds them',
  async () => {
    const [tools, project] = [path.join(root, 'tools'), path.join(root, 'project')];
    await mkdir(tools);
    await writeFile(path.join(tools, 'capitals'), '#!/bin/sh\ntr a-z A-Z\n', { mode: 0o755 });
    execFileSync('git', ['init', '--quiet', project]);
    await writeFile(path.join(project, '.gitattributes'), '* filter=capitals');
    const usual = '/usr/local/bin:/usr/bin:/bin';
    // With the first path no git is found, and the user's path is taken at once. With the second
    // git is found but not the filter, so the command fails and is repeated with the user's path.
    for (const own of [root, usual]) {
      vi.resetModules(); // it is looked for once
      // Both imports follow the reset, so that this wrapper reads the environment set here and not
      // that of the copy imported above.
      const { setUserEnvironment } = await import('./git-environment.ts');
      const { execGit: run } = await import('./git-command.ts');
      setUserEnvironment(async () => ({ PATH: `${tools}:${usual}` }));
      vi.stubEnv('PATH', own);
      // If the filter were not required, git would hash the unchanged text and report success, and
      // nothing would be repeated.
      const filter = ['-c', 'filter.capitals.clean=capitals', '-c', 'filter.capitals.required=true'];
      const { stdout } = await run(project, [...filter, 'hash-object', '--path=a', '.gitattributes']);
      expect(stdout).toBe('299b04705325346d1330278e20a23d368b90129e\n'); // of "* FILTER=CAPITALS"
    }
  },
);

test('an environment made for another repository changes nothing', async () => {
  execFileSync('git', ['init', '--quiet', root]);
  vi.stubEnv('GIT_DIR', '/nowhere');
  vi.stubEnv('GIT_WORK_TREE', '/nowhere');
  const { stdout } = await execGit(root, ['rev-parse', '--show-toplevel']);
  expect(stdout).toBe(`${root}\n`);
  // Nor does the folder from which the application was started.
  await expect(execGit('', ['rev-parse', '--show-toplevel'])).rejects.toThrow('not known');
});

// The clone puts a double dash before the address, so git takes the last two for names of
// repositories and not for options.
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

test('a clone takes as long as it needs while something goes on, and ends when nothing does', async () => {
  const target = path.join(root, 'target');
  await mkdir(target);
  execFileSync('git', ['init', '--quiet', '--bare', path.join(root, 'origin')]);
  // Spares git the trial run by which it would otherwise find out what kind of ssh this is.
  vi.stubEnv('GIT_SSH_VARIANT', 'simple');
  const clone = (server: string) => {
    // Git appends the host and its own command, which the # turns into a comment for the shell.
    vi.stubEnv('GIT_SSH_COMMAND', `${server} #`);
    return cloneGitRepository(target, 'garden:notes', { timeout: 4000 });
  };
  await expect(clone('sleep 60')).rejects.toMatchObject({ killed: true });
  // Takes at least 5 seconds against a limit of 4, but is never silent for much longer than one.
  // Git accepts only an empty target, so the clone that was ended must have left nothing.
  await clone(`for part in 1 2 3 4 5; do echo $part >&2; sleep 1; done; git upload-pack ${root}/origin`);
  expect(await readdir(target)).toEqual(['.git']);
});

test('a command that takes too long, is cancelled or says too much fails and says why', async () => {
  const run = (script: string, options: Parameters<typeof execGit>[2] = {}) =>
    execGit(root, ['-c', `alias.run=!${script}`, 'run'], options);
  // The message rounds to whole seconds: 500 ms become 0.5 and then 1.
  const message = 'Git command timed out after 1s.';
  await expect(run('sleep 60', { timeout: 500 })).rejects.toMatchObject({ killed: true, message });
  // Such a signal carries a TimeoutError as its reason, yet callers get the same AbortError as for
  // any other cancellation.
  const cancelled = run('sleep 60', { signal: AbortSignal.timeout(100) });
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', code: 'ABORT_ERR' });
  // This output has no end. Whoever did not ask for just a beginning gets an error at the limit,
  // not a shortened text.
  await expect(run('yes')).rejects.toThrow('more than 4 MiB');
});

test('a question waits as long as a change does, and takes silence for no answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const mark = path.join(root, 'mark');
  const askAndWait = async (script: string, waitMs: number) => {
    const answer = askGit(root, ['-c', `alias.run=!touch '${mark}'; ${script}`, 'run']);
    answer.catch(() => {}); // until somebody looks
    await vi.waitUntil(() => existsSync(mark));
    rmSync(mark);
    await vi.advanceTimersByTimeAsync(waitMs);
    return answer;
  };
  // Half a real second passes while the fake clock moves by a minute, far beyond the 5 seconds
  // that the wrapper allows by default.
  expect(await askAndWait('sleep 0.5; echo yes', 60_000)).toBe('yes');
  await expect(askAndWait('sleep 60', GIT_MUTATION_TIMEOUT_MS)).rejects.toThrow('timed out after 120s');
  expect(await askAndWait('exit 1', 0)).toBe('');
});
