import type { CloudGitConnectRecord } from '#local-api/git/cloud/connect-journal.ts';
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { isLoginRefused } from '#local-api/git/cloud/cloud-main.ts';
import { inspectCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
import { createCloudTie } from '#local-api/git/cloud/cloud-tie.ts';
import {
  cleanupManagedCredential,
  detachManagedCredential,
  tryCredentialHelper,
} from '#local-api/git/cloud/managed-credential.ts';
import { runForCloud } from '#local-api/git/cloud/run-for-cloud.ts';
import type { SteppedJournal } from '#local-api/git/journals/operation-journal.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import type {
  CloudAbandonRequest,
  CloudConnectRequest,
  CloudConnectResult,
} from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { resolveRepositoryContext, type CloudRuns, type RepositoryContext } from './cloud-runs.ts';
import { holdRecord, type HeldRecord } from './held-record.ts';
import { validateCanonicalCloudGitRemoteUrl } from './publish-api.ts';
import { describePublishFailure } from './publish-failure.ts';
import { normalizeConnectRequest, normalizeOperationId } from './publish-requests.ts';
import {
  forgetOperation,
  remoteOperationOf,
  tieToProject,
  untieFromProject,
  type TieServices,
} from './tie-to-project.ts';

interface ConnectServices extends TieServices {
  readonly runs: CloudRuns;
  readonly connectJournal: SteppedJournal<CloudGitConnectRecord>;
  readonly journal: Pick<SteppedJournal<CloudInitializationRecord>, 'readOrSetAside'>;
}

/** Ties folders to projects that are on the cloud already. Answers failures as data, and never fails itself. */
export interface CloudGitConnectCoordinator {
  connect(request: Unchecked<CloudConnectRequest>): Promise<CloudConnectResult>;
  /** Undoes what a connection that has stopped has left. */
  abandon(request: Unchecked<CloudAbandonRequest>): Promise<CloudConnectResult>;
}

const ACCESS_TIMEOUT_MS = 60_000;

