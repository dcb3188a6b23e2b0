/*
 * Runs the cloud dialog in a browser with prepared answers and checks what depends on real layout
 * and focus: scroll places, the focused row, the width of titles. Answers can be exchanged while
 * the dialog is open, which is how a failed request, somebody else's push and a first local commit
 * are played. Rows are found by their accessible name, which strings their visible texts together,
 * and scroll places are counted in rows of 32 pixels.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { GitBranchGraph } from '#shared/git/workspace-git-history.ts';
import '#ui/kit/styles/index.css';
import { showCloudDialog } from '../../fixtures/cloud-dialog.tsx';
import { answerCloudHistory } from '../../fixtures/cloud-samples.ts';
import { cloudFailure } from '../../fixtures/play-cloud.tsx';

const COMMITS = 'GET /content/project-1/commits';
/**
 * The first page of a long history doesn't reach this commit, so the branch gets a row of its own
 * below the commits.
 */
const HEAD_OF_OLD = { ref_name: 'refs/heads/old', ref_type: 'branch', commit_id: '1'.padStart(40, '0') };

/** A history of so many commits, with a branch at its beginning. */
const answerPages =
  (total: number) =>
  ({ path }: { readonly path: string }) => {
    // The base is there only because URL can't read a bare path.
    const cursor = new URL(path, 'http://localhost').searchParams.get('cursor');
    // Without a cursor the answer begins at the total, otherwise at the number in the cursor.
    const answer = answerCloudHistory(Number(cursor ?? total), total, 100);
    const refs = cursor === null ? [...answer.refs, HEAD_OF_OLD] : [];
    // Depends on the total alone, so the pages of one history agree and a history that has grown
    // differs.
    return { ...answer, refs, snapshot_id: String(total).padStart(64, '0') };
  };

const commit = (name: string) => page.getByRole('button', { name, exact: true });
const loadMore = page.getByRole('button', { name: 'Load more' });
/**
 * A function, because element() looks at once and there is no list before the dialog is shown. The
 * locator above looks only when it is used.
 */
const list = () => page.getByRole('list', { name: 'Commits' }).element();
const placeOf = (name: string) => commit(name).element().getBoundingClientRect().top;

test('more commits come between those shown and the branches further back, one page for each press', async () => {
  const cloud = await showCloudDialog({ route: 'history', answers: { [COMMITS]: answerPages(250) } });
  await commit('Change 248 1 file').click();
  await expect.element(page.getByRole('heading', { name: 'Change 248' })).toBeVisible();
  // Past the 100 rows of the first page, where the older branch and the button are.
  list().scrollTop = 100 * 32;
  await expect.element(page.getByText('old', { exact: true })).toBeVisible();
  // The new commits may take the button's place between the two clicks. The second click must
  // neither ask for another page nor select the commit under it, so one call is counted and Change
  // 248 stays open. The focus goes to the first commit of the new page, 150.
  await userEvent.dblClick(loadMore);
  await expect.element(commit('Change 150 1 file')).toHaveFocus();
  expect(cloud.calls.filter(({ path }) => path.includes('cursor'))).toHaveLength(1);
  await expect.element(page.getByRole('heading', { name: 'Change 248' })).toBeVisible();

  // The end of the second page. The next request fails, and the same button has to work again
  // afterwards.
  list().scrollTop = 200 * 32;
  cloud.answer({ [COMMITS]: () => Promise.reject(cloudFailure()) });
  await loadMore.click();
  await expect.element(page.getByText(/can’t be reached/)).toBeVisible();
  cloud.answer({ [COMMITS]: answerPages(250) });
  await loadMore.click();
  await expect.element(commit('Change 50 1 file')).toBeVisible();
});

test('what somebody else pushes moves nothing that one is reading', async () => {
  const cloud = await showCloudDialog({ route: 'history', answers: { [COMMITS]: answerPages(250) } });
  await expect.element(commit('Change 248 1 file')).toBeVisible();
  // Seven pixels into a row, so that a place rounded to whole rows would be noticed.
  list().scrollTop = 60 * 32 + 7;
  await expect.element(commit('Change 185 1 file')).toBeVisible();
  const before = placeOf('Change 185 1 file');
  cloud.answer({ [COMMITS]: answerPages(255) });
  await page.getByRole('button', { name: 'Refresh the history' }).click();
  // Five commits arrive above, 5 * 32 = 160 pixels, so the scroll place has to go from 1927 to
  // 2087 for the row to stay where it was on the screen.
  await expect.poll(() => list().scrollTop).toBe(65 * 32 + 7);
  expect(placeOf('Change 185 1 file')).toBe(before);
  list().scrollTop = 0;
  await expect.element(commit('HEAD Change 255 main 1 file')).toBeVisible();
});

test('titles keep their place beside forty branches with long names', async () => {
  // The first commit has the other 41 as its parents, so the graph asks for far more lanes than it
  // has room for.
  const ids = Array.from({ length: 42 }, (_, index) => String(index).padStart(40, '0'));
  const refs = ids.map((commit_id, index) => ({
    ref_name: `refs/heads/${index === 0 ? 'main' : `a-branch-with-a-long-name-${index}`}`,
    ref_type: 'branch',
    commit_id,
  }));
  const commits = ids.map((commit_id, index) => ({
    commit_id,
    parent_ids: index === 0 ? ids.slice(1) : [],
    message: 'Sow the lower plot, mow the upper one and count what has come up',
    changes: Array.from({ length: 12 }, (_, file) => ({ path: `${file}.md` })),
  }));
  const answer = { ...answerCloudHistory(1, 1), refs, commits, head_commit_id: ids[0], total: 42 };
  await showCloudDialog({ route: 'history', answers: { [COMMITS]: answer } });
  await expect.element(page.getByText('12 files', { exact: true }).first()).toBeVisible();
  const titles = [...document.querySelectorAll('.cloud-commit-title')];
  // The narrowest title decides, so a single squeezed row fails the test.
  expect(Math.min(...titles.map((title) => title.getBoundingClientRect().width))).toBeGreaterThanOrEqual(200);
});

test('branches are those of this computer, and of the cloud until something is committed there', async () => {
  const empty: GitBranchGraph = {
    isRepo: true,
    branch: 'main',
    headCommitId: null,
    branches: [],
    commits: [],
    allCommits: [],
  };
  // Read anew at each call of getGitBranchGraph, so assigning to it changes what the next call
  // returns.
  let graph = empty;
  const cloud = await showCloudDialog({
    route: 'branches',
    answers: { [COMMITS]: answerPages(3) },
    desktop: { services: ['cloud-account', 'git'], getGitBranchGraph: async () => graph },
  });
  // The repository has no commits yet, so those of the cloud are shown.
  await expect.element(page.getByText('Change 2')).toBeVisible();
  const here = {
    commit_id: 'abc1234567',
    parent_ids: [],
    author_name: 'Ada',
    author_email: '',
    created_at: null,
    message: 'Only here',
    changes: [],
    graph_prefix: '*',
    graph_continuation_prefixes: [],
  };
  // Set before the change is announced, so that a read which follows from it finds the new commit.
  graph = { ...empty, headCommitId: here.commit_id, allCommits: [here] };
  cloud.changeGit({ headCommitId: here.commit_id });
  await expect.element(page.getByText('Only here')).toBeVisible();
  // elements() doesn't wait, so this only holds once the local commit has been seen.
  expect(page.getByText('Change 2').elements()).toEqual([]);
});
