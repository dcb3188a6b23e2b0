/*
 * Turns the text of the workspace state file into a list of recent folders with the last active
 * composition, and back into text. Reading makes a record of each entry, merges the entries of one
 * folder and then cuts the list to its limit. The same rule for what counts as one folder serves
 * the merging here and the placing of new records at the head. Nothing here touches the disk: the
 * functions take values and return new ones, and the caller does the reading and writing.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { isFields, listOf, usablePath, usableText, type Fields } from '#shared/fields.ts';
import type { MarrovekGitLocator, Workspace } from '#shared/projects/workspace-record.ts';
import { createWorkbenchWorkspaceId } from '../../windows/window-workspace-state.ts';

export interface RecentWorkspace {
  readonly workspaceInstanceId: string;
  /** Absent in a record that is known only by its path. */
  readonly marrovekGitRemote?: MarrovekGitLocator | null;
  /**
   * Null when unknown; isSameFolder then does not compare it.
   */
  readonly fsIdentity: string | null;
  readonly path: string;
  readonly name: string;
  /** A name that the user gave the folder; absent when it equals `name`. */
  readonly displayName?: string;
  readonly lastOpenedAt: string | null;
}

export interface WorkspaceState {
  /** The most recent first. */
  readonly recent: readonly RecentWorkspace[];
  /** The folders of the last active composition, in its order. */
  readonly activePaths: readonly string[];
  /**
   * When this is null, formatWorkspaceState writes a newly created id.
   */
  readonly workbenchWorkspaceId: string | null;
}

/**
 * Only written: parseWorkspaceState does not look at it, but goes by the fields that it finds.
 */
const STATE_VERSION = 7;
const MAX_RECENT_WORKSPACES = 20;
const MAX_NAME_LENGTH = 120;

/**
 * The freeze covers the object itself; the lists inside are protected by their readonly types
 * alone.
 */
export const EMPTY_STATE: WorkspaceState = Object.freeze({
  recent: [],
  activePaths: [],
  workbenchWorkspaceId: null,
});

/** Reads every shape that the file ever had; what does not make sense is left out. */
export function parseWorkspaceState(text: string): WorkspaceState {
  const root: unknown = JSON.parse(text);
  // Broken JSON and a root of the wrong kind are the two cases that throw here. Unusable entries
  // further down are dropped instead.
  if (!isFields(root)) throw new Error('Workspace registry root is invalid.');
  const single = [root['lastActiveWorkspacePath'], root['lastWorkspacePath']];
  // Full records come before bare paths, because gather keeps the id, path and name of the first
  // record it meets. A record for /a with the id x, followed by the bare path /a, gives one record
  // with the id x. The cut comes last, so duplicates do not use up places.
  const recent = [...listOf(root['recentWorkspaces']), ...listOf(root['recentWorkspacePaths']), ...single]
    .map(parseRecentWorkspace)
    .filter((record) => record !== null)
    .reduce<readonly RecentWorkspace[]>(gather, [])
    .slice(0, MAX_RECENT_WORKSPACES);

  // An empty list is an answer too: it says that no folder was open, and must not fall back to the
  // recent ones.
  const hasActiveList = Array.isArray(root['lastActiveWorkspacePaths']);
  const candidates = hasActiveList ? listOf(root['lastActiveWorkspacePaths']) : single;
  const active = candidates.map(usablePath).filter((folder) => folder !== null);
  // Resolved first, so two spellings of one path count once; the set keeps the order of first
  // appearance.
  const activePaths = [...new Set(active.map((folder) => path.resolve(folder)))];
  // The most recent folder stands in as active only when the file has no active list and neither
  // single path is usable.
  return {
    recent,
    activePaths:
      activePaths.length > 0 || hasActiveList ? activePaths : recent.slice(0, 1).map((record) => record.path),
    workbenchWorkspaceId: usableText(root['lastActiveWorkbenchWorkspaceId']),
  };
}

export function formatWorkspaceState({ recent, activePaths, workbenchWorkspaceId }: WorkspaceState): string {
  const [primaryPath = null] = activePaths;
  // With no active folder, or one that is not on the list, the instance id is that of the most
  // recent record.
  const primary = recent.find((record) => record.path === primaryPath) ?? recent[0];
  // An id created here goes into the text only; the state that was passed in keeps its null.
  const file = {
    version: STATE_VERSION,
    lastActiveWorkbenchWorkspaceId: workbenchWorkspaceId ?? createWorkbenchWorkspaceId(),
    lastActiveWorkspaceInstanceId: primary?.workspaceInstanceId ?? null,
    lastActiveWorkspacePath: primaryPath,
    lastActiveWorkspacePaths: activePaths,
    // Earlier versions of the application read only this list.
    recentWorkspacePaths: recent.map((record) => record.path),
    recentWorkspaces: recent,
  };
  return `${JSON.stringify(file, null, 2)}\n`;
}

/** Puts records at the head of the list, each in place of what was known of the same folder. */
export function putFirst(
  records: readonly RecentWorkspace[],
  recent: readonly RecentWorkspace[],
): readonly RecentWorkspace[] {
  // With c as the new record and a, c, b known, the result is c, a, b. The new records are not
  // compared with each other, so the caller must pass each folder once.
  const others = recent.filter((known) => !records.some((record) => isSameFolder(record, known)));
  return [...records, ...others].slice(0, MAX_RECENT_WORKSPACES);
}

