/*
 * Joins the pages of a project's cloud history into one value whose rows are ready to draw.
 * `beginHistory` turns a first page into a history, and `mergeCloudHistoryPages` returns a new one
 * with the next page added, continuing the lanes from the stored `walk`, so pages have to be
 * merged in order. All pages of a history share one snapshot id. When a page doesn't fit, a
 * `CloudHistoryContinuityError` tells the readers to begin again at the first page; other errors
 * go straight to the caller.
 */
import type { RequestCloud } from '../answers/cloud-requests.ts';
import {
  fetchCloudHistoryPage,
  type CloudHistoryCommit,
  type CloudHistoryPage,
} from './cloud-history-page.ts';
import {
  buildRefOnlyHistoryRows,
  HEAD,
  sortLabels,
  type HistoryLaneRow,
  type HistoryRefLabel,
} from './history-row.ts';
import { buildHistoryLaneLayout, START, type LaneWalk } from './lane-layout.ts';

/** The history of a project, as far as it has been read. */
export interface CloudHistory extends CloudHistoryPage {
  /** One for each commit. */
  readonly rows: readonly HistoryLaneRow[];
  /** The branches and tags whose commits come later. */
  readonly heads: readonly HistoryLaneRow[];
  /**
   * Where the lanes stood after the last row; the next page's layout starts from here.
   */
  readonly walk: LaneWalk;
  /**
   * By commit id, from the refs of the first page. It also holds commits that haven't been read
   * yet, whose rows find their labels here later.
   */
  readonly labels: ReadonlyMap<string, readonly HistoryRefLabel[]>;
}

/** A page doesn't go on where the last one has ended. Most often somebody has pushed meanwhile. */
class CloudHistoryContinuityError extends Error {
  readonly code: string;

  constructor(message: string, code = 'CLOUD_ANSWER_UNREADABLE') {
    super(message);
    this.code = code;
  }
}

const CLOUD_HISTORY_PAGE_SIZE = 100;
/** Whoever pushes without a pause is not followed for ever. */
const MOST_STARTS = 3;

/** The newest commits; all that were shown are there again, since somebody reads there. */
export async function readCloudHistory(
  request: RequestCloud,
  projectId: string,
  shown: CloudHistory | null = null,
): Promise<CloudHistory> {
  // Requested even when a history is shown, as its snapshot id tells whether that one still holds.
  const page = await readFirstPage(request, projectId);
  // Nothing has changed. That is what most people hear who ask again.
  if (page.snapshot_id === shown?.snapshot_id) return shown;
  return readAsFar(request, page, shown);
}

/** With the next page, also when somebody has pushed since the last one. */
export async function readMoreCloudHistory(
  request: RequestCloud,
  shown: CloudHistory,
): Promise<CloudHistory> {
  try {
    // Without `await`, a rejected promise would leave the function before `catch` could see it.
    return await readNextPage(request, shown);
  } catch (error) {
    if (!(error instanceof CloudHistoryContinuityError)) throw error;
    // First gets back as far as the reader was, then adds the page that was asked for. If the new
    // history has already reached its end, there is no such page. An error from here on isn't
    // caught again.
    const newer = await readAsFar(request, await readFirstPage(request, shown.project_id), shown);
    return newer.next_cursor === null ? newer : readNextPage(request, newer);
  }
}

async function readAsFar(
  request: RequestCloud,
  first: CloudHistoryPage,
  shown: CloudHistory | null,
  starts = 1,
): Promise<CloudHistory> {
  // New commits push the old ones down, so as many more must be read: 200 shown of 450, with 452
  // now, makes 202, which takes three pages of 100. A total that has shrunk takes nothing off, and
  // without a shown history the first page is enough.
  const wanted = shown ? shown.commits.length + Math.max(0, first.total - shown.total) : 0;
  let history = beginHistory(first);
  try {
    while (history.next_cursor !== null && history.commits.length < wanted) {
      history = await readNextPage(request, history);
    }
    return history;
  } catch (error) {
    if (!(error instanceof CloudHistoryContinuityError) || starts === MOST_STARTS) throw error;
    // `shown` is passed on unchanged, so the next start works out its goal from its own total.
    return readAsFar(request, await readFirstPage(request, first.project_id), shown, starts + 1);
  }
}

function readFirstPage(request: RequestCloud, projectId: string): Promise<CloudHistoryPage> {
  return fetchCloudHistoryPage(request, projectId, { limit: CLOUD_HISTORY_PAGE_SIZE });
}

/**
 * `held` must have a cursor, since null would ask for the first page again.
 */
async function readNextPage(request: RequestCloud, held: CloudHistory): Promise<CloudHistory> {
  const options = { limit: CLOUD_HISTORY_PAGE_SIZE, cursor: held.next_cursor };
  return mergeCloudHistoryPages(held, await fetchCloudHistoryPage(request, held.project_id, options));
}

