/*
 * Runs the whole application on a fake runtime with a real Git repository, and judges automatic
 * commits by Git's own output and by the states that the page received. Every test begins with a
 * repository without commits and one untracked file, `new.md`. The clock is faked only after the
 * project has been opened, and is real again before the test waits for Git's work to show.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runTestGit } from '#local-api/git/test-git.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { AppWindow } from '#runtime/port.ts';
import type { AutoCommitSnapshot } from '#shared/git/auto-commit.ts';
import { startTestApplication } from '../../test-application.ts';

let folder: string;
let project: string;
const git = (...args: readonly string[]) => runTestGit(project, args);

beforeEach(() => {
  // Turns the feature on for the test; `afterEach` takes the variable back.
  vi.stubEnv('MARROVEK_ENABLE_GIT_AUTO_COMMIT', '1');
  vi.spyOn(console, 'info').mockImplementation(() => {});
  folder = makeTestFolder();
  project = path.join(folder, 'garden');
  mkdirSync(project);
  git('init', '--quiet');
  // The author is set in the repository itself, so that a commit does not depend on the settings
  // of the machine.
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  writeFileSync(path.join(project, 'new.md'), 'new');
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/** A window with the project, whose documents are all saved. */
async function openProject(): Promise<{ readonly page: FakePage; readonly window: AppWindow }> {
  const fake = createFakeRuntime({
    folder,
    // Answers each request to save the documents with success. The fields of the request are sent
    // back with it, so that the answer can be matched to the question.
    runPage: (page) =>
      page.on('document-session:flush-requested', (request) =>
        page.send('document-session:flush-result', { ...Object(request), ok: true }),
      ),
  });
  await startTestApplication(fake.runtime, project);
  const window = fake.runtime.windows()[0]!;
  const page = fake.inside(window.page);
  await page.request('window:get-initial-workspace');
  return { page, window };
}

/**
 * Picks the state messages out of everything the page was sent, in the order they came.
 */
const listStates = (page: FakePage) =>
  page.received.flatMap(({ channel, payload }) =>
    channel === 'git-auto-commit:state' ? [payload as unknown as AutoCommitSnapshot] : [],
  );
const lastState = (page: FakePage) => listStates(page).at(-1);

test('where both switches are on, a new file is committed after five minutes, and the page hears of it', async () => {
  const { page } = await openProject();
  // Only timeouts and the date are faked. Everything else stays real, so the Git processes and
  // file access behind the requests can still finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  await page.request('git-auto-commit:set-experimental-opt-in', { enabled: true });
  await page.request('git-auto-commit:set-workspace-policy', { rootPath: project, enabled: true });
  // Stops at 299,000 ms, one second short of five minutes. The next step of 1,001 ms ends at
  // 300,001, just past the mark.
  await vi.advanceTimersByTimeAsync(5 * 60_000 - 1000);
  // `HEAD` cannot be resolved while the repository has no commit, so the error shows that nothing
  // was committed early.
  expect(() => git('rev-parse', '--verify', 'HEAD')).toThrow();
  await vi.advanceTimersByTimeAsync(1001);
  vi.useRealTimers();

  await vi.waitFor(() => expect(lastState(page)).toMatchObject({ lastResult: { pathCount: 1 } }));
  const states = listStates(page).map(({ state }) => state);
  // Runs of the same state are reduced to one. The comparison asks only that these four occur, in
  // whatever order and with others between them.
  expect(states.filter((state, index) => state !== states[index - 1])).toEqual(
    expect.arrayContaining(['off', 'waiting', 'running', 'idle']),
  );
  expect(git('log', '--format=%s')).toBe('Marrovek autosave: add 1 file');
  await page.request('workspace:detach-current', project);
});

test('what an application that was killed has left staged is free again once the project opens, mode or no mode', async () => {
  // Recreates what an interrupted commit leaves behind: a staged file, and the record that says
  // which paths were staged. `expected_head` is null because there is no commit yet.
  git('add', 'new.md');
  mkdirSync(path.join(project, '.git/marrovek'));
  const entry = {
    schema_version: 1,
    operation_id: crypto.randomUUID(),
    branch_ref: 'refs/heads/main',
    expected_head: null,
    paths: ['new.md'],
    created_at: '2020-01-01T00:00:00.000Z',
  };
  // Has to be written before the project opens, since the opening is what is expected to clear it
  // up. Neither switch is turned on in this test.
  writeFileSync(path.join(project, '.git/marrovek/pending-auto-commit.v1.json'), JSON.stringify(entry));
  const { page } = await openProject();
  // `??` means untracked: the file has left the index but is still in the folder.
  await vi.waitFor(() => expect(git('status', '--porcelain')).toBe('?? new.md'));
  await page.request('workspace:detach-current', project);
});

test('what was in the way outside the folder has gone, and the user comes back: the new file is committed', async () => {
  // A repository that demands signed commits is refused, and the reason reaches the page as the
  // last result.
  git('config', 'commit.gpgsign', 'true');
  const { page, window } = await openProject();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  await page.request('git-auto-commit:set-experimental-opt-in', { enabled: true });
  await page.request('git-auto-commit:set-workspace-policy', { rootPath: project, enabled: true });
  await vi.advanceTimersByTimeAsync(5 * 60_000 + 1);
  vi.useRealTimers();
  const refused = { lastResult: { reason: 'commit-signing-required' } };
  await vi.waitFor(() => expect(lastState(page)).toMatchObject(refused));

  git('config', 'commit.gpgsign', 'false');
  // The clock is faked again before the window comes back, so that a wait started by the return
  // runs on the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // Hiding and showing the window stands for the user's return, after which another five minutes
  // have to pass.
  window.act('minimize');
  window.act('show');
  await vi.advanceTimersByTimeAsync(5 * 60_000 + 1);
  vi.useRealTimers();
  const committed = { lastResult: { pathCount: 1 } };
  await vi.waitFor(() => expect(lastState(page)).toMatchObject(committed));
  await page.request('workspace:detach-current', project);
});
