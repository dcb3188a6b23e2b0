/*
 * Wires publishing and connecting to the application's windows, account and git. Both coordinators
 * share one set of runs, journals, vault and repository changes. A request first passes inFolder,
 * which settles the folder, then reaches a coordinator; where success ties the folder to a
 * project, tying also notes that its remote is in use. On quitting, the runs are told to end and
 * are waited for only briefly.
 */
import { cloudGitConnectJournal } from '#local-api/git/cloud/connect-journal.ts';
import { cloudPublishJournal } from '#local-api/git/cloud/publish-journal.ts';
import path from 'node:path';
import type { DesktopRuntime, RequestEvent } from '#runtime/port.ts';
import type { CloudConnectResult, CloudInitializationResult } from '#shared/cloud/cloud-publishing.ts';
import { cloudPublishingBridge } from '#shared/cloud/cloud-publishing-bridge.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { Git } from '../../git/git.ts';
import { answerRequests, tellWindows } from '../../page-bridge.ts';
import type { Projects } from '../../projects/projects.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { Windows } from '../../windows/windows.ts';
import type { CloudAuthService } from '../account/cloud-auth-service.ts';
import { createCloudRuns } from './cloud-runs.ts';
import { createCloudGitConnectCoordinator } from './connect-coordinator.ts';
import { createCloudPublishApi } from './publish-api.ts';
import { createCloudPublishCoordinator } from './publish-coordinator.ts';
import { createCloudPublishSecretVault } from './secret-vault.ts';

interface CloudPublishingSetup {
  readonly runtime: DesktopRuntime;
  readonly ipc: TrustedIpcMain;
  readonly userDataPath: string;
  readonly windows: Pick<Windows, 'quitting'>;
  readonly projects: Pick<Projects, 'authorizeWorkspaceRoot'>;
  readonly git: Pick<Git, 'changes' | 'noteRemoteUse'>;
  readonly account: CloudAuthService;
}

/** A record says how to go on, so quitting need not wait for a service that is silent. */
const QUIT_PATIENCE_MS = 5_000;

/** Folders that become projects on the cloud, or are tied to one. */
export function startCloudPublishing(setup: CloudPublishingSetup): void {
  const { runtime, ipc, userDataPath, windows, projects, git, account } = setup;
  const runs = createCloudRuns(account);
  const services = {
    runs,
    journal: cloudPublishJournal,
    connectJournal: cloudGitConnectJournal,
    api: createCloudPublishApi((apiBase, apiPath, init) =>
      account.requestSessionApi(apiBase, apiPath, { ...init, signal: runs.getQuitting() }),
    ),
    vault: createCloudPublishSecretVault(
      path.join(userDataPath, 'cloud-publish-secrets-v1'),
      runtime.secrets,
    ),
    changes: git.changes,
  };
  // Only publishing is given a way to report progress; connecting gets the plain services and
  // answers just once, at its end.
  const publishing = createCloudPublishCoordinator({
    ...services,
    onProgress: (progress) =>
      tellWindows(runtime, cloudPublishingBridge.onCloudInitializationProgress, progress),
  });
  const connecting = createCloudGitConnectCoordinator(services);
  // Waits five seconds at most. The catch also swallows a failure of the runs themselves, so
  // neither silence nor an error can hold up quitting.
  windows.quitting.join({
    closeAll: () => waitAtMost(runs.quit(), QUIT_PATIENCE_MS, 'The cloud is silent.').catch(() => {}),
  });

  /** Only for a folder of the window that asks. */
  function inFolder<Given extends { readonly rootPath?: unknown }, Result extends { readonly ok: boolean }>(
    answer: (given: Given) => Promise<Result>,
  ) {
    return async (event: RequestEvent, given: Given): Promise<Result | typeof UNAUTHORIZED> => {
      // A refusal and a failure while checking end alike: as null, and then as an ordinary answer
      // that the page can show, not as a rejected request.
      const rootPath = await projects.authorizeWorkspaceRoot(event, given.rootPath).catch(() => null);
      if (rootPath === null) return UNAUTHORIZED;
      // The authorized path replaces the one the page sent, so coordinators see only the former.
      return answer({ ...given, rootPath });
    };
  }

  /** From now on the remote may be asked for news. */
  function tying<Given extends { readonly rootPath?: unknown }, Result extends { readonly ok: boolean }>(
    answer: (given: Given) => Promise<Result>,
  ) {
    return inFolder(async (given: Given) => {
      const result = await answer(given);
      // Runs inside inFolder, so this is the authorized path as well. A failed attempt notes
      // nothing.
      if (result.ok) git.noteRemoteUse(String(given.rootPath));
      return result;
    });
  }

  answerRequests(ipc, cloudPublishingBridge, {
    cloudInitializationGetState: inFolder(publishing.getState),
    cloudInitializationStart: tying(publishing.startOrResume),
    cloudInitializationCleanup: inFolder(publishing.cleanup),
    cloudGitConnectProject: tying(connecting.connect),
    cloudGitAbandonConnect: inFolder(connecting.abandon),
  });
}

/**
 * Carries the fields of both kinds of result, so one refusal serves publishing and connecting. It
 * can stand below its use because inFolder reads it only when a request arrives.
 */
const UNAUTHORIZED = {
  ok: false,
  state: null,
  operationId: null,
  error: {
    code: 'UNKNOWN',
    retryable: false,
    message: 'Unable to authorize the local workspace for Cloud publishing.',
  },
} as const satisfies CloudInitializationResult & CloudConnectResult;
