import { useState } from 'react';
import { describeError } from '#shared/describe-error.ts';

/** What is being opened: a project by its path, or what the user is still choosing. */
type Opening =
  | { readonly kind: 'project'; readonly path: string }
  | { readonly kind: 'dialog' | 'drop' }
  | null;

export interface HomeProjectActions {
  readonly initialError: string | null;
  readonly onChooseWorkspace: () => Promise<unknown>;
  readonly onOpenWorkspacePath: (path: string) => Promise<unknown>;
  readonly onOpenDroppedWorkspace: (folder: File) => Promise<unknown>;
}

interface ProjectOpening {
  readonly opening: Opening;
  readonly error: string | null;
  /** Runs what may fail with a message for the user. */
  readonly attempt: (run: () => Promise<unknown>) => Promise<void>;
  readonly refuse: (message: string) => void;
  readonly openProject: (path: string) => void;
  readonly openFolder: () => void;
  readonly openDropped: (folder: File) => void;
}

/** Opens one project at a time; what is asked meanwhile is ignored. */
export function useProjectOpening(actions: HomeProjectActions): ProjectOpening {
  const [error, setError] = useState(actions.initialError);
  const [opening, setOpening] = useState<Opening>(null);
  async function attempt(run: () => Promise<unknown>): Promise<void> {
    setError(null);
    try {
      await run();
    } catch (reason) {
      setError(describeError(reason));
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
