/*
 * Gives the cloud dialog its frame and decides which view fills it. The session state is checked
 * first: a session being restored or ended shows a loading state, no usable session shows the
 * sign-in entry, and otherwise the chosen route is shown. An account route renders at once, while
 * a project route passes through publishing, where there is any, and then through the match
 * between folder and cloud project. One resolution, made above the routes, serves both the sidebar
 * and the page, so that they agree on whether there is a project.
 */
import { Cloud as CloudIcon } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { usePreference } from '../../preferences/preference.ts';
import { experimentalSettings } from '../../preferences/preferences.ts';
import { SectionedDialog } from '../../settings/sectioned-dialog.tsx';
import { getCloudProject } from '../answers/cloud-questions.ts';
import { CloudContext, useCloud, useCloudAnswer, type Cloud } from '../answers/cloud.ts';
import { CloudRecovery } from '../project/cloud-recovery.tsx';
import { useCloudProjectResolution } from '../project/use-cloud-project-resolution.ts';
import { CloudSignInEntry } from '../session/cloud-sign-in-entry.tsx';
import { CloudPublishView, isFilledByOthers, useFolderPublishing } from '../publish/cloud-publish-view.tsx';
import { UNPUBLISHED, type CloudPublishing } from '../publish/cloud-publishing.ts';
import { deriveCloudSessionViewState } from '../session/cloud-session-view.ts';
import { CloudLanding } from './cloud-landing.tsx';
import { CloudServiceSidebar } from './cloud-navigation.tsx';
import type { CloudGit, CloudPageProps, CloudRouteId } from './cloud-page-props.ts';
import { CloudLoadingState } from './cloud-page.tsx';
import { DEFAULT_CLOUD_ROUTE, listCloudRoutes, type CloudRoute } from './cloud-routes.ts';

interface CloudDialogProps {
  readonly cloud: Cloud;
  readonly workspace: Workspace;
  readonly git: CloudGit;
  /**
   * Held by the caller: a choice in the sidebar is only reported through `onSelectRoute`, and the
   * page changes when this prop does.
   */
  readonly activeRoute: CloudRouteId;
  readonly onSelectRoute: (routeId: CloudRouteId) => void;
  readonly onOpenGitSettings: () => void;
  readonly onClose: () => void;
}

/** All that the window shows of the cloud. */
export function CloudDialog({ cloud, ...props }: CloudDialogProps): ReactNode {
  // `DialogContent` reads this context through `useCloud`, and a component cannot read a provider
  // that it renders itself. Hence the two components.
  return (
    <CloudContext value={cloud}>
      <DialogContent {...props} />
    </CloudContext>
  );
}

function DialogContent({
  workspace,
  git,
  activeRoute,
  onSelectRoute,
  onOpenGitSettings,
  onClose,
}: Omit<CloudDialogProps, 'cloud'>): ReactNode {
  const { t } = useLocalization();
  const { account: accountStore, publishing } = useCloud();
  const account = useStoreState(accountStore);
  // Without `publishing` the constant store stands in, so that the hook still runs on each render.
  const { state: unfinished } = useStoreState(publishing?.follow(workspace.path) ?? UNPUBLISHED);
  const view = deriveCloudSessionViewState(account, account.apiBase);
  // A view can carry a session and still be `wrong-host`. That counts as signed out here and leads
  // to the sign-in entry.
  const isSignedIn = 'session' in view && view.status !== 'wrong-host';
  const resolution = useCloudProjectResolution(git, isSignedIn);
  const routes = listCloudRoutes(usePreference(experimentalSettings));
  // The id may have no page in the list. With `enableCloudAutomation` off, 'automation' is not
  // found and 'contents' is shown instead.
  const route = routes.find(({ id }) => id === activeRoute) ?? DEFAULT_CLOUD_ROUTE;
  /** Whoever chooses the page of a project on which they are comes back to its start. */
  const [returns, setReturns] = useState(0);
  useNewCommits(git);
  return (
    <SectionedDialog
      title={t('shell.navigation.cloud')}
      icon={<CloudIcon size={15} strokeWidth={1.75} />}
      navigationLabel={t('cloud.sidebar.projectSections')}
      navigation={
        <CloudServiceSidebar
          routes={routes}
          active={route}
          isSignedIn={isSignedIn}
          hasProject={resolution.context.status === 'resolved' && !unfinished}
          onSelect={(id) => {
            // The count is the key of the route view, so going from 0 to 1 mounts the page afresh
            // and drops its local state. The comparison is with the route shown: on 'history', a
            // click on 'contents' changes the route and leaves the count alone.
            if (id === route.id && resolution.context.status === 'resolved') setReturns(returns + 1);
            onSelectRoute(id);
          }}
        />
      }
      onClose={onClose}
    >
      {view.status === 'restoring' || view.status === 'signing-out' ? (
        <CloudLoadingState label={t('cloud.loading.session')} />
      ) : isSignedIn ? (
        <CloudRouteView
          key={returns}
          route={route}
          resolution={resolution}
          page={{ workspace, git, onShow: onSelectRoute }}
          onOpenGitSettings={onOpenGitSettings}
        />
      ) : (
        <CloudSignInEntry routeId={route.id} />
      )}
    </SectionedDialog>
  );
}