/** A folder is followed by its identity when it moves, and by its path when nothing else is known. */
export function isSameFolder(one: RecentWorkspace, other: RecentWorkspace): boolean {
  // Two unknown identities are both null. Without the null check, all folders lacking an identity
  // would count as one.
  return (
    one.workspaceInstanceId === other.workspaceInstanceId ||
    (one.fsIdentity !== null && one.fsIdentity === other.fsIdentity) ||
    one.path === other.path
  );
}

/** What is known of a recent folder without touching the disk. */
export function lightWorkspaceRecord(record: RecentWorkspace): Workspace {
  // An absent remote stays absent, while a null one is passed on as null. The name given by the
  // user wins over the folder's own.
  return {
    id: `local:${record.workspaceInstanceId}`,
    name: record.displayName ?? record.name,
    path: record.path,
    status: 'protected',
    cloudState: 'local',
    ...(record.marrovekGitRemote === undefined ? {} : { marrovekGitRemote: record.marrovekGitRemote }),
    workspaceInstanceId: record.workspaceInstanceId,
    fsIdentity: record.fsIdentity ?? '',
    hydrationState: 'metadata',
  };
}

/**
 * Without a display name, the very same object comes back; otherwise a copy, so the caller's
 * record keeps its name.
 */
export function withDisplayName(workspace: Workspace, record: RecentWorkspace | undefined): Workspace {
  return record?.displayName === undefined ? workspace : { ...workspace, name: record.displayName };
}

/**
 * Depends on the resolved path alone, so a record without an id gets the same one at each reading.
 * The 24 base64url characters keep 144 bits of the hash.
 */
export function legacyInstanceId(folderPath: string): string {
  const digest = createHash('sha256').update(path.resolve(folderPath)).digest('base64url');
  return `legacy_${digest.slice(0, 24)}`;
}

export function folderName(folderPath: string): string {
  // The root folder has an empty base name, so its whole path is used instead.
  return path.basename(folderPath) || folderPath;
}

export function normalizeWorkspaceDisplayName(name: unknown): string {
  if (typeof name !== 'string') throw new TypeError('Project name is required.');
  // Trimming comes before the checks: a tab at either end is dropped, while one inside the name is
  // refused, and the limit counts the trimmed text.
  const trimmed = name.trim();
  if (trimmed === '') throw new Error('Project name is required.');
  if (trimmed.length > MAX_NAME_LENGTH) throw new Error('Project name must be 120 characters or fewer.');
  // oxlint-disable-next-line no-control-regex -- these are what it looks for
  if (/[\u0000-\u001f\u007f]/.test(trimmed)) throw new Error('Project name contains unsupported characters.');
  return trimmed;
}

/**
 * Returns null for whatever is not a complete locator, so a bad value does not fail the whole
 * reading. Origin and project id are required; a missing scope id becomes null.
 */
export function normalizeMarrovekGitRemote(value: unknown): MarrovekGitLocator | null {
  if (!isFields(value)) return null;
  const origin = usableText(value['origin']);
  const projectId = usableText(value['projectId']);
  if (origin === null || projectId === null || !URL.canParse(origin)) return null;
  const url = new URL(origin);
  // A user name, password, query, fragment or longer path would be lost when only the origin is
  // kept, so such a value is refused rather than shortened.
  const isBareOrigin =
    /^https?:$/.test(url.protocol) &&
    `${url.username}${url.password}${url.search}${url.hash}` === '' &&
    url.pathname === '/';
  if (!isBareOrigin) return null;
  return { origin: url.origin.toLowerCase(), projectId, scopeId: usableText(value['scopeId']) };
}

function parseRecentWorkspace(value: unknown): RecentWorkspace | null {
  // A bare entry is treated as a path. Values such as null or 7 take the same way and are dropped
  // by the path check.
  const fields: Fields = isFields(value) ? value : { path: value };
  const text = usablePath(fields['path']);
  if (text === null) return null;
  const folderPath = path.resolve(text);
  const displayName = usableText(fields['displayName']);
  // The remote is set only for a full record, where null means that there is none. A bare path
  // leaves the field out, so merging it cannot erase a known remote.
  return {
    workspaceInstanceId: usableText(fields['workspaceInstanceId']) ?? legacyInstanceId(folderPath),
    ...(isFields(value)
      ? { marrovekGitRemote: normalizeMarrovekGitRemote(fields['marrovekGitRemote']) }
      : {}),
    fsIdentity: usableText(fields['fsIdentity']),
    path: folderPath,
    name: usableText(fields['name']) ?? folderName(folderPath),
    ...(displayName === null ? {} : { displayName }),
    lastOpenedAt: isoTime(fields['lastOpenedAt']),
  };
}

/** Adds a record to the list, or what it knows more to the one of the same folder. */
function gather(known: readonly RecentWorkspace[], next: RecentWorkspace): readonly RecentWorkspace[] {
  // When nothing matches, the index is -1, the lookup gives undefined, and the record is appended.
  const index = known.findIndex((record) => isSameFolder(record, next));
  const earlier = known[index];
  if (!earlier) return [...known, next];
  // The earlier record keeps its place, id, path and name. The later one adds what it knows: its
  // identity and time count unless null, its remote and display name unless absent.
  return known.with(index, {
    ...earlier,
    ...(next.marrovekGitRemote === undefined ? {} : { marrovekGitRemote: next.marrovekGitRemote }),
    ...(next.displayName === undefined ? {} : { displayName: next.displayName }),
    fsIdentity: next.fsIdentity ?? earlier.fsIdentity,
    lastOpenedAt: next.lastOpenedAt ?? earlier.lastOpenedAt,
  });
}

function isoTime(value: unknown): string | null {
  // A text that is no date, such as "soon", gives NaN and ends as null, so the record survives
  // without its time.
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