export function createCloudGitConnectCoordinator(services: ConnectServices): CloudGitConnectCoordinator {
  const { runs, connectJournal, journal, api, vault, changes } = services;
  /** By checkout. */
  const running = new Map<
    string,
    { readonly request: string; readonly result: Promise<CloudConnectResult> }
  >();

  async function connect(given: Unchecked<CloudConnectRequest>): Promise<CloudConnectResult> {
    const request = normalizeConnectRequest(given);
    const context = await resolveRepositoryContext(request.rootPath);
    const { gitDir } = context.repository;
    const text = JSON.stringify(request);
    const earlier = running.get(gitDir);
    if (earlier?.request === text) return earlier.result;
    if (earlier) {
      const message = 'This folder is being connected with another Cloud Project.';
      throw createPublishError('IDENTITY_MISMATCH', message);
    }
    const result = runs.run(context, request, (signal) => tie(request, context, signal));
    running.set(gitDir, { request: text, result });
    return result.finally(() => running.delete(gitDir));
  }

  async function tie(
    request: CloudConnectRequest,
    context: RepositoryContext,
    signal: AbortSignal,
  ): Promise<CloudConnectResult> {
    const { rootPath } = context;
    await endForeignConnection(request, context);
    const pending = await openPending(request, context);
    if (pending?.entry.phase === 'compensation-pending') {
      const message = 'Finish abandoning the previous connection attempt before retrying.';
      throw createPublishError('COMPENSATION_FAILED', message, true);
    }
    const held = pending ?? (await begin(request, context));
    if (held === null) return succeed(request);
    if (held.entry.phase !== 'completed') {
      const isConfigured = held.entry.phase === 'remote-configured';
      const marks = { issued: { phase: 'credential-issued' }, configured: { phase: 'remote-configured' } };
      await tieToProject(rootPath, held, services, { isConfigured, marks, signal });
      await held.save({ phase: 'completed' });
    }
    await forgetOperation(held, vault);
    return succeed(request);
  }

  /** Null when the folder is connected with the project already. */
  async function begin(
    request: CloudConnectRequest,
    { rootPath, repository, fingerprint }: RepositoryContext,
  ): Promise<HeldRecord<CloudGitConnectRecord> | null> {
    if (await journal.readOrSetAside(repository)) {
      throw createPublishError('IDENTITY_MISMATCH', 'A Cloud publish operation is already pending.');
    }
    const remote = await inspectCloudRemote(rootPath);
    if (remote.kind === 'conflict') {
      const message = "A Git remote named 'marrovek' already exists. Rename or remove it before connecting.";
      throw createPublishError('REMOTE_CONFLICT', message);
    }
    const project = { project_id: request.projectId, api_base_url: request.apiBaseUrl };
    if (remote.kind === 'exact') assertLeadsTo(remote.url, project);
    await api.verifyProjectAccess(project);
    if (remote.kind === 'exact' && (await canReach(rootPath, remote.url))) return null;
    await tryCredentialHelper(rootPath, new URL(request.apiBaseUrl).origin);
    if (remote.kind === 'exact') {
      // Git has forgotten the credential, or the folder comes from another computer. Its remote stays: whatever fails from
      // here on, the folder belongs to its project.
      await changes.run(rootPath, 'repository', () => detachManagedCredential(rootPath, remote.url));
    }
    const record: CloudGitConnectRecord = {
      ...createCloudTie(request, fingerprint),
      version: 1,
      kind: 'configure-existing-remote',
      phase: 'prepared',
      project_id: request.projectId,
      remote_add_intent: remote.kind === 'exact',
    };
    await connectJournal.create(repository, record);
    return holdRecord(connectJournal, repository, record, true);
  }

  async function abandon(given: Unchecked<CloudAbandonRequest>): Promise<CloudConnectResult> {
    const request = normalizeConnectRequest(given);
    const operationId = normalizeOperationId(given.operationId, 'Connection operation id is invalid.');
    const context = await resolveRepositoryContext(request.rootPath);
    return runs.run(context, request, async () => {
      const held = await openPending(request, context);
      if (held === null) return succeed(request);
      if (held.entry.operation_id !== operationId) {
        throw createPublishError('IDENTITY_MISMATCH', 'Connection operation id does not match.');
      }
      if (held.entry.phase !== 'completed') {
        await held.save({ phase: 'compensation-pending' });
        await untieFromProject(context.rootPath, held, services);
        await held.save({ phase: 'completed' });
      }
      await forgetOperation(held, vault);
      return succeed(request);
    });
  }

  /** What another account has begun, or for another project, has stopped for good: it must not keep this one out. */
  async function endForeignConnection(
    request: CloudConnectRequest,
    { rootPath, repository }: RepositoryContext,
  ): Promise<void> {
    const record = await connectJournal.readOrSetAside(repository);
    if (record === null || isOf(record, request)) return;
    const operation = remoteOperationOf(record);
    if (operation) {
      await changes.run(rootPath, 'repository', () => cleanupManagedCredential(rootPath, operation));
    }
    await forgetOperation(holdRecord(connectJournal, repository, record), vault);
  }

  async function openPending(
    request: CloudConnectRequest,
    { repository }: RepositoryContext,
  ): Promise<HeldRecord<CloudGitConnectRecord> | null> {
    const record = await connectJournal.read(repository);
    if (record === null) return null;
    if (isOf(record, request)) return holdRecord(connectJournal, repository, record);
    const message = 'Connection request does not match the pending operation.';
    throw createPublishError('IDENTITY_MISMATCH', message);
  }

  const answering =
    <Given extends Unchecked<CloudConnectRequest>>(answer: (given: Given) => Promise<CloudConnectResult>) =>
    async (given: Given): Promise<CloudConnectResult> => {
      try {
        return await answer(given);
      } catch (error) {
        const operationId = await findPendingId(given.rootPath);
        return { ok: false, state: null, error: describePublishFailure(error), operationId };
      }
    };

  async function findPendingId(rootPath: unknown): Promise<string | null> {
    try {
      const { repository } = await resolveRepositoryContext(String(rootPath));
      return (await connectJournal.read(repository))?.operation_id ?? null;
    } catch {
      return null; // the failure says why
    }
  }

  return Object.freeze({ connect: answering(connect), abandon: answering(abandon) });
}

function isOf(
  { user_id, api_base_url, project_id }: CloudGitConnectRecord,
  { userId, apiBaseUrl, projectId }: CloudConnectRequest,
): boolean {
  return user_id === userId && api_base_url === apiBaseUrl && project_id === projectId;
}

async function succeed({ rootPath, projectId }: CloudConnectRequest): Promise<CloudConnectResult> {
  const target = { kind: 'project_root', project_id: projectId } as const;
  return { ok: true, gitStatus: await getWorkspaceGitStatus(rootPath), projectId, target };
}

function assertLeadsTo(
  url: string,
  project: { readonly project_id: string; readonly api_base_url: string },
): void {
  try {
    validateCanonicalCloudGitRemoteUrl(url, project);
  } catch (error) {
    const message = "The existing 'marrovek' remote does not identify the requested Cloud Project.";
    throw createPublishError('REMOTE_CONFLICT', message, false, error);
  }
}

/** As the user's own commands would. False when the credential is missing or refused. */
async function canReach(rootPath: string, url: string): Promise<boolean> {
  try {
    await runForCloud(rootPath, ['ls-remote', '--refs', url, 'refs/heads/main'], {
      timeout: ACCESS_TIMEOUT_MS,
    });
    return true;
  } catch (error) {
    if (isLoginRefused(error)) return false;
    const message = 'Unable to verify access to the existing Cloud Project remote.';
    throw createPublishError('REMOTE_CONFIG_FAILED', message, true, error);
  }
}
