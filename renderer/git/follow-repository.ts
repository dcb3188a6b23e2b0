import type { GitPort } from './git-port.ts';
import { createGitInvalidationReason, type GitRefreshReason } from './refresh-reason.ts';

type Watching = Pick<
  GitPort,
  'startGitRepositoryWatch' | 'stopGitRepositoryWatch' | 'onGitRepositoryInvalidated' | 'watchWorkspace'
>;

/** Tells whenever the status of the folder may be another one, until the returned function is called. */
export function followRepository(
  rootPath: string,
  port: Watching,
  onInvalidated: (reason: GitRefreshReason) => void,
): () => void {
  let isStopped = false;
  let subscription: string | null = null;
  const stopReports = port.onGitRepositoryInvalidated(({ subscriptionId, reason }) => {
    if (subscriptionId === subscription) onInvalidated(createGitInvalidationReason(reason));
  });
  const stopRepositoryWatch = (subscriptionId: string): void => {
    port.stopGitRepositoryWatch({ subscriptionId }).catch(() => {}); // it ends with the page at the latest
  };
  port.startGitRepositoryWatch({ rootPath }).then(
    ({ subscriptionId }) => {
      if (isStopped) return stopRepositoryWatch(subscriptionId);
      subscription = subscriptionId;
      onInvalidated(createGitInvalidationReason('git-metadata')); // what has changed until now was not reported
    },
    (error: unknown) => console.warn('Unable to watch the repository:', error),
  );
  // That watch looks at git's own folders. Whatever writes the project's files shows here.
  const files = port.watchWorkspace(rootPath, ({ reason }) => {
    if (reason !== 'focus') onInvalidated(createGitInvalidationReason('working-tree')); // that leads to a read as well
  });
  files.ready.catch(() => {}); // the workbench reports it
  return () => {
    isStopped = true;
    stopReports();
    files.stop();
    if (subscription !== null) stopRepositoryWatch(subscription);
  };
}