function beginHistory(page: CloudHistoryPage): CloudHistory {
  const labels = labelCommits(page);
  const commits = new Set(page.commits.map(({ commit_id }) => commit_id));
  // Refs whose commit isn't on this page become heads. Only the id of such a commit is known,
  // hence the empty message and date.
  const outside = [...labels].filter(([commitId]) => !commits.has(commitId));
  const { rows, walk } = createRows(page.commits, labels, START);
  return {
    ...page,
    rows,
    heads: buildRefOnlyHistoryRows(
      outside.map(([commitId, ofCommit]) => ({ commitId, message: '', createdAt: null, labels: ofCommit })),
    ),
    walk,
    labels,
  };
}

/** Lays out only what the new page brings, however long the history is. */
function mergeCloudHistoryPages(held: CloudHistory, next: CloudHistoryPage): CloudHistory {
  // Compared first, because another snapshot explains any further difference. It has a code of its
  // own, which sets a changing history apart from an unreadable answer.
  if (next.snapshot_id !== held.snapshot_id) {
    throw new CloudHistoryContinuityError(
      'Cloud history changed while loading more.',
      'CLOUD_HISTORY_CHANGING',
    );
  }
  if (next.head_commit_id !== held.head_commit_id || next.total !== held.total) {
    throw new CloudHistoryContinuityError('Cloud history page metadata is inconsistent.');
  }
  const added = new Map(next.commits.map((commit) => [commit.commit_id, commit]));
  // Pages may overlap: after c5, c4, c3, a page with c3, c2 adds only c2. A repeated commit must
  // name the same parents in the same order, or the lanes already drawn would be wrong.
  for (const { commit_id, parent_ids } of held.commits) {
    const again = added.get(commit_id);
    if (!again) continue;
    if (again.parent_ids.join() !== parent_ids.join()) {
      throw new CloudHistoryContinuityError('Cloud history ancestry changed between pages.');
    }
    added.delete(commit_id);
  }
  // A page with nothing new but with a cursor could keep the loop in `readAsFar` going without
  // end.
  if (added.size === 0 && next.next_cursor !== null) {
    throw new CloudHistoryContinuityError('Cloud history pagination stopped making progress.');
  }
  const commits = [...added.values()];
  const { rows, walk } = createRows(commits, held.labels, held.walk);
  // Once "degraded", the history stays so. A head is dropped as soon as its commit gets a row,
  // which carries the same labels.
  return {
    ...held,
    next_cursor: next.next_cursor,
    unreadable_commit_ids: [...new Set([...held.unreadable_commit_ids, ...next.unreadable_commit_ids])],
    graph_health: next.graph_health === 'degraded' ? 'degraded' : held.graph_health,
    commits: [...held.commits, ...commits],
    rows: [...held.rows, ...rows],
    heads: held.heads.filter(({ commitId }) => !added.has(commitId ?? '')),
    walk,
  };
}

function createRows(
  commits: readonly CloudHistoryCommit[],
  labels: CloudHistory['labels'],
  start: LaneWalk,
): { readonly rows: readonly HistoryLaneRow[]; readonly walk: LaneWalk } {
  const { graphs, walk } = buildHistoryLaneLayout(commits, start);
  // `graphs` has one entry for each commit in the same order, so the index joins them. Lines
  // aren't counted in the cloud's answer, so additions and deletions stay 0.
  const rows = commits.map(({ commit_id, message, who, created_at, changes }, index): HistoryLaneRow => {
    const count = (wanted: string): number => changes.filter(({ status }) => status === wanted).length;
    return {
      id: commit_id,
      kind: 'commit',
      commitId: commit_id,
      message,
      author: who,
      createdAt: created_at,
      stats: {
        files: changes.length,
        addedFiles: count('added'),
        deletedFiles: count('deleted'),
        additions: 0,
        deletions: 0,
      },
      labels: labels.get(commit_id) ?? [],
      graph: graphs[index]!,
    };
  });
  return { rows, walk };
}

const MAIN = 'refs/heads/main';

function labelCommits({ refs, head_commit_id: head }: CloudHistoryPage): CloudHistory['labels'] {
  const labels = new Map<string, HistoryRefLabel[]>();
  const add = (commitId: string, label: HistoryRefLabel): void => {
    const ofCommit = labels.get(commitId);
    if (ofCommit) ofCommit.push(label);
    else labels.set(commitId, [label]);
  };
  for (const { ref_name: name, ref_type: type, commit_id: commitId } of refs) {
    // Cuts off the first two parts only: "refs/heads/feature/login" becomes "feature/login". The
    // main branch is current only while it points to the head.
    add(commitId, {
      name: name.split('/').slice(2).join('/'),
      kind: type === 'tag' ? 'tag' : 'cloud',
      current: name === MAIN && commitId === head,
    });
  }
  // When no main branch marks the head, the head gets a label of its own, so the current commit
  // can still be told from the others.
  if (head !== null && !labels.get(head)?.some(({ current }) => current)) {
    add(head, { name: HEAD, kind: 'cloud', current: true });
  }
  return new Map([...labels].map(([commitId, ofCommit]) => [commitId, sortLabels(ofCommit)]));
}
