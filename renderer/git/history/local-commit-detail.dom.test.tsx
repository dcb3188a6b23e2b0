/*
 * Renders a commit with 2,500 changes and no detail, and checks that the number of drawn files
 * stays bounded.
 */
import { expect, test } from 'vitest';
import type { GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { render } from '#ui/fixtures/render.tsx';
import { WindowLook } from '../../fixtures/window-look.tsx';
import { LocalCommitDetail } from './local-commit-detail.tsx';

// Without a detail and without loading, the files come from the commit's own changes. Of 2,500,
// the first 500 become sections and the note counts the remaining 2,000.
test('of a commit with thousands of files, the first ones are shown', () => {
  const changes = Array.from({ length: 2_500 }, (_, index) => ({
    path: `${index}`,
    oldPath: null,
    status: 'added',
    additions: 1,
    deletions: 0,
  }));
  const commit = { commit_id: '1', message: 'Start', changes } as unknown as GitHistoryCommit;
  render(
    <WindowLook>
      <LocalCommitDetail commit={commit} detail={null} loading={false} error={null} isHead />
    </WindowLook>,
  );
  expect(document.querySelectorAll('section')).toHaveLength(500);
  expect(document.body.textContent).toContain('+2,000 changed files');
});
