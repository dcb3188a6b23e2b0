import type { SavedEdit } from '#local-api/edit-review/edit-review.ts';
import type { EntryPlace, WriteFileResult } from '#shared/files/workspace-file-bridge.ts';
import type { EntryMove } from '#shared/files/workspace-watch-bridge.ts';
import { saveDocument } from './save-document.ts';

/** Services that watch folders. Each is told of the user's own changes, or it would take them for somebody else's. */
export interface FolderFollowers {
  /** Automatic commits wait until no change is under way. */
  readonly mutations: { run<Result>(rootPath: string, change: () => Promise<Result>): Promise<Result> };
  /** The window that has saved a document hears nothing of its own save. */
  readonly watches: {
    noteInternalWrite(write: {
      readonly rootPath: string;
      readonly path: string;
      readonly senderId: number;
      readonly version: string;
      readonly mark: string;
    }): unknown;
    noteRead(rootPath: string, documentPath: string): unknown;
    noteMove(pageId: number, rootPath: string, move: EntryMove): unknown;
    whenTold(rootPath: string): Promise<void>;
  };
  /** Only what others have changed is offered for review. */
  readonly editReview?: {
    absorb(rootPath: string, relativePath: string, edit?: SavedEdit): Promise<void>;
    /** Until the returned function is called, the file is not looked at. */
    holdBack(rootPath: string, relativePath: string): () => void;
  };
  /** Source control has to look, although no watch reports the save. */
  readonly gitMetadata?: { invalidateWorkingTree(rootPath: string): void };
}

/** Changes that the user makes to a folder in a window. */
export interface WorkspaceChanges {
  /** `pathsOf` names the entries that are not as they were. */
  run<Result>(
    rootPath: string,
    change: () => Promise<Result>,
    pathsOf: (result: Result) => readonly string[],
  ): Promise<Result>;
  /** A rename is a move too. */
  move(
    senderId: number,
    rootPath: string,
    from: string,
    change: () => Promise<EntryPlace>,
  ): Promise<EntryPlace>;
  save(
    senderId: number,
    rootPath: string,
    document: { readonly path: string; readonly content?: unknown; readonly expectedVersion?: unknown },
  ): Promise<WriteFileResult>;
}

export function createWorkspaceChanges({
  mutations,
  watches,
  editReview,
  gitMetadata,
}: FolderFollowers): WorkspaceChanges {
  /** The change is on disk, so nothing may report it as failed any more: the page would make it again. */
  async function tell(failure: string, follower: () => unknown): Promise<void> {
    try {
      await follower();
    } catch (error) {
      console.warn(failure, error);
    }
  }

  /** Looks at the files again, which nobody has to wait for. */
  function absorb(rootPath: string, changed: string, edit?: SavedEdit): Promise<void> {
    return tell('Unable to reconcile edit review after a workspace mutation:', () =>
      editReview?.absorb(rootPath, changed, edit),
    );
  }

  function run<Result>(
    rootPath: string,
    change: () => Promise<Result>,
    pathsOf: (result: Result) => readonly string[],
  ): Promise<Result> {
    return mutations.run(rootPath, async () => {
      const result = await change();
      for (const changed of pathsOf(result)) void absorb(rootPath, changed);
      return result;
    });
  }

  const move: WorkspaceChanges['move'] = async (senderId, rootPath, from, change) => {
    const entry = await run(rootPath, change, ({ path }) => [from, path]);
    await tell('Unable to tell other windows of a move:', () =>
      watches.noteMove(senderId, rootPath, { from, to: entry.path }),
    );
    return entry;
  };

  const save: WorkspaceChanges['save'] = (senderId, rootPath, { path, ...edited }) =>
    mutations.run(rootPath, async () => {
      let endHold: (() => void) | undefined;
      await tell('Unable to hold back edit review during a save:', () => {
        endHold = editReview?.holdBack(rootPath, path);
      });
      let absorbed: Promise<void> | undefined;
      try {
        const saved = await saveDocument(rootPath, path, edited);
        if (!saved.ok) return saved;
        const { version, mark, replaced, text } = saved;
        await tell('Unable to attribute internal workspace write:', () =>
          watches.noteInternalWrite({ rootPath, path, senderId, version, mark }),
        );
        await tell('Unable to invalidate Git after workspace write:', () =>
          gitMetadata?.invalidateWorkingTree(rootPath),
        );
        absorbed = absorb(rootPath, path, { replaced, text });
        return { ok: true, version };
      } finally {
        void Promise.resolve(absorbed).then(endHold);
      }
    });

  return Object.freeze({ run, move, save });
}
