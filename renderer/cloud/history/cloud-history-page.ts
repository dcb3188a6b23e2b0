/*
 * Asks for one page of a project's commits and lets it through only after checking it.
 * `normalizeCloudHistoryPage` tests the answer by itself and builds new commits, changes and refs
 * from the fields it knows; `fetchCloudHistoryPage` then tests what depends on the question, such
 * as the project and whether refs belong on this page. A failed `check` throws and so rejects the
 * whole page. Only descriptive texts, such as author and message, are treated leniently and become
 * empty when they aren't text.
 */
import { codedError } from '#shared/coded-error.ts';
import { isFields, type Fields } from '#shared/fields.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';
import type { GraphCommit } from './lane-layout.ts';

export interface CloudHistoryChange {
  readonly path: string;
  readonly status: 'added' | 'modified' | 'deleted';
}

export interface CloudHistoryCommit extends GraphCommit {
  /** Empty when nobody is named. */
  readonly who: string;
  readonly message: string;
  /**
   * Null also for an empty text. Whether it can be read as a date isn't checked here.
   */
  readonly created_at: string | null;
  /** The folder that the paths of the changes may begin in. */
  readonly scope_path: string;
  readonly changes: readonly CloudHistoryChange[];
}

export interface CloudHistoryRef {
  /** "refs/heads/main" */
  readonly ref_name: string;
  readonly ref_type: 'branch' | 'tag';
  readonly commit_id: string;
}

/** Some commits of a project, from the newest on, each before its parents. */
export interface CloudHistoryPage {
  readonly project_id: string;
  /** Of the state of all branches that the page belongs to. */
  readonly snapshot_id: string;
  readonly head_commit_id: string | null;
  /**
   * Never less than the number of commits on the page.
   */
  readonly total: number;
  /** Where the next page begins; null at the end. */
  readonly next_cursor: string | null;
  /**
   * Each id once. If there are any, `graph_health` is "degraded".
   */
  readonly unreadable_commit_ids: readonly string[];
  /** "degraded" when the cloud can't read all commits. */
  readonly graph_health: 'complete' | 'degraded';
  /** Only the first page has them. */
  readonly refs: readonly CloudHistoryRef[];
  readonly commits: readonly CloudHistoryCommit[];
}

interface PageOptions {
  readonly limit?: number;
  /**
   * Null asks for the first page.
   */
  readonly cursor?: string | null;
}

/** Answers only a page that is right in every respect: a graph with a mistake would show a history that never was. */
export async function fetchCloudHistoryPage(
  request: RequestCloud,
  projectId: string,
  { limit = 20, cursor = null }: PageOptions = {},
): Promise<CloudHistoryPage> {
  // Spreading null adds nothing, so the first page is asked for without a `cursor` parameter.
  const query = new URLSearchParams({ limit: String(limit), order: 'topo', ...(cursor && { cursor }) });
  const answer = await request(`/content/${encodeURIComponent(projectId)}/commits?${query}`);
  const page = normalizeCloudHistoryPage(recordOf(answer, 'response'));
  // The cast holds because `recordOf` has thrown for anything but an object. Both fields are known
  // to be booleans by now; they serve only the checks below and aren't part of the page.
  const { refs_included: hasRefs, has_more: hasMore } = answer as Fields;
  check(page.project_id === projectId, 'Cloud history response belongs to another project.');
  // Later pages have no refs, so a first page without them would leave the history without branch
  // names.
  check(cursor !== null || hasRefs === true, 'Cloud history first page does not include refs.');
  check(cursor === null || hasRefs === false, 'Cloud history continuation page unexpectedly includes refs.');
  check(hasRefs === true || page.refs.length === 0, 'Cloud history omitted-ref page contains ref data.');
  // An empty cursor has become null by now, so `has_more: true` with `''` fails here, as does a
  // cursor along with `has_more: false`.
  check(hasMore === (page.next_cursor !== null), 'Cloud history pagination state is inconsistent.');
  return page;
}

