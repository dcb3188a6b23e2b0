/*
 * Keeps the projects of each window: it opens them, resolves the contexts that requests name, runs
 * operations on them and closes them. The registry holds the records and the operation registry
 * the running work; the closer works on both and on the companions that have joined. A close first
 * stops all the projects concerned and only then finishes or resumes them together. A window is
 * released last, once it has neither records nor running operations.
 */
import { resolveLocalWorkspaceIdentity } from '#local-api/files/workspace-identity.ts';
import type { DesktopRuntime } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';
import { projectSessionBridge } from '#shared/projects/project-session-bridge.ts';
import type { ProjectSessionSnapshot } from '#shared/projects/project-session-contract.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';
import { createProjectCloser, type ProjectCompanion } from './project-close.ts';
import { ProjectOperationRegistry, type ProjectOperation } from './project-operation-registry.ts';
import {
  identityChanged,
  projectIdOf,
  ProjectSessionRegistry,
  type ProjectRecord,
} from './project-session-registry.ts';

/**
 * A failed close of a single project is a value here, not an error; the failures are names of
 * companions, such as 'terminal'. The methods that close by path reject with PROJECT_CLOSE_FAILED
 * instead.
 */
type ProjectCloseResult =
  | { readonly closed: true }
  | { readonly closed: false; readonly failures: readonly string[] };

/** A window's authority over project folders: every request that names a project is resolved here. */
export interface ProjectSessionService {
  join(companion: ProjectCompanion): void;
  /**
   * Gives back the same record when the window already has this folder open, and throws when the
   * path or the project belongs to another context.
   */
  open(ownerId: number, folder: FolderEntry): ProjectRecord;
  /**
   * The window's project at this folder, opened when there is none. A folder that was replaced by another one
   * under the same name gets a new project, unless the window still shows the old one; one that was moved is closed
   * at its former place.
   */
  retainForPresentation(ownerId: number, folder: FolderEntry, isShown: boolean): Promise<ProjectRecord>;
  snapshot(ownerId: number): ProjectSessionSnapshot;
  assertWindowOpen(ownerId: number): void;
  /** The folders whose files the window may read and write, also while their tasks are being stopped. */
  roots(ownerId: number): readonly string[];
  folders(ownerId: number): readonly FolderEntry[];
  require(
    ownerId: number,
    context: unknown,
    options?: { allowClosing?: boolean; allowClosed?: boolean },
  ): ProjectRecord;
  /**
   * The action gets a signal that is aborted when the project closes. If it ends after that, its
   * result is dropped and the promise rejects with PROJECT_STALE.
   */
  run<T>(
    ownerId: number,
    context: unknown,
    action: (operation: ProjectOperation) => T | Promise<T>,
  ): Promise<T>;
  close(ownerId: number, context: unknown): Promise<ProjectCloseResult>;
  closeRoot(ownerId: number, rootPath: string): Promise<{ readonly closed: true }>;
  /** All of these projects or none: after a failure the window can go on working in every folder. */
  closeRoots(ownerId: number, rootPaths: readonly string[]): Promise<{ readonly closed: true }>;
  /** The same for all projects of a window, which gets no new ones meanwhile. */
  closeWindow(ownerId: number): Promise<{ readonly closed: boolean }>;
  closeAllWindows(): Promise<void>;
  /**
   * Gives false and changes nothing while the window still has projects or running operations, so
   * it can be called again later.
   */
  releaseWindow(ownerId: number): boolean;
}

/**
 * How long a close waits for a task before it counts as failed; tests pass a much shorter time.
 */
const CLOSE_TIMEOUT_MS = 10_000;

