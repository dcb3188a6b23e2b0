/*
 * Holds at most one operation for each agent and moves it through its statuses while the work runs
 * in the background. `start` and `check` begin that work and answer at once with a snapshot; what
 * follows reaches the caller through `onChanged`. Changes of state are told and then written to
 * the journal, while download progress is only told. `revision` grows with each change, so that
 * snapshots can be put in order. Operations outlive their work: one that has ended stays until it
 * is dismissed or started anew.
 */
import { randomUUID } from 'node:crypto';
import {
  isActivationActive,
  type ActivationOperation,
  type ActivationSnapshot,
} from '#shared/agents/activation/activation-snapshot.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { ActivationError } from './activation-error.ts';
import type { ActivationJournal } from './activation-journal.ts';

/** Sets agents up. That belongs to the application: it goes on when the window that began it closes. */
export interface ActivationService {
  read(): Promise<ActivationSnapshot>;
  /** Looks for the agent and installs it if it can. Somebody else may have begun already. */
  start(setupId: LocalAgentInstallationId): Promise<ActivationSnapshot>;
  /** Whoever has followed the guide wants another look. */
  check(operationId: string): Promise<ActivationSnapshot>;
  /**
   * Answers before the work has stopped. That it has ended is told through `onChanged`.
   */
  cancel(operationId: string): Promise<ActivationSnapshot>;
  /** Forgets one that has ended. */
  dismiss(operationId: string): Promise<ActivationSnapshot>;
  /** Cancels what runs, and completes when nothing does and all is written down. */
  stopAll(): Promise<void>;
}

/** An agent that this computer can have. */
export interface ActivationRoute {
  /** Null for an agent that the application cannot install itself. */
  readonly install: ((progress: InstallProgress) => Promise<void>) | null;
  /**
   * Asked before an installation and again after it, so the answer must not be kept from the first
   * time.
   */
  isInstalled(): Promise<boolean>;
}

export interface InstallProgress {
  /**
   * An installation has to end once this is aborted, because `stopAll` waits for it.
   */
  readonly signal: AbortSignal;
  /** From now on its program is there, whatever happens. */
  onInstalled(): void;
  /** From 0 to 1. */
  onDownloaded(share: number): void;
}

interface ActivationServiceOptions {
  readonly findRoute: (setupId: LocalAgentInstallationId) => ActivationRoute | null;
  readonly journal: ActivationJournal;
  readonly onChanged: (snapshot: ActivationSnapshot) => void;
  /** An agent has been installed, or was found after all. */
  readonly onReady: () => void;
}

interface Work {
  readonly canceller: AbortController;
  readonly ended: Promise<void>;
}

/**
 * Counts running work, not operations. An agent that waits for its user at `setup-required` takes
 * no place.
 */
const MAX_WORKS = 3;
/** Of a download. Each is told to all windows. */
const PROGRESS_STEPS = 50;