function normalizeCloudHistoryPage(answer: Fields): CloudHistoryPage {
  const { project_id, snapshot_id, next_cursor, total, graph_health } = answer;
  check(isName(project_id), 'Cloud history project id is invalid.');
  check(typeof answer['refs_included'] === 'boolean', 'Cloud history refs inclusion state is invalid.');
  // Exactly 64 hex digits in lower case; the same digits in capitals are rejected.
  check(
    typeof snapshot_id === 'string' && /^[\da-f]{64}$/.test(snapshot_id),
    'Cloud history snapshot id is invalid.',
  );
  check(typeof answer['has_more'] === 'boolean', 'Cloud history has-more state is invalid.');
  // A missing cursor is a mistake, not the end: only an explicit null or a text passes.
  check(next_cursor === null || typeof next_cursor === 'string', 'Cloud history cursor is invalid.');
  check(
    typeof total === 'number' && Number.isSafeInteger(total) && total >= 0,
    'Cloud history total is invalid.',
  );
  check(graph_health === 'complete' || graph_health === 'degraded', 'Cloud history graph health is invalid.');
  const commits = listOf(answer['commits'], 'commits').map(normalizeCloudHistoryCommit);
  const refs = listOf(answer['refs'], 'refs').map(normalizeCloudHistoryRef);
  const unreadable = listOf(answer['unreadable_commit_ids'], 'unreadable commits').map(commitIdOf);
  // A head that is left out counts as null; any other value has to be a proper commit id.
  const head = answer['head_commit_id'] ?? null;
  checkUnique(
    commits.map(({ commit_id }) => commit_id),
    'commit ids',
  );
  // Two refs may point to the same commit, but no name may come twice.
  checkUnique(
    refs.map(({ ref_name }) => ref_name),
    'ref names',
  );
  // Contradictions that do no harm are evened out instead of rejected: a total of 3 with 5 commits
  // becomes 5, and a "complete" graph with unreadable commits becomes "degraded".
  return {
    project_id,
    snapshot_id,
    head_commit_id: head === null ? null : commitIdOf(head),
    total: Math.max(total, commits.length),
    next_cursor: next_cursor || null,
    unreadable_commit_ids: [...new Set(unreadable)],
    graph_health: unreadable.length > 0 ? 'degraded' : graph_health,
    refs,
    commits,
  };
}

function normalizeCloudHistoryCommit(value: unknown): CloudHistoryCommit {
  const commit = recordOf(value, 'commit');
  // Tested before the ids, so an answer without any parents gets a message of its own. An empty
  // list is fine: that is a commit without parents.
  check(Array.isArray(commit['parent_ids']), 'Cloud history response does not include commit topology.');
  // A parent named twice is kept once, in its first place: a, b, a becomes a, b. Without that, one
  // commit could draw two lines to the same parent.
  return {
    commit_id: commitIdOf(commit['commit_id']),
    parent_ids: [...new Set(commit['parent_ids'].map(commitIdOf))],
    who: textOf(commit['who']),
    message: textOf(commit['message']),
    created_at: textOf(commit['created_at']) || null,
    scope_path: textOf(commit['scope_path']),
    changes: listOf(commit['changes'] ?? [], 'changes').map(normalizeCloudHistoryChange),
  };
}

/** The service has two names for each kind of change, of which either may be missing. */
const STATUS_OF_CHANGE = new Map<unknown, CloudHistoryChange['status']>([
  ['add', 'added'],
  ['added', 'added'],
  ['delete', 'deleted'],
  ['deleted', 'deleted'],
]);

function normalizeCloudHistoryChange(value: unknown): CloudHistoryChange {
  const { path, action, op } = recordOf(value, 'change');
  check(isName(path), 'Cloud history change path is invalid.');
  // `op` is asked before `action`. A word that the map doesn't know falls through to "modified",
  // so `{ action: 'rename' }` counts as a modification.
  return { path, status: STATUS_OF_CHANGE.get(op) ?? STATUS_OF_CHANGE.get(action) ?? 'modified' };
}

const REF_PREFIXES = { branch: 'refs/heads/', tag: 'refs/tags/' };

function normalizeCloudHistoryRef(value: unknown): CloudHistoryRef {
  const { ref_name, ref_type, commit_id } = recordOf(value, 'ref');
  check(ref_type === 'branch' || ref_type === 'tag', 'Cloud history ref type is invalid.');
  const prefix = REF_PREFIXES[ref_type];
  // The prefix has to fit the type, so a tag under "refs/heads/" fails, and something must follow
  // the prefix.
  check(
    isName(ref_name) && ref_name.startsWith(prefix) && ref_name !== prefix,
    'Cloud history ref name is invalid.',
  );
  return { ref_name, ref_type, commit_id: commitIdOf(commit_id) };
}

/**
 * Being an assertion, it also narrows types: after a call, the compiler knows the checked value as
 * what was tested, without a cast.
 */
function check(isRight: boolean, mistake: string): asserts isRight {
  if (!isRight) throw codedError('CLOUD_ANSWER_UNREADABLE', mistake);
}

function checkUnique(values: readonly string[], name: string): void {
  check(new Set(values).size === values.length, `Cloud history ${name} are not unique.`);
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * Never throws, unlike `commitIdOf`: a missing author or message is no reason to reject a page.
 */
function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function commitIdOf(value: unknown): string {
  check(isName(value), 'Cloud history commit id is invalid.');
  return value;
}

function recordOf(value: unknown, name: string): Fields {
  check(isFields(value), `Cloud history ${name} is not an object.`);
  return value;
}

function listOf(value: unknown, name: string): readonly unknown[] {
  check(Array.isArray(value), `Cloud history ${name} are not a list.`);
  return value;
}
