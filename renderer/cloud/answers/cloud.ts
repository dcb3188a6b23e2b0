import { createContext, use, useSyncExternalStore } from 'react';
import { hasService, type DesktopWith } from '#shared/has-service.ts';
import { createStateStore, type StateSource, type StateStore } from '#ui/core/state-store.ts';
import { useMadeFor } from '#ui/kit/hooks/use-made-for.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import type { CloudRouteId } from '../dialog/cloud-page-props.ts';
import { createCloudPublishing, type CloudPublishing } from '../publish/cloud-publishing.ts';
import { createCloudAccountStore, type CloudAccountState } from '../session/cloud-account-store.ts';
import {
  createCloudAnswers,
  NO_ANSWER,
  type CloudAnswer,
  type CloudAnswers,
  type CloudQuestion,
} from './cloud-answers.ts';
import { buildCloudWebUrl } from './cloud-web-pages.ts';
import { requestDesktopCloudSessionApi, type RequestCloud } from './cloud-requests.ts';

/** What all pages of the cloud in one window share. */
export interface Cloud {
  readonly desktop: DesktopWith<'cloud-account'>;
  readonly account: StateSource<CloudAccountState>;
  readonly request: RequestCloud;
  readonly answers: CloudAnswers;
  /** Null where folders can't be published. */
  readonly publishing: CloudPublishing | null;
  /** What has been typed into forms and not been saved, by the name of the form. */
  readonly drafts: StateStore<Readonly<Record<string, object>>>;
  /** Shows in the browser what a page of the dialog shows. The project matters to those of a project. */
  readonly openCloudWebPage: (routeId: CloudRouteId, projectId?: string, commitId?: string) => void;
  /** Keeps up with the account and the network until the returned function is called. */
  readonly start: () => () => void;
}

/** Nobody tells when a service that was down is there again. Nothing is asked while no page is open. */
const RETRY_MS = 15_000;

export function createCloud(desktop: DesktopWith<'cloud-account'>): Cloud {
  const account = createCloudAccountStore(desktop);
  const request: RequestCloud = (path, call) =>
    requestDesktopCloudSessionApi(desktop, account.getState(), path, call);
  const answers = createCloudAnswers(request);
  const publishing = hasService(desktop, 'cloud-publishing')
    ? createCloudPublishing(
        desktop,
        () => account.getState().session,
        () => void answers.changed(),
      )
    : null;
  const drafts = createStateStore<Readonly<Record<string, object>>>({});
  /** Who has typed the drafts. They outlive a sign-in that has expired. */
  let author: string | null = null;
  let wasOffline = false;

  function follow(): void {
    const { session } = account.getState();
    answers.belongTo(session);
    if (session) {
      if (author !== null && author !== session.user_id) drafts.replace({});
      author = session.user_id;
    }
    const isOffline = session?.status === 'offline-authenticated';
    // Only those: where one question alone goes unanswered, each answer to another one brings us here.
    if (wasOffline && !isOffline) void answers.retryFailed();
    wasOffline = isOffline;
  }

  return Object.freeze({
    desktop,
    account,
    request,
    answers,
    publishing,
    drafts,
    openCloudWebPage(routeId: CloudRouteId, projectId = '', commitId?: string) {
      const { webOrigin } = account.getState();
      if (webOrigin === null) return;
      const address = buildCloudWebUrl(webOrigin, routeId, projectId, commitId);
      void desktop.openExternalUrl(address).catch(() => {}); // one sees that nothing opens
    },
    start() {
      const retry = () => void answers.reconnected();
      const stops = [account.subscribe(follow), publishing?.start()];
      const retries = setInterval(() => {
        void (wasOffline ? answers.reconnected() : answers.retryFailed());
      }, RETRY_MS);
      addEventListener('online', retry);
      follow();
      return () => {
        clearInterval(retries);
        removeEventListener('online', retry);
        for (const stop of stops) stop?.();
      };
    },
  });
}

export const CloudContext = createContext<Cloud | null>(null);

export function useCloud(): Cloud {
  const cloud = use(CloudContext);
  if (!cloud) throw new Error('useCloud must be used inside the dialog of the cloud.');
  return cloud;
}

export interface AskedAnswer<Value> extends CloudAnswer<Value> {
  /** Asks once more. */
  readonly refresh: () => void;
}

/** What the cloud says, asked as soon as a page wants to know. Null asks nothing. */
export function useCloudAnswer<Value>(question: CloudQuestion<Value> | null): AskedAnswer<Value> {
  const { answers } = useCloud();
  const source = useMadeFor([answers, question?.path], () => question && answers.follow(question));
  const answer = useStoreState(source ?? UNASKED);
  return { ...answer, refresh: () => question && void answers.refresh(question) };
}

const UNASKED: StateSource<CloudAnswer<never>> = createStateStore(NO_ANSWER);

/** Reading goes on with what is known; whatever changes something waits. */
export function useIsOffline(): boolean {
  const { account } = useCloud();
  return useSyncExternalStore(
    account.subscribe,
    () => account.getState().session?.status === 'offline-authenticated',
  );
}
