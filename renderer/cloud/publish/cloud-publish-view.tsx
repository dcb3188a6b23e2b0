/*
 * Chooses what to show for one folder, from its publishing store and its Git status. The special
 * cases are checked first: filled by others, still loading, being given up, running or published.
 * Only then does a stored state lead to the stopped page, and its absence to the offer. The view
 * itself just follows the store; `useFolderPublishing` does the lookup that fills it.
 */
import { useEffect, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { useCloud } from '../answers/cloud.ts';
import { CloudLanding } from '../dialog/cloud-landing.tsx';
import type { CloudPageProps, CloudRouteId } from '../dialog/cloud-page-props.ts';
import { CloudLoadingState } from '../dialog/cloud-page.tsx';
import { CloudPublishOffer } from './cloud-publish-offer.tsx';
import { CloudPublishProgress } from './cloud-publish-progress.tsx';
import { CloudPublishStopped } from './cloud-publish-stopped.tsx';
import type { CloudPublishing, FolderPublishing } from './cloud-publishing.ts';

/** How far the folder is on its way to the cloud. Looks once whether a publishing has stopped earlier. */
export function useFolderPublishing(publishing: CloudPublishing, rootPath: string): FolderPublishing {
  const userId = useStoreState(useCloud().account).session?.user_id;
  // Without an account nothing is read. Another user id runs the effect again, and `read` then
  // empties the store of what belonged to the previous user.
  useEffect(() => {
    if (userId !== undefined) void publishing.read(rootPath);
  }, [publishing, rootPath, userId]);
  return useStoreState(publishing.follow(rootPath));
}

/** The folder is connected with the project, in which somebody else was faster. Its user hears so once. */
export function isFilledByOthers({ isBusy, failure }: FolderPublishing): boolean {
  // `hear` leaves an older failure in the store when another window begins an attempt, so a
  // failure counts only while nothing runs.
  return !isBusy && failure?.code === 'REMOTE_REF_CONFLICT';
}

interface CloudPublishViewProps extends Pick<CloudPageProps, 'workspace' | 'git'> {
  readonly publishing: CloudPublishing;
  /** The page that waits for a project. */
  readonly routeId: CloudRouteId;
}

/** Offers to publish a folder, shows how it goes, and how it goes on when it has stopped. */
export function CloudPublishView({ publishing, workspace, git, routeId }: CloudPublishViewProps): ReactNode {
  const { t } = useLocalization();
  const folder = useStoreState(publishing.follow(workspace.path));
  const { status } = useStoreState(git);
  const { isUnknown, isBusy, isGivenUp, state, step, stepSince } = folder;
  // Comes first, because a state kept beside this failure would otherwise lead to the stopped
  // page. `settle` clears both, which ends this message.
  if (isFilledByOthers(folder)) {
    return (
      <CloudLanding
        title={t('cloud.initialize.status.pushConflict')}
        detail={t('cloud.initialize.pushConflictDescription')}
      >
        <Button tone="primary" onClick={() => publishing.settle(workspace.path)}>
          {t('cloud.route.contents.label')}
        </Button>
      </CloudLanding>
    );
  }
  // `run` sets isBusy but leaves isUnknown alone, so a publishing begun before the first lookup
  // has ended still shows its progress.
  if (!status || (isUnknown && !isBusy)) {
    return <CloudLoadingState label={t('cloud.initialize.loadingRepository')} />;
  }
  // `abandon` also sets isBusy, with step 0. Without this branch a deletion would look like a
  // publishing at its first step.
  if (isBusy && isGivenUp) {
    return <CloudLoadingState label={t('cloud.initialize.status.cleanupPending')} />;
  }
  // A published state keeps the list on the screen after isBusy has ended, until `settle` clears
  // it.
  if (isBusy || state?.project === 'published') {
    // Early in a first attempt there may be no state yet, so the name of the workspace stands in.
    const project = bidiIsolate(state?.projectName ?? workspace.name);
    return (
      <CloudLanding
        title={t('cloud.initialize.progress.title', { project })}
        detail={t('cloud.initialize.commits', {
          branch: bidiIsolate(state?.selectedSourceBranch ?? status.branch ?? ''),
          count: status.totalCommits,
        })}
      >
        <CloudPublishProgress step={step} since={stepSince} />
      </CloudLanding>
    );
  }
  const props = { publishing, workspace, git, folder, status };
  return state ? (
    <CloudPublishStopped {...props} state={state} />
  ) : (
    <CloudPublishOffer {...props} routeId={routeId} />
  );
}