interface CloudRouteViewProps {
  readonly route: CloudRoute;
  readonly resolution: ReturnType<typeof useCloudProjectResolution>;
  readonly page: CloudPageProps;
  readonly onOpenGitSettings: () => void;
}

function CloudRouteView(props: CloudRouteViewProps): ReactNode {
  const { publishing } = useCloud();
  const { route, page } = props;
  // This return also narrows the type: below it, `route` is known to need a project. `props.route`
  // keeps the wide type, which is why `route` is passed again after the spread.
  if (route.needs === 'account') return <route.Page {...page} />;
  return publishing ? (
    <CloudPublishableRoute {...props} route={route} publishing={publishing} />
  ) : (
    <CloudProjectRoute {...props} route={route} />
  );
}

type CloudProjectRouteProps = CloudRouteViewProps & {
  readonly route: Extract<CloudRoute, { readonly needs: 'project' }>;
};

/** A folder that is on its way to the cloud has a remote there before it has a project to show. */
function CloudPublishableRoute({
  publishing,
  ...props
}: CloudProjectRouteProps & { readonly publishing: CloudPublishing }): ReactNode {
  const { resolution, page } = props;
  const { workspace, git } = page;
  const folder = useFolderPublishing(publishing, workspace.path);
  const { state, isBusy } = folder;
  const { status } = resolution.context;
  const isPublished = state?.project === 'published';
  // Means only that matching has ended with something other than `local-only`. States that lead to
  // `CloudRecovery` count as found too.
  const isFound = status !== 'local-only' && status !== 'resolving';
  // Once the project is published, the folder's Git state may not show its remote yet, so a
  // refresh is requested. When the status then moves on, the effect runs again and settles the
  // publishing for this folder.
  useEffect(() => {
    if (!isPublished) return;
    if (isFound) publishing.settle(workspace.path);
    else git.refresh();
  }, [isPublished, isFound, publishing, workspace.path, git]);
  // The publish view stays until both sides agree. With 'published' and `local-only`, the last
  // part is true and the view remains; with 'published' and `resolved` it is false, and the
  // project takes over unless the folder is busy or being filled by others.
  const isUnderWay = isBusy || isFilledByOthers(folder) || (state !== null && !(isPublished && isFound));
  return isUnderWay || status === 'local-only' ? (
    <CloudPublishView
      key={workspace.path}
      publishing={publishing}
      workspace={workspace}
      git={git}
      routeId={props.route.id}
    />
  ) : (
    <CloudProjectRoute {...props} />
  );
}

function CloudProjectRoute({
  route,
  resolution,
  page,
  onOpenGitSettings,
}: CloudProjectRouteProps): ReactNode {
  const { t } = useLocalization();
  const { context, place, isLoading, retry } = resolution;
  const projectId = context.status === 'resolved' ? context.projectId : null;
  // Hooks cannot be skipped, so the question is null while there is no project id.
  const project = useCloudAnswer(projectId === null ? null : getCloudProject(projectId));
  switch (context.status) {
    case 'resolving':
      return <CloudLoadingState label={t('cloud.loading.matchingProject')} />;
    // Reached only when there is no `publishing`; otherwise `CloudPublishableRoute` has already
    // shown the publish view for this status.
    case 'local-only':
      return <CloudLanding title={t('cloud.project.none')} detail={t('cloud.project.noneDetail')} />;
    case 'resolved': {
      // The project's own answer decides as soon as it has a value. Until then the capabilities
      // from the resolution apply, so what `may` returns can change while a page is open.
      const rights = project.value?.capabilities ?? context.capabilities;
      return (
        <route.Page
          key={context.projectId}
          {...page}
          projectId={context.projectId}
          may={(capability) => rights.includes(capability)}
        />
      );
    }
    default:
      return (
        <CloudRecovery
          page={page}
          context={context}
          remoteLabel={place.status === 'found' ? place.displayId : null}
          isLoading={isLoading}
          onRetry={retry}
          onOpenGitSettings={onOpenGitSettings}
        />
      );
  }
}

/** What was committed or pushed here may have changed the project there. */
function useNewCommits(git: CloudGit): void {
  const { answers } = useCloud();
  const { status } = useStoreState(git);
  // A commit changes the first part and a push the second: 'a1 2' becomes 'b2 3' after a commit,
  // or 'a1 0' after pushing both.
  const commits = status && `${status.headCommitId} ${status.sourceControl.remote.ahead}`;
  const known = useRef(commits);
  useEffect(() => {
    // The first status after null is only remembered, since nothing is known to have changed.
    // Without the null check, its mere arrival would report a change.
    if (known.current !== null && known.current !== commits) void answers.changed();
    known.current = commits;
  }, [answers, commits]);
}
