/*
 * Takes the requests of pages to look at, start or give up a publishing, and leads each to the
 * stored record of its checkout. Requests are normalized first, then the work goes through the
 * shared runs, and errors are turned into failed results at the edge. Three maps keyed by checkout
 * or request hold what is going on: the running starts, the reads in progress and the folders that
 * listen. The record is read anew inside each run, since it may have changed while the run was
 * waiting. A running start is visible to the other requests, which answer from it, join it or
 * refuse.
 */
import type { CloudInitializationRecord } from '#local-api/git/cloud/publish-journal.ts';
import { inspectCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
import { getWorkspaceGitStatus } from '#local-api/git/status/workspace-git-status.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import type {
  CloudCleanupRequest,
  CloudFolderRequest,
  CloudInitializationResult,
  CloudInitializationState,
  CloudPublishStage,
  CloudStartRequest,
} from '#shared/cloud/cloud-publishing.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { resolveRepositoryContext, type RepositoryContext } from './cloud-runs.ts';
import { cleanUpProject } from './empty-project-cleanup.ts';
import { holdRecord } from './held-record.ts';
import { readFacts } from './initialization-facts.ts';
import { deriveCloudInitializationState } from './initialization-state.ts';
import { describePublishFailure } from './publish-failure.ts';
import {
  normalizeOperationId,
  normalizeReadRequest,
  normalizeStartRequest,
  type StartRequest,
} from './publish-requests.ts';
import { beginPublishing, publishProject, resumePublishing } from './publish-run.ts';
import { endWithFailure, settleByMain } from './publish-outcome.ts';
import type { PublishRun, PublishServices } from './publish-services.ts';
import { forgetOperation } from './tie-to-project.ts';

/** Answers failures as data, and never fails itself. */
export interface CloudPublishCoordinator {
  getState(request: Unchecked<CloudFolderRequest>): Promise<CloudInitializationResult>;
  startOrResume(request: Unchecked<CloudStartRequest>): Promise<CloudInitializationResult>;
  cleanup(request: Unchecked<CloudCleanupRequest>): Promise<CloudInitializationResult>;
}

interface RunningStart {
  /**
   * The normalized request as JSON text; equal text is what makes two starts the same one.
   */
  readonly request: string;
  readonly result: Promise<CloudInitializationResult>;
  /** What pages have heard last. */
  state: CloudInitializationState | null;
  stage: CloudPublishStage;
}

