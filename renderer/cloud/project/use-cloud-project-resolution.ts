/*
 * Joins the git status of a folder with the cloud's answer about its remotes into one context, a
 * loading flag and a way to retry.
 */
import { useMemo } from 'react';
import { isCloudRepository } from '#shared/cloud/cloud-address.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { resolveCloudRepositoryContext } from '../answers/cloud-questions.ts';
import { useCloud, useCloudAnswer } from '../answers/cloud.ts';
import type { CloudGit } from '../dialog/cloud-page-props.ts';
import { deriveCloudProjectContext, findCloudPlace } from './cloud-project-context.ts';

/** Finds the project to which the remotes of the folder lead. The cloud is asked once somebody is signed in. */
export function useCloudProjectResolution(git: CloudGit, isSignedIn: boolean) {
  const { apiBase } = useStoreState(useCloud().account);
  const { status, statusError } = useStoreState(git);
  const remotes = status?.remotes ?? null;
  const place = useMemo(() => findCloudPlace(remotes), [remotes]);
  // The origin is checked before asking, so a remote on another host than the account's is not
  // looked up there; the context then says `wrong-host`.
  const canAsk = isSignedIn && place.status === 'found' && isCloudRepository(place.origin, apiBase);
  const answer = useCloudAnswer(canAsk ? resolveCloudRepositoryContext(place.target) : null);
  // If the first git status fails, the remotes stay null and the place unknown, which would read
  // as `resolving` with no end. An error beside an existing status is passed over.
  return {
    place,
    context:
      status === null && statusError !== null
        ? ({ status: 'unresolvable', failure: { message: statusError } } as const)
        : deriveCloudProjectContext(place, apiBase, answer),
    isLoading: answer.loading,
    retry() {
      git.refresh();
      answer.refresh();
    },
  };
}
