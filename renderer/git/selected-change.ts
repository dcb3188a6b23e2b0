/*
 * Holds the selected file of a list of changes together with its diff. `select` starts a read or
 * clears everything, and `follow` finds the file again in a new status and reads it once more. At
 * most one request counts at a time: `running` holds its id, and an answer under another id is
 * ignored.
 */
import { describeError } from '#shared/describe-error.ts';
import type { GitSelectionDiff } from '#shared/git/git-bridge.ts';
import type { GitDiffScope } from '#shared/git/git-revision.ts';
import type { GitResourceStatus, WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import type { GitPort } from './git-port.ts';
import { createStateStore } from '#ui/core/state-store.ts';

/** A row of a list of changes that the user has opened. */
export interface WorkingFileSelection {
  readonly path: string;
  readonly status: GitResourceStatus;
  readonly staged: boolean;
  readonly submodule?: true | undefined;
  /** Set for what a pull would bring, or a push would send. */
  readonly origin?: 'remote' | 'committed' | undefined;
}

interface SelectedChangeState {
  readonly selection: WorkingFileSelection | null;
  readonly diff: GitSelectionDiff | null;
  readonly loading: boolean;
  readonly error: string | null;
}

type DiffPort = Pick<GitPort, 'getGitFileDiff' | 'cancelGitFileDiff'>;

/** Reads what has changed in the selected file, and again whenever the repository was read. */
export function createSelectedChange(rootPath: string, port: DiffPort) {
  const store = createStateStore<SelectedChangeState>({
    selection: null,
    diff: null,
    loading: false,
    error: null,
  });
  // Shared by all requests of this store, which append a number to it, as in ":1" and ":2". It
  // lets `select(null)` address them together.
  const sessionId = `git-diff-session:${crypto.randomUUID()}`;
  let reads = 0;
  let running: string | null = null;

  function cancel(): void {
    // A failed cancellation can be ignored, because the answer is dropped anyway once `running`
    // has changed.
    if (running !== null) port.cancelGitFileDiff({ requestId: running }).catch(() => {});
    running = null;
  }

  async function read(selection: WorkingFileSelection): Promise<void> {
    // Has to come before `running` is replaced, as it cancels the id that stands there.
    cancel();
    reads += 1;
    const requestId = `${sessionId}:${reads}`;
    running = requestId;
    const { path } = selection;
    try {
      const diff = await port.getGitFileDiff({
        rootPath,
        path,
        scope: scopeOf(selection),
        requestId,
        sessionId,
      });
      // If request 1 is answered after request 2 has begun, `running` names request 2 and nothing
      // is stored.
      if (running === requestId) store.set({ diff, loading: false, error: null });
    } catch (error) {
      if (running === requestId) store.set({ diff: null, loading: false, error: describeError(error) });
    } finally {
      // An overtaken read must not clear the id of the one that followed it.
      if (running === requestId) running = null;
    }
  }

  function select(selection: WorkingFileSelection | null): void {
    // The old diff goes at once, so that it does not stand under the name of the new file.
    store.set({ selection, diff: null, loading: selection !== null, error: null });
    if (selection) void read(selection);
    else {
      cancel();
      port.cancelGitFileDiff({ sessionId }).catch(() => {}); // lets go of what it has read
    }
  }

  /** A file that was staged or unstaged stays open; one without changes is left. */
  function follow(status: WorkspaceGitStatus): void {
    const { selection } = store.getState();
    if (!selection) return;
    const next = findSelection(status, selection);
    if (!next) return select(null);
    // Unlike `select`, this leaves the present diff in place until the new one arrives, so a
    // refresh does not empty the view.
    store.set({ selection: next });
    void read(next);
  }

  return Object.freeze({ getState: store.getState, subscribe: store.subscribe, select, follow });
}

/**
 * The order decides: an origin outranks the rest, and a staged file is read as staged whatever its
 * status is.
 */
function scopeOf({ origin, staged, status }: WorkingFileSelection): GitDiffScope {
  if (origin) return origin;
  if (staged) return 'staged';
  return status === 'untracked' ? 'untracked' : 'unstaged';
}

function findSelection(
  { sourceControl: { groups, remote } }: WorkspaceGitStatus,
  selection: WorkingFileSelection,
): WorkingFileSelection | null {
  const { origin, path, staged } = selection;
  if (origin) {
    const preview = origin === 'remote' ? remote.incomingPreview : remote.outgoingPreview;
    // For an incoming or outgoing file the preview only decides whether the selection stays; the
    // selection itself is returned unchanged.
    return preview.some((resource) => resource.path === path) ? selection : null;
  }
  const found = groups.flatMap(({ resources }) => resources).filter((resource) => resource.path === path);
  // A path can be listed both staged and unstaged, and the side that was open is preferred. If the
  // unstaged "a.md" is open and gets staged as a whole, only the staged entry is found, and the
  // selection moves there.
  const next = found.find((resource) => resource.staged === staged) ?? found[0];
  return next ? { path, status: next.status, staged: next.staged, submodule: next.submodule } : null;
}
