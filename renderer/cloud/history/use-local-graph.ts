/*
 * Offers the commit graph of a local folder in the shape of a cloud answer, so that both can be
 * shown alike. The history is made for one desktop and root path, opened in an effect and fed with
 * the git status whenever that store reports a change. Its state is then mapped to the fields of
 * an answer.
 */
import { useEffect } from 'react';
import type { GitBranchGraph } from '#shared/git/workspace-git-history.ts';
import { hasService } from '#shared/has-service.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { createRepositoryHistory } from '../../git/repository-history.ts';
import { useCloud, type AskedAnswer } from '../answers/cloud.ts';
import type { CloudGit } from '../dialog/cloud-page-props.ts';

/** The commits on this computer, which the cloud need not have yet. It is as new as the repository. */
export function useLocalGitTopology(rootPath: string, git: CloudGit): AskedAnswer<GitBranchGraph> {
  const { desktop } = useCloud();
  const history = useMadeFor([desktop, rootPath], () => {
    if (!hasService(desktop, 'git')) throw new Error('The cloud is only shown together with source control.');
    return createRepositoryHistory(rootPath, desktop);
  });
  useEffect(() => {
    const follow = (): void => {
      const { status } = git.getState();
      if (status) history.follow(status);
    };
    history.open();
    // Takes the status that is there already, without waiting for the next change.
    follow();
    const stop = git.subscribe(follow);
    // Unsubscribes first, so that no status reaches a history that is closed.
    return () => {
      stop();
      history.close();
    };
  }, [git, history]);
  const { graph, loading, error } = useStoreState(history);
  return {
    value: graph,
    answeredAt: null,
    loading,
    failure: error === null ? null : { message: error },
    refresh: history.refresh,
  };
}
