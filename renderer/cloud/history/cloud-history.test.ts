/*
 * Tests reading, paging and refreshing a cloud history against a service made up in memory.
 * `serve` answers for a project whose commits form one line, and `createCloud` lets that project
 * change between two requests. Commits are numbered from the oldest, `c1`, to the newest, so the
 * place of each one in the rows can be worked out by hand.
 */
import { expect, test, vi } from 'vitest';
import { readCloudHistory, readMoreCloudHistory } from './cloud-history.ts';
import { fetchCloudHistoryPage } from './cloud-history-page.ts';

/** A project with as many commits in one line, a branch at each of `heads`, and pages of 100. */
function serve({ total, heads = [total] }: { readonly total: number; readonly heads?: readonly number[] }) {
  const nameOf = (commit: number) => `c${commit}`;
  return (path: string): unknown => {
    // The path is relative, and `URL` needs a base to parse it; nothing is requested from there.
    const query = new URL(path, 'http://localhost').searchParams;
    const cursor = query.get('cursor');
    // The cursor is the number of the newest commit still to come. Of 250 commits, the first page
    // holds c250 to c151 with cursor "150", the second c150 to c51 with "50", and the third c50 to
    // c1 with null.
    const first = cursor === null ? total : Number(cursor);
    const last = Math.max(0, first - Number(query.get('limit')));
    // The snapshot id is the total padded to 64 digits: it passes the format check and changes
    // whenever the total does.
    return {
      project_id: 'garden',
      refs_included: cursor === null,
      refs:
        cursor === null
          ? heads.map((commit) => ({
              ref_name: `refs/heads/${commit === total ? 'main' : `topic-${commit}`}`,
              ref_type: 'branch',
              commit_id: nameOf(commit),
            }))
          : [],
      snapshot_id: String(total).padStart(64, '0'),
      has_more: last > 0,
      next_cursor: last > 0 ? String(last) : null,
      total,
      graph_health: 'complete',
      unreadable_commit_ids: [],
      head_commit_id: nameOf(total),
      commits: Array.from({ length: first - last }, (_, index) => ({
        commit_id: nameOf(first - index),
        parent_ids: first - index > 1 ? [nameOf(first - index - 1)] : [],
        changes: [
          { path: 'notes.md', op: 'added' },
          { path: 'old.md', action: 'rename' },
        ],
      })),
    };
  };
}

/** Answers like a service of which the project may change between two calls. */
function createCloud(start: Parameters<typeof serve>[0]) {
  let answer = serve(start);
  // Reads `answer` at each call, so `change` takes effect from the next request on.
  const request = vi.fn<(path: string) => Promise<unknown>>(async (path) => answer(path));
  return { request, change: (next: typeof start) => (answer = serve(next)) };
}

test('page by page, the branches meet their commits', async () => {
  const { request } = createCloud({ total: 250, heads: [250, 120, 3] });
  const first = await readCloudHistory(request, 'garden');
  // The first page ends at c151, so c120 and c3 are still outside it.
  expect(first.heads.map(({ labels }) => labels[0]!.name)).toEqual(['topic-120', 'topic-3']);
  expect(first.rows[0]!.labels).toEqual([{ name: 'main', kind: 'cloud', current: true }]);
  // Two files, of which one is added; the rename counts as modified and shows in neither of the
  // two other counts.
  expect(first.rows[0]!.stats).toMatchObject({ files: 2, addedFiles: 1, deletedFiles: 0 });
  const second = await readMoreCloudHistory(request, first);
  expect(second.rows).toHaveLength(200);
  // Row 0 is c250, so row 130 is c120.
  expect(second.rows[130]!.labels[0]!.name).toBe('topic-120');
  expect(second.heads.map(({ labels }) => labels[0]!.name)).toEqual(['topic-3']);
  const whole = await readMoreCloudHistory(request, second);
  expect([whole.rows.length, whole.heads.length, whole.next_cursor]).toEqual([250, 0, null]);
});

test('a push by somebody else brings its commits, and takes away none of those shown', async () => {
  const cloud = createCloud({ total: 450 });
  const first = await readCloudHistory(cloud.request, 'garden');
  const second = await readMoreCloudHistory(cloud.request, first);
  // 200 commits were shown, down to c251. The old cursor now meets another snapshot, so reading
  // starts over: 202 commits are wanted, which takes three pages down to c153, and one more page
  // brings c151.
  cloud.change({ total: 452 });
  const newer = await readMoreCloudHistory(cloud.request, second);
  expect(newer.rows[0]!.id).toBe('c452');
  expect(newer.rows.map(({ id }) => id)).toContain('c151'); // the page that was asked for

  // Forgets the earlier calls, so that only the refresh is counted.
  cloud.request.mockClear();
  expect(await readCloudHistory(cloud.request, 'garden', newer)).toBe(newer);
  expect(cloud.request).toHaveBeenCalledOnce(); // nothing has changed
});

test('whoever pushes without a pause is not followed for ever', async () => {
  const cloud = createCloud({ total: 300 });
  const first = await readCloudHistory(cloud.request, 'garden');
  const shown = await readMoreCloudHistory(cloud.request, first);
  // Each request finds one commit more, so every second page belongs to another snapshot than its
  // first. After three starts the error gets through.
  let total = 300;
  const request = async (path: string) => {
    cloud.change({ total: (total += 1) });
    return cloud.request(path);
  };
  await expect(readCloudHistory(request, 'garden', shown)).rejects.toThrow('changed while loading');
});

test.each([
  [{ project_id: 'other' }, 'belongs to another project'],
  [{ snapshot_id: 'A'.repeat(64) }, 'snapshot id'],
  [{ next_cursor: undefined }, 'cursor is invalid'],
  [{ has_more: true, next_cursor: '' }, 'pagination state'],
  [{ refs_included: false, refs: [] }, 'does not include refs'],
  [{ refs: [{ ref_name: 'refs/heads/', ref_type: 'branch', commit_id: 'c1' }] }, 'ref name'],
  [{ refs: [{ ref_name: 'refs/heads/v1', ref_type: 'tag', commit_id: 'c1' }] }, 'ref name'],
  [{ commits: [{ commit_id: 'c1' }] }, 'topology'],
  [{ commits: ['c1', 'c1'].map((commit_id) => ({ commit_id, parent_ids: [] })) }, 'not unique'],
  [null, 'not an object'],
])('a history with a mistake is not shown: %j', async (mistake, message) => {
  // Each case replaces fields of an otherwise valid answer; spreading also copies an explicit
  // `undefined`, which is how the cursor goes missing. Null stands for the whole answer.
  const answer = mistake && { ...(serve({ total: 2 })('/?limit=20') as object), ...mistake };
  await expect(fetchCloudHistoryPage(async () => answer, 'garden')).rejects.toThrow(message);
});
