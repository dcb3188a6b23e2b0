/*
 * Builds source control for one folder out of a controller, a selected change, a history and a
 * revision reader, which share one root path and port. Each status that the controller passes to
 * `onRead` first sets which side of a conflict is mine, then goes to the selected change and the
 * history.
 */
import { isOursMine } from '#shared/git/ours-is-mine.ts';
import { conflictSides } from '#ui/viewers/conflicts/conflict-sides.ts';
import { createGitController, type GitControllerOptions } from './git-controller.ts';
import { createRevisionReader } from './redline/read-revisions.ts';
import { createRepositoryHistory } from './repository-history.ts';
import { createSelectedChange } from './selected-change.ts';

export type GitFeature = ReturnType<typeof createGitFeature>;

/** Source control of one folder. It looks at the repository between `start` and what that returns. */
export function createGitFeature(options: Omit<GitControllerOptions, 'onRead'>) {
  const { rootPath, port } = options;
  const selectedChange = createSelectedChange(rootPath, port);
  const history = createRepositoryHistory(rootPath, port);
  const controller = createGitController({
    ...options,
    onRead(status) {
      const kind = status.sourceControl.operation?.kind;
      conflictSides.set({ mine: kind ? (isOursMine(kind) ? 'ours' : 'theirs') : null });
      selectedChange.follow(status);
      history.follow(status);
    },
  });
  return Object.freeze({
    controller,
    selectedChange,
    history,
    readRevisions: createRevisionReader(rootPath, port),
    start(): () => void {
      const stop = controller.start();
      return () => {
        // `conflictSides` belongs to an imported module, so a side left set here would outlive
        // this folder.
        selectedChange.select(null);
        conflictSides.set({ mine: null });
        stop();
      };
    },
  });
}