/** Publishes folders as new projects on the cloud, each with a record that outlives the application. */
export function createCloudPublishCoordinator(services: PublishServices): CloudPublishCoordinator {
  const { runs, journal, connectJournal } = services;
  /** By checkout. */
  const starts = new Map<string, RunningStart>();
  // Kept only while a read is going on, so that equal requests share it.
  const reads = new Map<string, Promise<CloudInitializationResult>>();
  /** The folders in which windows have opened each checkout: all of them hear how it goes. */
  const folders = new Map<string, Set<string>>();

  async function getState(given: Unchecked<CloudFolderRequest>): Promise<CloudInitializationResult> {
    const request = normalizeReadRequest(given);
    const context = await openFolder(request.rootPath);
    const { gitDir } = context.repository;
    const running = starts.get(gitDir);
    // Answered from memory without waiting for the start, so a page opened midway shows the last
    // reported stage at once.
    if (running) return { ok: true, state: running.state, runningStage: running.stage };
    // A cheap look first: with no record there is no need for a run.
    if (!(await journal.read(context.repository))) return { ok: true, state: null };

    // The whole request is part of the key, so another account or another folder of the same
    // checkout gets its own read.
    const key = JSON.stringify([gitDir, request]);
    const read =
      reads.get(key) ?? runs.run(context, request, (signal) => readPending(request, context, signal));
    reads.set(key, read);
    // Removed on success and on failure alike, so the next request looks afresh.
    return read.finally(() => reads.delete(key));
  }

  async function openFolder(rootPath: string): Promise<RepositoryContext> {
    const context = await resolveRepositoryContext(rootPath);
    const { gitDir } = context.repository;
    // A set, so a folder opened twice still hears each step once.
    folders.set(gitDir, (folders.get(gitDir) ?? new Set()).add(rootPath));
    return context;
  }

  async function readPending(
    request: CloudFolderRequest,
    context: RepositoryContext,
    signal: AbortSignal,
  ): Promise<CloudInitializationResult> {
    // Read again inside the run, because the record may have gone since the look outside it.
    const run = await openRun(context, signal);
    if (!run) return { ok: true, state: null };
    if (!isOwn(run.held.entry, request)) return refuseForeign(run);
    try {
      // Comes before the facts: a push that has arrived after all ends the publishing, and there
      // is no pending state left to describe.
      const published = await settleByMain(run);
      if (published) return published;
    } catch (error) {
      return endWithFailure(run, error);
    }
    const facts = await readFacts(context.rootPath, run.held.entry);
    const state = deriveCloudInitializationState(run.held.entry, facts);
    return { ok: true, state, ...(facts.status && { gitStatus: facts.status }) };
  }

  async function startOrResume(given: Unchecked<CloudStartRequest>): Promise<CloudInitializationResult> {
    const request = normalizeStartRequest(given);
    const context = await openFolder(request.rootPath);
    const { gitDir } = context.repository;
    const text = JSON.stringify(request);
    const running = starts.get(gitDir);
    // Two windows that send the same request get the same promise, and the work is done once.
    if (running?.request === text) return running.result;
    if (running) {
      const message = 'A different Cloud initialization action is already running for this repository.';
      throw createPublishError('IDENTITY_MISMATCH', message);
    }
    // From the lookup above to the entry below nothing is awaited, so two requests cannot both
    // find the place free. The catch stands before the then, so a failed run frees the place as
    // well.
    const result = runs
      .run(context, request, (signal) => publish(request, context, signal))
      .catch(answerFailure)
      .then((ended) => {
        // Removed before the word goes out, so a page that asks on hearing 'stopped' is not
        // answered from the ended start.
        starts.delete(gitDir);
        if (!ended.ok) tell(context, 'stopped', ended.state);
        return ended;
      });
    // The callback above runs in a later microtask at the earliest, so it cannot remove the entry
    // before it is set here.
    starts.set(gitDir, { request: text, result, state: null, stage: 'validating' });
    return result;
  }

  async function publish(
    request: StartRequest,
    context: RepositoryContext,
    signal: AbortSignal,
  ): Promise<CloudInitializationResult> {
    tell(context, 'validating', null);
    // Must come before a record is begun: a connection that is still pending throws here, and then
    // nothing of the publishing has been written.
    await endLeftConnection(context);
    const pending = await openRun(context, signal, journal.readOrSetAside);
    // A pending record is carried on, and a new one is begun only when there is none, so a
    // checkout does not get a second operation.
    const held = pending?.held ?? (await beginPublishing(request, context, journal));
    // Replaces the reporter of a reopened run, which speaks only of completion; here each stage is
    // told. The state is derived without facts, so its local part says nothing about the folder.
    const report = (stage: CloudPublishStage) =>
      tell(context, stage, deriveCloudInitializationState(held.entry));
    const run = { rootPath: context.rootPath, held, services, signal, report };
    if (!isOwn(held.entry, request)) return refuseForeign(run);
    try {
      if (pending) {
        // A result from here is final. Null means that the push still has to be made, and the
        // record goes on to the common path below.
        const published = await resumePublishing(run, request);
        if (published) return published;
      }
      return await publishProject(run);
    } catch (error) {
      return endWithFailure(run, error);
    }
  }

  /** Of a connection that has stopped nothing is left to do once the user has removed the remote. */
  async function endLeftConnection({ rootPath, repository }: RepositoryContext): Promise<void> {
    const connection = await connectJournal.readOrSetAside(repository);
    if (connection === null) return;
    // Both are needed: the remote was meant to be added, and it is missing now. A connection
    // without that intent may simply not have come so far, so a missing remote proves nothing
    // about it.
    if (!connection.remote_add_intent || (await inspectCloudRemote(rootPath)).kind !== 'missing') {
      const message = 'A Cloud Git connection operation is already pending.';
      throw createPublishError('IDENTITY_MISMATCH', message);
    }
    await forgetOperation(holdRecord(connectJournal, repository, connection), services.vault);
  }

  async function cleanup(given: Unchecked<CloudCleanupRequest>): Promise<CloudInitializationResult> {
    const request = normalizeReadRequest(given);
    const operationId = normalizeOperationId(given.operationId, 'Cleanup operation id is invalid.');
    // Resolved without openFolder, so giving up does not add the folder to the listeners.
    const context = await resolveRepositoryContext(request.rootPath);
    // Refused instead of queued, as the running start still works on the same record.
    if (starts.has(context.repository.gitDir)) {
      const message = 'Wait for the current Cloud initialization action to finish.';
      throw createPublishError('CLEANUP_FAILED', message, true);
    }
    return runs.run(context, request, async (signal) => {
      const run = await openRun(context, signal);
      // Ownership is not checked here on purpose of the flow: cleanUpProject compares the
      // operation id and treats a foreign record in its own way.
      if (run) return cleanUpProject(run, request, operationId);
      // Nothing pending counts as success, so a second cleanup after a finished one does no harm
      // to the answer.
      return { ok: true, state: null, gitStatus: await getWorkspaceGitStatus(context.rootPath) };
    });
  }

  /** Null when nothing is pending. */
  async function openRun(
    context: RepositoryContext,
    signal: AbortSignal,
    read = journal.read,
  ): Promise<PublishRun | null> {
    const { rootPath, repository } = context;
    const record = await read(repository);
    if (record === null) return null;
    const held = holdRecord(journal, repository, record);
    /** Whoever looks may find it published. */
    const report = (stage: CloudPublishStage) => {
      // Reads and cleanups stay silent about other stages, which would look like a start in
      // progress.
      if (stage === 'completed') tell(context, stage, deriveCloudInitializationState(held.entry));
    };
    return { rootPath, held, services, signal, report };
  }

  function tell(
    { repository: { gitDir } }: RepositoryContext,
    stage: CloudPublishStage,
    state: CloudInitializationState | null,
  ): void {
    const running = starts.get(gitDir);
    // Keeps the entry in step with what is sent, since getState answers from it. After the start
    // has ended there is no entry, and only the folders are told.
    if (running) Object.assign(running, { state, stage });
    const progress = {
      operationId: state?.operationId ?? null,
      stage,
      state,
      updatedAt: new Date().toISOString(),
    };
    // Each folder gets its own message with its own path, while the stage, state and time are the
    // same for all.
    for (const rootPath of folders.get(gitDir) ?? []) services.onProgress({ rootPath, ...progress });
  }

  // The wrapped functions are async, so even a throw while normalizing becomes a rejection and
  // ends as a failed result.
  const answering =
    <Given>(answer: (given: Given) => Promise<CloudInitializationResult>) =>
    (given: Given): Promise<CloudInitializationResult> =>
      answer(given).catch(answerFailure);

  return Object.freeze({
    getState: answering(getState),
    startOrResume: answering(startOrResume),
    cleanup: answering(cleanup),
  });
}

