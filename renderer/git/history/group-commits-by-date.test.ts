/*
 * Checks the grouping with five commits on four kinds of day: today, a collapsed yesterday, an
 * older day and no date at all. Rows are reduced to short strings, headings with a "#", so that
 * one comparison covers both order and labels.
 */
import { expect, test } from 'vitest';
import type { GitHistoryCommit } from '#shared/git/workspace-git-history.ts';
import { groupCommitsByDate } from './group-commits-by-date.ts';

test('commits stand below the day on which they were made here, the newest first', () => {
  // Months count from zero, so 2 is March. "rebased" precedes "older" despite its earlier hour:
  // within a day the given order stays.
  const commits = [
    ['now', new Date(2026, 2, 1, 0, 10)],
    ['last month', new Date(2026, 1, 28, 23, 50)],
    ['undated', null],
    ['rebased', new Date(2026, 1, 3, 9)],
    ['older', new Date(2026, 1, 3, 12)],
  ].map(([id, date]) => ({ commit_id: id, created_at: (date as Date | null)?.toISOString() ?? null }));
  const rows = groupCommitsByDate(
    commits as GitHistoryCommit[],
    new Date(2026, 2, 1),
    {
      unavailable: 'no date',
      formatDate: (date) => `${date.getDate()}.${date.getMonth() + 1}.`,
      formatRelativeDay: (days) => (days === 0 ? 'today' : 'yesterday'),
    },
    new Set(['2026-02-28']),
  );
  expect(rows.map((row) => (row.kind === 'date' ? `# ${row.label}` : row.key))).toEqual([
    '# today',
    'now',
    '# yesterday', // collapsed
    '# 3.2.',
    'rebased',
    'older',
    '# no date',
    'undated',
  ]);
});
