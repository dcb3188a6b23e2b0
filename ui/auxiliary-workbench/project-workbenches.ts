/*
 * Keeps one workbench store per project generation in step with the session snapshots of the
 * window. Snapshots come pushed by the source and polled by refresh, and both ways lead through
 * accept, which drops outdated ones, disposes stores whose generation is gone, creates those that
 * are new and then tells the listeners. getProject finds the generation of a root path in the
 * newest snapshot, and the store by that generation.
 */
import {
  assertProjectSessionSnapshot,
  type ProjectSessionSnapshot,
} from '#shared/projects/project-session-contract.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import type { WorkbenchItemContribution } from './workbench-item.ts';
import { createAuxiliaryWorkbenchStore, type AuxiliaryWorkbenchStore } from './workbench-store.ts';

/** Tells which projects the window has open. */
interface ProjectSessionSource {
  readonly readProjectSessions: () => Promise<ProjectSessionSnapshot>;
  readonly onProjectSessionsChanged: (listener: (snapshot: ProjectSessionSnapshot) => void) => Unsubscribe;
}

export interface ProjectWorkbenches {
  /** The one of the project at this root, as long as it is open. */
  readonly getProject: (rootPath: string) => AuxiliaryWorkbenchStore | null;
  readonly subscribe: (listener: () => void) => Unsubscribe;
  readonly dispose: () => void;
}

/** A message can be lost while the page loads. */
const REFRESH_MS = 5_000;

/** One workbench for each open project of the window. A project that is closed and opened again gets a new one. */
export function createProjectWorkbenches(
  source: ProjectSessionSource,
  contributions: readonly WorkbenchItemContribution[],
  storage: Storage,
): ProjectWorkbenches {
  const listeners = new Set<() => void>();
  // Keyed by generation, so a root path that returns under another one does not find its former
  // store.
  const workbenches = new Map<string, AuxiliaryWorkbenchStore>();
  let newest: ProjectSessionSnapshot = { streamId: '', revision: 0, projects: [] };
  let isDisposed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function accept(snapshot: ProjectSessionSnapshot): void {
    assertProjectSessionSnapshot(snapshot);
    // Revisions compare only within one stream. After revision 7, another 7 or a late 5 of the
    // same stream is dropped, but revision 1 of a different stream is taken.
    const isOld = snapshot.streamId === newest.streamId && snapshot.revision <= newest.revision;
    if (isDisposed || isOld) return;
    newest = snapshot;
    const open = new Set(snapshot.projects.map(({ generation }) => generation));
    for (const [generation, workbench] of workbenches) {
      if (open.has(generation)) continue;
      workbench.dispose();
      workbenches.delete(generation);
    }
    // The context is handed over only when a store is created; for an existing one, a later
    // snapshot changes nothing but whether it is closing.
    for (const { state, failures: _, ...context } of snapshot.projects) {
      let workbench = workbenches.get(context.generation);
      if (!workbench) {
        workbench = createAuxiliaryWorkbenchStore({ context, contributions, storage });
        workbenches.set(context.generation, workbench);
      }
      workbench.setClosing(state === 'closing');
    }
    // Comes last, so that a listener calling getProject finds the stores of the new snapshot.
    for (const listener of listeners) listener();
  }

  async function refresh(): Promise<void> {
    try {
      accept(await source.readProjectSessions());
    } catch (error) {
      if (!isDisposed) console.warn('Unable to refresh project sessions:', error);
    }
    // The next read is planned only after this one has ended, even in failure, so reads never
    // overlap.
    if (!isDisposed) timer = setTimeout(() => void refresh(), REFRESH_MS);
  }

  // Listening begins before the first read, so no change falls between the two.
  const stopListening = source.onProjectSessionsChanged(accept);
  void refresh();

  return {
    getProject(rootPath) {
      const project = newest.projects.find((each) => each.rootPath === rootPath);
      return (project && workbenches.get(project.generation)) ?? null;
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    dispose() {
      // A read still under way sees this flag, and then neither changes the stores nor sets
      // another timer.
      isDisposed = true;
      clearTimeout(timer);
      stopListening();
    },
  };
}
