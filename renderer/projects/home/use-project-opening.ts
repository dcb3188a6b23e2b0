import { useState } from 'react';

/** What is being opened: a known project, or a folder from the file dialog or from a drop. */
type Opening =
  | { readonly kind: 'project'; readonly path: string }
  | { readonly kind: 'dialog' | 'drop' }
  | null;

export interface HomeProjectActions {
  /** Why the last project could not be opened. Shown until something else is tried. */
  readonly initialError: unknown;
  readonly onChooseWorkspace: () => Promise<unknown>;
  readonly onOpenWorkspacePath: (path: string) => Promise<unknown>;
  readonly onOpenDroppedWorkspace: (folder: File) => Promise<unknown>;
}

interface ProjectOpening {
  readonly opening: Opening;
  /** Null when nothing went wrong. */
  readonly error: unknown;
  /** Runs the task, and shows its failure as `error`. */
  readonly attempt: (run: () => Promise<unknown>) => Promise<void>;
  readonly refuse: (message: string) => void;
  readonly openProject: (path: string) => void;
  readonly openFolder: () => void;
  readonly openDropped: (folder: File) => void;
}

/** Opens one project at a time: a request during another one is ignored. */
export function useProjectOpening(actions: HomeProjectActions): ProjectOpening {
  const { initialError } = actions;
  const [error, setError] = useState<unknown>(initialError);
  const [lastInitialError, setLastInitialError] = useState(initialError);
  if (initialError !== lastInitialError) {
    setLastInitialError(initialError);
    setError(initialError);
  }
  const [opening, setOpening] = useState<Opening>(null);
  async function attempt(run: () => Promise<unknown>): Promise<void> {
    setError(null);
    try {
      await run();
    } catch (reason) {
      setError(reason);
    }
  }
  async function open(what: NonNullable<Opening>, run: () => Promise<unknown>): Promise<void> {
    if (opening) return;
    setOpening(what);
    await attempt(run);
    setOpening(null);
  }
  return {
    opening,
    error,
    attempt,
    refuse: setError,
    openProject: (path) => void open({ kind: 'project', path }, () => actions.onOpenWorkspacePath(path)),
    openFolder: () => void open({ kind: 'dialog' }, actions.onChooseWorkspace),
    openDropped: (folder) => void open({ kind: 'drop' }, () => actions.onOpenDroppedWorkspace(folder)),
  };
}
