/*
 * Checks that the day headings follow the clock without any input from the user, by moving a fake
 * clock over midnight.
 */
import { flushSync } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { render } from '#ui/fixtures/render.tsx';
import { WindowLook } from '../../fixtures/window-look.tsx';
import { LocalHistoryList } from './local-history-list.tsx';

test('commits of today become those of yesterday at midnight, also in a window that nobody touches', () => {
  // The clock has to be faked before rendering, so that the timers set by the list and the date of
  // the commit both use it.
  vi.useFakeTimers({ now: new Date(2026, 2, 6, 23, 59) });
  onTestFinished(() => void vi.useRealTimers());
  const commit = {
    commit_id: '1',
    created_at: new Date().toISOString(),
    message: 'Plant a tree',
    changes: [],
  };
  render(
    <WindowLook>
      <LocalHistoryList
        commits={[commit as unknown as GitHistoryCommit]}
        selectedCommitId={null}
        status={null}
        loading={false}
        onSelectCommit={() => {}}
      />
    </WindowLook>,
  );
  const heading = () => document.querySelector('h3')?.textContent;
  expect(heading()).toBe('today');
  // One minute after 23:59 is exactly midnight. flushSync makes React apply the new day before the
  // next line reads the heading.
  flushSync(() => vi.advanceTimersByTime(60_000));
  expect(heading()).toBe('yesterday');
});