export function createActivationService(options: ActivationServiceOptions): ActivationService {
  const { findRoute, journal, onChanged, onReady } = options;
  let revision = 0;
  // Only the newest write is kept. The journal writes in the order of the calls, so the earlier
  // ones are done when this one is.
  let written = Promise.resolve();
  const operations = new Map<LocalAgentInstallationId, ActivationOperation>();
  const works = new Map<LocalAgentInstallationId, Work>();
  const loaded = load();

  async function load(): Promise<void> {
    for (const operation of await journal.read()) {
      // Records of agents that have no route here are left out, and vanish from the file with the
      // next write.
      if (findRoute(operation.setupId)) operations.set(operation.setupId, interrupted(operation));
    }
    revision += 1;
  }

  function snapshot(): ActivationSnapshot {
    return { revision, operations: [...operations.values()] };
  }

  function tellChange(): void {
    // Raised before both snapshots, so that windows and journal get the same number for the same
    // state.
    revision += 1;
    onChanged(snapshot());
    written = journal.write(snapshot()).catch((error: unknown) => {
      console.warn('What becomes of an agent could not be written down:', error);
    });
  }

  function change(setupId: LocalAgentInstallationId, fields: Partial<ActivationOperation>): void {
    const operation = operations.get(setupId);
    if (!operation) return;
    // The share of a download belongs to the state in which it was told, so any other change
    // removes it.
    const { downloaded: _, ...others } = operation;
    operations.set(setupId, { ...others, ...fields, updatedAt: Date.now() });
    tellChange();
  }

  function tellDownload(setupId: LocalAgentInstallationId, share: number): void {
    const operation = operations.get(setupId);
    // Rounded down to fiftieths: 0.537 gives 26 / 50 = 0.52, and 0.539 gives the same and is not
    // told again. Reports that arrive after the status has left `installing` are dropped.
    const downloaded = Math.floor(share * PROGRESS_STEPS) / PROGRESS_STEPS;
    if (operation?.status !== 'installing' || operation.downloaded === downloaded) return;
    operations.set(setupId, { ...operation, downloaded });
    revision += 1;
    onChanged(snapshot());
  }

  function require(operationId: string): ActivationOperation {
    const operation = [...operations.values()].find((each) => each.operationId === operationId);
    if (operation) return operation;
    throw new Error('Unknown activation operation.');
  }

  async function start(setupId: LocalAgentInstallationId): Promise<ActivationSnapshot> {
    await loaded;
    const route = findRoute(setupId);
    if (!route) throw new ActivationError('unsupported');
    const known = operations.get(setupId);
    // Asked before the limit, so that joining a running operation works even when all places are
    // taken. From here to `begin` nothing is awaited, so two starts for one agent cannot both get
    // through.
    if (known && isActivationActive(known.status)) return snapshot();
    if (works.size === MAX_WORKS) throw new ActivationError('installation-busy');
    operations.set(setupId, {
      operationId: randomUUID(),
      setupId,
      status: 'preparing',
      stepsDone: 0,
      errorCode: null,
      installed: false,
      updatedAt: Date.now(),
    });
    begin(setupId, route);
    return snapshot();
  }

  function begin(setupId: LocalAgentInstallationId, route: ActivationRoute): void {
    const canceller = new AbortController();
    const progress: InstallProgress = {
      signal: canceller.signal,
      onInstalled: () => change(setupId, { installed: true }),
      onDownloaded: (share) => tellDownload(setupId, share),
    };
    const ended = run(setupId, route, progress).finally(() => {
      works.delete(setupId);
      // Goes by the flag and not by the status: a program that was put in place before a
      // cancellation or a failure is there all the same, and others have to learn of it.
      if (operations.get(setupId)?.installed) onReady();
    });
    // `run` has already gone as far as its first `await`, but the `finally` above runs later. The
    // entry is therefore there before it is deleted.
    works.set(setupId, { canceller, ended });
  }

  async function run(
    setupId: LocalAgentInstallationId,
    { isInstalled, install }: ActivationRoute,
    progress: InstallProgress,
  ): Promise<void> {
    const { signal, onInstalled } = progress;
    const isThere = async () => {
      const answer = await isInstalled();
      // A cancellation that came during the look counts for more than its answer.
      signal.throwIfAborted();
      return answer;
    };
    try {
      change(setupId, { status: 'preparing', stepsDone: 0 });
      if (await isThere()) {
        onInstalled();
      } else {
        // Ends the work but leaves the operation open. `check` begins a new run for it once the
        // user has followed the guide.
        if (!install) return change(setupId, { status: 'setup-required', stepsDone: 1 });
        change(setupId, { status: 'installing', stepsDone: 1 });
        await install(progress);
        signal.throwIfAborted();
        change(setupId, { status: 'verifying', stepsDone: 2 });
        // An installer that ends without an error is not enough: the agent must also be found in
        // the way it will be looked for later.
        if (!(await isThere())) throw new ActivationError('installation');
      }
      change(setupId, { status: 'ready' });
    } catch (error) {
      // After an abort, whatever was thrown is a consequence of it, and is reported as a
      // cancellation without an error code.
      if (signal.aborted) return change(setupId, { status: 'cancelled' });
      console.warn(`Agent ${setupId} could not be set up:`, error);
      const errorCode = error instanceof ActivationError ? error.code : 'installation';
      change(setupId, { status: 'failed', errorCode });
    }
  }

  return Object.freeze({
    async read() {
      await loaded;
      return snapshot();
    },
    start,
    async check(operationId: string) {
      const { setupId, status } = require(operationId);
      const route = findRoute(setupId);
      // `begin` sets the status to `preparing` before it returns, so a second check in the
      // meantime only gets the snapshot.
      if (status === 'setup-required' && route) begin(setupId, route);
      return snapshot();
    },
    async cancel(operationId: string) {
      const { setupId, status } = require(operationId);
      if (!isActivationActive(status) || status === 'cancelling') return snapshot();
      const work = works.get(setupId);
      // Where nothing runs, as at `setup-required`, nobody would report the end later, so it is
      // set at once. Otherwise `cancelling` has to be told before the abort, because `run` answers
      // that with `cancelled`.
      change(setupId, { status: work ? 'cancelling' : 'cancelled' });
      work?.canceller.abort(new ActivationError('interrupted'));
      return snapshot();
    },
    async dismiss(operationId: string) {
      const { setupId, status } = require(operationId);
      if (isActivationActive(status)) throw new Error('Activation is still running.');
      operations.delete(setupId);
      tellChange();
      return snapshot();
    },
    async stopAll() {
      // A copy, because each work removes itself from the map when it ends.
      const running = [...works.values()];
      for (const { canceller } of running) canceller.abort(new ActivationError('interrupted'));
      await Promise.all(running.map(({ ended }) => ended));
      // Read only after all work has ended, since the last changes of that work replace `written`.
      await written;
    },
  });
}

/** Nothing works at it any more. */
function interrupted(operation: ActivationOperation): ActivationOperation {
  if (!isActivationActive(operation.status)) return operation;
  return { ...operation, status: 'interrupted', errorCode: 'interrupted' };
}
