/*
 * Keeps the recent list and the active folders in one state file, and reads that file afresh for
 * each request instead of caching the state. Whatever may write, move or delete the file goes
 * through one queue: it loads the state with readForChange, derives a new state and replaces the
 * whole file with write. Listing and checking use read directly, so they never move the file
 * aside. Slow work on the folders themselves, such as resolving paths or describing workspaces, is
 * done outside the queue, so that one unresponsive folder does not hold up other changes. The only
 * state in memory besides the queue is recoveryError, which carries the news of a quarantined file
 * to the next listings.
 */
import { readFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { describeError } from '#shared/describe-error.ts';
import { usablePath, usableText } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import type {
  LastWorkspaceResult,
  RecentWorkspacesResult,
} from '#shared/projects/workspace-navigation-results.ts';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { createWorkbenchWorkspaceId } from '../../windows/window-workspace-state.ts';
import {
  EMPTY_STATE,
  folderName,
  formatWorkspaceState,
  isSameFolder,
  legacyInstanceId,
  lightWorkspaceRecord,
  normalizeMarrovekGitRemote,
  normalizeWorkspaceDisplayName,
  parseWorkspaceState,
  putFirst,
  withDisplayName,
  type RecentWorkspace,
  type WorkspaceState,
} from './recent-workspaces.ts';

/**
 * The id is null exactly when there are no active paths to report, even if the file still holds an
 * id. The order of the paths matters: the first is the one reported as the last active folder.
 */
interface WorkspaceComposition {
  readonly workspaceId: string | null;
  readonly paths: readonly string[];
}

/** The folders the user works in: the recent list, and the composition that the next start brings back. */
export interface WorkspaceStateStore {
  /**
   * A folder that cannot be described comes back as a result with a null workspace and an error
   * text. The promise still rejects when the state file itself cannot be read for a system reason.
   */
  getLastWorkspaceResult(): Promise<LastWorkspaceResult>;
  getRecentWorkspacesResult(): Promise<RecentWorkspacesResult>;
  hydrateRecentWorkspacesResult(): Promise<RecentWorkspacesResult>;
  readLastActiveWorkspaceComposition(): Promise<WorkspaceComposition>;
  readLastActiveWorkspacePaths(): Promise<readonly string[]>;
  readLastActiveWorkspacePath(): Promise<string | null>;
  rememberWorkspaceComposition(
    workspaces: readonly Workspace[],
    options?: { workbenchWorkspaceId?: string | null },
  ): Promise<readonly RecentWorkspace[]>;
  /**
   * Does nothing to the stored state when another composition has taken over the file, so a late
   * call with an old id cannot empty the newer one.
   */
  clearActiveWorkspaceComposition(workbenchWorkspaceId: string): Promise<void>;
  /** The folder alone, as a new composition unless its id is given. */
  rememberRecentWorkspacePath(
    folderPath: string,
    workspace?: Workspace | null,
    options?: { workbenchWorkspaceId?: string | null },
  ): Promise<RecentWorkspace>;
  /** The recorded path; a page may name a folder to open only when it is in the recent list. */
  requireRecentWorkspacePath(folderPath: unknown): Promise<string>;
  removeRecentWorkspacePath(folderPath: unknown): Promise<{ removed: true; path: string }>;
  renameRecentWorkspacePath(
    folderPath: unknown,
    name: unknown,
  ): Promise<{ renamed: true; path: string; name: string }>;
  forgetLastWorkspacePath(): Promise<void>;
}

interface StoreDependencies {
  filePath: string;
  canonicalizeWorkspacePath(folderPath: string): Promise<string>;
  workspaceFromPath(folderPath: string, options?: { includeGitMetadata?: boolean }): Promise<Workspace>;
}

const MAX_READERS = 4;
const NOT_RECENT = 'Workspace path is not in the main-process recent workspace list.';

export function createWorkspaceStateStore(dependencies: StoreDependencies): WorkspaceStateStore {
  const { filePath, canonicalizeWorkspacePath, workspaceFromPath } = dependencies;
  // Set after a corrupt file has been moved aside and cleared by the next successful write or by
  // forgetting the file. Without it the listing after a quarantine would be empty with no
  // explanation, since the file is then simply missing.
  let recoveryError: { path: string; error: string } | null = null;
  const changes = createKeyedQueue<'file'>();

  /** Changes run one after another, each on what the one before it left in the file. */
  function queued<T>(change: () => Promise<T>): Promise<T> {
    // One constant key puts all changes in a single line. A change must call read and write
    // directly and never queued again, because it would then wait for a turn that comes only after
    // its own end.
    return changes.run('file', change);
  }

  /** What the file says now. A file that cannot be read is a failure: writing over it would lose the list. */
  async function read(): Promise<WorkspaceState> {
    // A missing file counts as an empty state, which is the normal case on a first start; other
    // read errors and parse errors reach the caller.
    const text = await readFile(filePath, 'utf8').catch(allowMissing);
    return text === null ? EMPTY_STATE : parseWorkspaceState(text);
  }

  /** For a change: a file that was read but makes no sense is moved aside, so that a new one can be written. */
  async function readForChange(): Promise<WorkspaceState> {
    try {
      return await read();
    } catch (error) {
      // A system error, such as a denied permission, says nothing about the content, so the file
      // stays where it is and the change fails. Only errors without a system call behind them,
      // such as those from parsing, lead on to the move.
      if (isSystemError(error)) throw error;
      console.warn('Unable to read MarroVek workspace registry; quarantining it.', describeError(error));
      const aside = `${filePath}.corrupt.${Date.now()}`;
      // If the move fails, the change fails with it and nothing is written over the unreadable
      // file. The time in the new name keeps copies from different moments apart.
      await rename(filePath, aside);
      const moved = `Workspace registry was corrupt and moved to ${path.basename(aside)}.`;
      recoveryError = { path: filePath, error: moved };
      return EMPTY_STATE;
    }
  }

  async function write(state: WorkspaceState): Promise<void> {
    await writeDurableFile(filePath, formatWorkspaceState(state));
    recoveryError = null;
  }

  async function readLastActiveWorkspaceComposition(): Promise<WorkspaceComposition> {
    return queued(async () => {
      const state = await readForChange();
      if (state.activePaths.length === 0) return { workspaceId: null, paths: [] };
      if (state.workbenchWorkspaceId !== null) {
        return { workspaceId: state.workbenchWorkspaceId, paths: state.activePaths };
      }
      await write(state); // gives the composition its id, the same for every later reader
      // The state in hand still has a null id, because the id comes into being on the way through
      // the file; it is read back within the same turn, before another change can replace it.
      const { workbenchWorkspaceId } = await read();
      return { workspaceId: workbenchWorkspaceId, paths: state.activePaths };
    });
  }

  async function readLastActiveWorkspacePaths(): Promise<readonly string[]> {
    return (await readLastActiveWorkspaceComposition()).paths;
  }

  async function readLastActiveWorkspacePath(): Promise<string | null> {
    return (await readLastActiveWorkspacePaths())[0] ?? null;
  }

  async function getLastWorkspaceResult(): Promise<LastWorkspaceResult> {
    const { workspaceId, paths } = await readLastActiveWorkspaceComposition();
    const [folderPath] = paths;
    if (folderPath === undefined) {
      return { workspaceId: null, path: null, workspace: null, workspaces: [], error: null };
    }
    try {
      // This is a second turn in the queue, so the list may have changed since the composition was
      // read. The record serves only to apply the display name, and may be undefined by now.
      const { recent } = await queued(readForChange);
      const record = recent.find((candidate) => candidate.path === folderPath);
      const workspace = withDisplayName(await workspaceFromPath(folderPath), record);
      return { workspaceId, path: folderPath, workspace, error: null };
    } catch (error) {
      const message = `Unable to reopen last workspace (${folderPath}): ${describeError(error)}`;
      return { workspaceId, path: folderPath, workspace: null, error: message };
    }
  }

  /** The list for showing it; a file that cannot be read shows as an empty list with the reason. */
  async function readForDisplay(): Promise<{
    recent: readonly RecentWorkspace[];
    errors: { path: string; error: string }[];
  }> {
    try {
      // Uses read and not readForChange: merely showing the list must not move the file. After a
      // quarantine the file is missing, so the list is empty and recoveryError supplies the
      // reason.
      const { recent } = await read();
      return { recent, errors: recoveryError ? [recoveryError] : [] };
    } catch (error) {
      return {
        recent: [],
        errors: [{ path: filePath, error: `Workspace registry is unreadable: ${describeError(error)}` }],
      };
    }
  }

  async function getRecentWorkspacesResult(): Promise<RecentWorkspacesResult> {
    const { recent, errors } = await readForDisplay();
    // Built from the stored records alone, without touching the folders, hence hydrated is false
    // in the result.
    const items = recent.map((record) => ({
      workspace: lightWorkspaceRecord(record),
      lastOpenedAt: record.lastOpenedAt,
    }));
    return { workspaces: items.map((item) => item.workspace), items, errors, hydrated: false };
  }

  async function hydrateRecentWorkspacesResult(): Promise<RecentWorkspacesResult> {
    const { recent, errors } = await readForDisplay();
    const hydrated = await mapWithLimit(recent, MAX_READERS, hydrate);
    const items = hydrated.map(({ item }) => item);
    // A null failure becomes an empty array and drops out of flatMap. With three folders of which
    // one fails, there are three items and one folder error, listed after those of the state file.
    return {
      workspaces: items.map(({ workspace }) => workspace),
      items,
      errors: [...errors, ...hydrated.flatMap(({ failure }) => failure ?? [])],
      hydrated: true,
    };
  }

  /** A folder that cannot be read stays in the list, with the reason. */
  async function hydrate(record: RecentWorkspace) {
    const { path: folderPath, lastOpenedAt } = record;
    try {
      const workspace = withDisplayName(await workspaceFromPath(folderPath), record);
      return { item: { workspace, lastOpenedAt }, failure: null };
    } catch (error) {
      const workspace: Workspace = { ...lightWorkspaceRecord(record), hydrationState: 'error' };
      return {
        item: { workspace, lastOpenedAt },
        failure: { path: folderPath, error: describeError(error) },
      };
    }
  }

  async function rememberWorkspaceComposition(
    workspaces: readonly Workspace[],
    { workbenchWorkspaceId = null }: { workbenchWorkspaceId?: string | null } = {},
  ): Promise<readonly RecentWorkspace[]> {
    if (workspaces.length === 0) {
      throw new TypeError('A Workspace composition requires at least one Folder.');
    }
    // Done before entering the queue. If one folder fails here, the whole call rejects and the
    // file is left as it was.
    const opened = await Promise.all(workspaces.map(describe));
    return queued(async () => {
      const state = await readForChange();
      // Display names are taken from the state just read, so a rename that finished while the
      // folders were being described is kept.
      const records = opened.map((record) => keepDisplayName(record, state.recent));
      // toReversed makes a copy, so for folders A and B the active paths and the returned records
      // stay A, B while putFirst receives B, A. Without a usable id the stored one is carried
      // over.
      await write({
        recent: putFirst(records.toReversed(), state.recent),
        activePaths: records.map((record) => record.path),
        workbenchWorkspaceId: usableText(workbenchWorkspaceId) ?? state.workbenchWorkspaceId,
      });
      return records;
    });
  }

  async function rememberRecentWorkspacePath(
    folderPath: string,
    known: Workspace | null = null,
    options: { workbenchWorkspaceId?: string | null } = {},
  ): Promise<RecentWorkspace> {
    const workspace = known ?? (await workspaceFromPath(folderPath, { includeGitMetadata: false }));
    // A fresh id is made here because passing none would let rememberWorkspaceComposition carry
    // over the id of the previous composition.
    const workbenchWorkspaceId = usableText(options.workbenchWorkspaceId) ?? createWorkbenchWorkspaceId();
    const records = await rememberWorkspaceComposition([{ ...workspace, path: folderPath }], {
      workbenchWorkspaceId,
    });
    return records[0]!;
  }

  async function describe(workspace: Workspace): Promise<RecentWorkspace> {
    const folderPath = await canonicalizeWorkspacePath(
      requirePath(workspace.path, 'Folder path is required.'),
    );
    return {
      workspaceInstanceId: usableText(workspace.workspaceInstanceId) ?? legacyInstanceId(folderPath),
      marrovekGitRemote: normalizeMarrovekGitRemote(workspace.marrovekGitRemote),
      fsIdentity: usableText(workspace.fsIdentity),
      path: folderPath,
      name: usableText(workspace.name) ?? folderName(folderPath),
      lastOpenedAt: new Date().toISOString(),
    };
  }

  async function clearActiveWorkspaceComposition(workbenchWorkspaceId: string): Promise<void> {
    await queued(async () => {
      const state = await readForChange();
      if (state.workbenchWorkspaceId === workbenchWorkspaceId) await write({ ...state, activePaths: [] });
    });
  }

  async function requireRecentWorkspacePath(folderPath: unknown): Promise<string> {
    const wanted = await canonicalizeWorkspacePath(requirePath(folderPath, 'Folder path is required.'));
    const { recent } = await read();
    // The others may lie on drives that do not answer.
    if (recent.some((record) => record.path === wanted)) return wanted;
    // A recorded path may resolve differently now than when it was stored, for instance through a
    // changed link, so each is resolved again, one at a time, until one matches.
    for (const record of recent) {
      const recorded = await canonicalizeWorkspacePath(record.path);
      if (recorded === wanted) return recorded;
    }
    throw new Error(NOT_RECENT);
  }

  /** Changes the record of a folder that may have moved or gone: its exact recorded path is enough. */
  async function changeRecord(
    folderPath: unknown,
    change: (record: RecentWorkspace, state: WorkspaceState) => WorkspaceState,
  ): Promise<RecentWorkspace> {
    const absolute = path.resolve(requirePath(folderPath, 'Workspace path is required.'));
    // A folder that is gone may fail to resolve; the absolute path then stands in, so its record
    // can still be found and removed or renamed.
    const canonical = await canonicalizeWorkspacePath(absolute).catch(() => absolute);
    return queued(async () => {
      const state = await readForChange();
      const record = state.recent.find(({ path: known }) => known === absolute || known === canonical);
      if (!record) throw new Error(NOT_RECENT);
      await write(change(record, state));
      // This is the record as it was before the change.
      return record;
    });
  }

  async function removeRecentWorkspacePath(folderPath: unknown): Promise<{ removed: true; path: string }> {
    // With A and B active, removing B leaves A active and drops the id, and the next read of the
    // composition has a new one assigned. Removing an inactive C leaves both untouched.
    const removed = await changeRecord(folderPath, (record, state) => {
      const wasActive = state.activePaths.includes(record.path);
      return {
        recent: state.recent.filter((other) => other !== record),
        activePaths: state.activePaths.filter((active) => active !== record.path),
        // The open tabs are kept under this id: it stays unless its own set of folders changed.
        workbenchWorkspaceId: wasActive ? null : state.workbenchWorkspaceId,
      };
    });
    return { removed: true, path: removed.path };
  }

  async function renameRecentWorkspacePath(
    folderPath: unknown,
    name: unknown,
  ): Promise<{ renamed: true; path: string; name: string }> {
    const displayName = normalizeWorkspaceDisplayName(name);
    const renamed = await changeRecord(folderPath, (record, state) => {
      const { displayName: _, ...plain } = record;
      // Choosing the folder's own name again removes the display name: a record named "app" and
      // shown as "Shop" loses the displayName field when renamed to "app".
      const next = displayName === record.name ? plain : { ...plain, displayName };
      return { ...state, recent: state.recent.map((other) => (other === record ? next : other)) };
    });
    return { renamed: true, path: renamed.path, name: displayName };
  }

  async function forgetLastWorkspacePath(): Promise<void> {
    await queued(async () => {
      // Deletes the whole file, so the recent list goes together with the active folders. A file
      // that is already missing is no error.
      await rm(filePath, { force: true });
      recoveryError = null;
    });
  }

  return Object.freeze({
    getLastWorkspaceResult,
    getRecentWorkspacesResult,
    hydrateRecentWorkspacesResult,
    readLastActiveWorkspaceComposition,
    readLastActiveWorkspacePaths,
    readLastActiveWorkspacePath,
    rememberWorkspaceComposition,
    rememberRecentWorkspacePath,
    clearActiveWorkspaceComposition,
    requireRecentWorkspacePath,
    removeRecentWorkspacePath,
    renameRecentWorkspacePath,
    forgetLastWorkspacePath,
  });
}

/**
 * The stored name travels with the display name, since renaming compares against it: a folder now
 * described as "app2" but stored as "app" with display name "Shop" keeps both stored values.
 */
function keepDisplayName(record: RecentWorkspace, recent: readonly RecentWorkspace[]): RecentWorkspace {
  const known = recent.find((other) => other.displayName !== undefined && isSameFolder(record, other));
  return known?.displayName === undefined
    ? record
    : { ...record, name: known.name, displayName: known.displayName };
}

function requirePath(value: unknown, message: string): string {
  const place = usablePath(value);
  if (place === null) throw new Error(message);
  return place;
}

/**
 * Node puts the name of the failed call in syscall on its file system errors; a SyntaxError from
 * parsing has no such field.
 */
function isSystemError(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error;
}