/**
 * Has no state to give, because errors that arrive here are not tied to an opened record.
 */
function answerFailure(error: unknown): CloudInitializationResult {
  return { ok: false, state: null, error: describePublishFailure(error) };
}

/** What is published only has to be tidied up here, whoever has begun it. */
function isOwn(
  { user_id, api_base_url, push_state }: CloudInitializationRecord,
  { userId, apiBaseUrl }: CloudFolderRequest,
): boolean {
  // For example, user B may tidy up what user A began once the push is 'accepted'; with
  // 'uncertain' B is refused.
  return (user_id === userId && api_base_url === apiBaseUrl) || push_state === 'accepted';
}

/** Nobody goes on with what another account has begun, but everybody can give it up. */
async function refuseForeign(run: PublishRun): Promise<CloudInitializationResult> {
  const message = 'Cloud initialization does not match this account or Git repository.';
  const refused = await endWithFailure(run, createPublishError('IDENTITY_MISMATCH', message));
  const canDo = (action: string) => action === 'delete-empty-project' || action === 'finish-cleanup';
  const { state } = refused;
  // Takes away whatever would continue the push: 'retry-push' with 'delete-empty-project' leaves
  // only the latter. A null state stays null.
  return { ...refused, state: state && { ...state, availableActions: state.availableActions.filter(canDo) } };
}
