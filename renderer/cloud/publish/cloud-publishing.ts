import type { DesktopWith } from '#shared/has-service.ts';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import type {
  CloudInitializationResult,
  CloudInitializationState,
  CloudPublishFailure,
  CloudPublishProgress,
  CloudStartRequest,
} from '#shared/cloud/cloud-publishing.ts';
import { failureOf } from '#shared/coded-error.ts';
import { createStateStore, type StateSource, type StateStore } from '#ui/core/state-store.ts';
import { reachStep } from './publish-steps.ts';

/** How far a folder is on its way to the cloud. */
export interface FolderPublishing {
  /** Whose it is: another account begins afresh. */
  readonly userId: string | null;
  /** Nobody knows yet whether a publishing has stopped earlier. */
  readonly isUnknown: boolean;
  /** Of a publishing that runs, has stopped or has just ended. */
  readonly state: CloudInitializationState | null;
  readonly isBusy: boolean;
  /** Its empty project is being deleted. */
  readonly isGivenUp: boolean;
  /** The step that it has reached, and when; steps never go back. */
  readonly step: number;
  readonly stepSince: number;
  readonly failure: CloudPublishFailure | null;
  /** After a publishing was given up, or the folder was parted from its project. */
  readonly notice: 'cleanup-completed' | 'empty-project-remains' | 'remote-removed' | null;
  /** What the user has chosen last: a second try needs no second choice. */
  readonly request: PublishRequest | null;
}

export type PublishRequest = Pick<CloudStartRequest, 'organizationId' | 'projectName' | 'sourceBranch'> &
  Partial<Pick<CloudStartRequest, 'action' | 'operationId' | 'confirmedFolder'>>;

/** Publishes folders. It goes on while the dialog is closed, and whoever opens it again sees how far it is. */
export interface CloudPublishing {
  readonly follow: (rootPath: string) => StateSource<FolderPublishing>;
  /** Looks for a publishing that has stopped. */
  readonly read: (rootPath: string) => Promise<void>;
  readonly publish: (rootPath: string, request: PublishRequest) => Promise<void>;
  /** Gives it up, and deletes its empty project. */
  readonly abandon: (rootPath: string) => Promise<void>;
  /** The user has parted the folder from its project, and could publish it anew. */
  readonly noteRemoval: (rootPath: string) => void;
  /** The window shows the project that was published, or whatever else there is. */
  readonly settle: (rootPath: string) => void;
  readonly start: () => () => void;
}

const NOTHING: FolderPublishing = {
  userId: null,
  isUnknown: true,
  state: null,
  isBusy: false,
  isGivenUp: false,
  step: 0,
  stepSince: 0,
  failure: null,
  notice: null,
  request: null,
};

/** Of a folder where nothing can be published. */
export const UNPUBLISHED: StateSource<FolderPublishing> = createStateStore(NOTHING);

export function createCloudPublishing(
  desktop: DesktopWith<'cloud-publishing'>,
  getSession: () => CloudPublicSession | null,
  onChanged: () => void,
): CloudPublishing {
  const folders = new Map<string, StateStore<FolderPublishing>>();

  function storeOf(rootPath: string): StateStore<FolderPublishing> {
    const store = folders.get(rootPath) ?? createStateStore(NOTHING);
    folders.set(rootPath, store);
    return store;
  }

  /** Also of a publishing that another window has begun: this one shows how it goes, and offers nothing meanwhile. */
  function hear({
    rootPath,
    stage,
    state,
  }: Pick<CloudPublishProgress, 'rootPath' | 'stage' | 'state'>): void {
    const store = storeOf(rootPath);
    const { step, stepSince, isBusy } = store.getState();
    const reached = reachStep(isBusy ? step : 0, stage);
    store.set({
      isUnknown: false,
      isBusy: stage !== 'completed' && stage !== 'stopped',
      step: reached,
      stepSince: isBusy && reached === step ? stepSince : Date.now(),
      // One that has stopped without a record has left nothing to go on with.
      ...((state || stage === 'stopped') && { state }),
    });
  }

  /** Who asks and for what; null when nobody is signed in. */
  function describeFolder(rootPath: string) {
    const { user_id: userId, api_base_url: apiBaseUrl } = getSession() ?? {};
    return userId && apiBaseUrl ? { rootPath, apiBaseUrl, userId } : null;
  }

  function take(store: StateStore<FolderPublishing>, result: CloudInitializationResult): void {
    store.set({
      isUnknown: false,
      isBusy: false,
      isGivenUp: false,
      state: result.state,
      failure: result.ok ? null : result.error,
    });
  }

  /** Whatever is asked, one request of a folder runs at a time: a second click does nothing. */
  async function run(
    rootPath: string,
    ask: (folder: NonNullable<ReturnType<typeof describeFolder>>) => Promise<CloudInitializationResult>,
    isGivenUp = false,
  ): Promise<CloudInitializationResult | null> {
    const store = storeOf(rootPath);
    const folder = describeFolder(rootPath);
    if (!folder || store.getState().isBusy) return null;
    store.set({ isBusy: true, isGivenUp, failure: null, notice: null, step: 0, stepSince: Date.now() });
    const result = await ask(folder).catch((error: unknown) => ({
      ok: false as const,
      state: store.getState().state,
      error: { ...failureOf(error), code: 'UNKNOWN' as const, retryable: true },
    }));
    take(store, result);
    onChanged();
    return result;
  }

  return Object.freeze({
    follow: storeOf,
    async read(rootPath) {
      const store = storeOf(rootPath);
      const folder = describeFolder(rootPath);
      if (!folder || store.getState().isBusy) return;
      if (store.getState().userId !== folder.userId) store.replace({ ...NOTHING, userId: folder.userId });
      const result = await desktop.cloudInitializationGetState(folder).catch(() => null);
      const { isBusy, userId } = store.getState();
      if (isBusy || userId !== folder.userId) return;
      if (result?.ok && result.runningStage) {
        hear({ rootPath, stage: result.runningStage, state: result.state });
      } else if (result) take(store, result);
      else store.set({ isUnknown: false });
    },
    async publish(rootPath, request) {
      const store = storeOf(rootPath);
      const confirmedFolder = request.confirmedFolder ?? store.getState().request?.confirmedFolder ?? null;
      const next = { ...request, confirmedFolder };
      store.set({ request: next });
      await run(rootPath, (folder) => desktop.cloudInitializationStart({ ...folder, ...next }));
    },
    async abandon(rootPath) {
      const store = storeOf(rootPath);
      const operationId = store.getState().state?.operationId;
      if (operationId === undefined) return;
      const cleanUp = desktop.cloudInitializationCleanup;
      const result = await run(rootPath, (folder) => cleanUp({ ...folder, operationId }), true);
      if (!result?.ok) return;
      store.set({ notice: result.emptyProjectMayRemain ? 'empty-project-remains' : 'cleanup-completed' });
    },
    noteRemoval: (rootPath) => storeOf(rootPath).set({ notice: 'remote-removed' }),
    settle: (rootPath) => storeOf(rootPath).set({ state: null, notice: null, failure: null }),
    start: () => desktop.onCloudInitializationProgress(hear),
  } satisfies CloudPublishing);
}