export function createProjectSessionService(
  { findPage }: Pick<DesktopRuntime, 'findPage'>,
  closeTimeoutMs = CLOSE_TIMEOUT_MS,
): ProjectSessionService {
  const registry = new ProjectSessionRegistry();
  const operations = new ProjectOperationRegistry();
  const companions: ProjectCompanion[] = [];
  // Companions join after this call, so the closer has to be given the array itself and not a copy
  // of it.
  const closer = createProjectCloser(registry, operations, companions, publish, closeTimeoutMs);

  // The revision goes up before the snapshot is taken, and also when the window has no page to be
  // told.
  function publish(ownerId: number): void {
    registry.window(ownerId).revision += 1;
    const page = findPage(ownerId);
    if (page) tellPage(page, projectSessionBridge.onProjectSessionsChanged, registry.snapshot(ownerId));
  }

  function open(ownerId: number, folder: FolderEntry, left?: readonly ProjectRecord[]): ProjectRecord {
    const record = registry.open(ownerId, folder, left);
    publish(ownerId);
    return record;
  }

  // The order matters: an unchanged project is returned without publishing, and a replaced folder
  // that is still shown is refused before anything closes. The replaced records must then be
  // closed before the new one can open.
  async function retainForPresentation(ownerId: number, folder: FolderEntry, isShown: boolean) {
    const known = registry.records(ownerId).find((record) => record.rootPath === folder.path);
    if (known?.projectId === projectIdOf(folder)) return known;
    if (known && isShown) throw identityChanged();
    const left = await findLeftPlaces(folder);
    // Places that were left may belong to other windows, and this window closes only its own
    // records. A missing known record has no owner and drops out here as well.
    const replaced = [known, ...left].filter((record) => record?.ownerId === ownerId);
    // If one of them cannot be closed this throws, and the new project is not opened. With nothing
    // to replace, the empty list counts as closed.
    await closeRoots(
      ownerId,
      replaced.flatMap((record) => record?.rootPath ?? []),
    );
    return open(ownerId, folder, left);
  }

  /** Where the folder is open although somebody has moved it away from there. */
  async function findLeftPlaces(folder: FolderEntry): Promise<readonly ProjectRecord[]> {
    const projectId = projectIdOf(folder);
    const elsewhere = registry.findProject(projectId).filter(({ rootPath }) => rootPath !== folder.path);
    // A place that cannot be resolved gives null, which never equals the project's id, so it
    // counts as left just like one where another folder now stands.
    const found = await Promise.all(
      elsewhere.map(({ rootPath }) => resolveLocalWorkspaceIdentity(rootPath).catch(() => null)),
    );
    return elsewhere.filter((_, index) => found[index]?.workspaceInstanceId !== projectId);
  }

  async function closeRecord(record: ProjectRecord): Promise<ProjectCloseResult> {
    if (await closeAll([record])) return { closed: true };
    return { closed: false, failures: [...record.failures] };
  }

  function closeRoot(ownerId: number, rootPath: string): Promise<{ closed: true }> {
    return closeRoots(ownerId, [rootPath]);
  }

  async function closeRoots(ownerId: number, rootPaths: readonly string[]): Promise<{ closed: true }> {
    // Paths that the window has no project for are passed over, so closing a folder twice
    // succeeds, and records of other windows are out of reach.
    const records = registry.records(ownerId).filter(({ rootPath }) => rootPaths.includes(rootPath));
    if (await closeAll(records)) return { closed: true };
    const message = 'Some project resources could not be closed. Retry closing the project.';
    throw codedError('PROJECT_CLOSE_FAILED', message);
  }

  async function closeWindow(ownerId: number): Promise<{ closed: boolean }> {
    const entry = registry.window(ownerId);
    // Set before the records are read and the waiting starts, so that no project slips in while
    // the others stop. It is taken back only after a failure; a closed window keeps it.
    entry.closing = true;
    const closed = await closeAll(registry.records(ownerId));
    if (!closed) entry.closing = false;
    return { closed };
  }

  // Nothing is finished until every stop has answered. If /a stops and /b fails, both are resumed
  // and the result is false; an empty list gives true.
  async function closeAll(records: readonly ProjectRecord[]): Promise<boolean> {
    const haveStopped = (await Promise.all(records.map(closer.stop))).every(Boolean);
    records.forEach(haveStopped ? closer.finish : closer.resume);
    return haveStopped;
  }

  async function closeAllWindows(): Promise<void> {
    // Each window succeeds or fails by itself: when one cannot close, those that could stay
    // closed, and the error comes only after all have answered.
    const results = await Promise.all(registry.ownerIds().map(closeWindow));
    if (results.every(({ closed }) => closed)) return;
    throw codedError('PROJECT_CLOSE_FAILED', 'Some project resources could not be stopped.');
  }

  function releaseWindow(ownerId: number): boolean {
    if (registry.records(ownerId).length > 0 || operations.isBusy(ownerId)) return false;
    registry.release(ownerId);
    return true;
  }

  return Object.freeze({
    join: (companion: ProjectCompanion) => void companions.push(companion),
    open,
    retainForPresentation,
    snapshot: (ownerId: number) => registry.snapshot(ownerId),
    assertWindowOpen: (ownerId: number) => registry.assertWindowOpen(ownerId),
    roots: (ownerId: number) => registry.records(ownerId).map((record) => record.rootPath),
    folders: (ownerId: number) => registry.records(ownerId).map((record) => record.folder),
    require: registry.require.bind(registry),
    // No allowance is passed on, so work starts only in an open project. A context that is refused
    // throws at once, before there is a promise.
    run: <T>(ownerId: number, context: unknown, action: (operation: ProjectOperation) => T | Promise<T>) =>
      operations.run(registry.require(ownerId, context), action),
    // Both allowances are needed: after a failed close the project may still be in closing, and it
    // must be possible to try again.
    close: (ownerId: number, context: unknown) =>
      closeRecord(registry.require(ownerId, context, { allowClosing: true, allowClosed: true })),
    closeRoot,
    closeRoots,
    closeWindow,
    closeAllWindows,
    releaseWindow,
  });
}

/**
 * A page's id is also the owner id, so the answer is about the asking window and the page has no
 * say in which one.
 */
export function registerProjectSessionIpc(ipc: TrustedIpcMain, sessions: ProjectSessionService): void {
  answerRequests(ipc, projectSessionBridge, {
    readProjectSessions: ({ page }) => sessions.snapshot(page.id),
  });
}
