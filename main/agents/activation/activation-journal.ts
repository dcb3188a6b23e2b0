/*
 * Keeps the state of agent set-ups in one JSON file, so that a later start can take it up. Writing
 * turns each operation into a record with a named list of steps, and reading counts the finished
 * steps back into one number. Files without a `schemaVersion` have their records translated before
 * they are parsed. Writes pass through a queue keyed by the file path, and a read that fails gives
 * an empty list instead of an error.
 */
import { randomUUID } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { LOCAL_AGENT_INSTALLATIONS } from '#local-api/agents/catalog/agent-installations.ts';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import {
  ACTIVATION_ERRORS,
  ACTIVATION_STATUSES,
  ACTIVATION_STEPS,
  isActivationActive,
  type ActivationOperation,
  type ActivationSnapshot,
} from '#shared/agents/activation/activation-snapshot.ts';
import { isLocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, listOf, parseFields, type Fields } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

/** What becomes of an agent that is being set up, beyond the end of the application. */
export interface ActivationJournal {
  /** What can be read of it. A damaged file is put aside, so that the next write does not lose it. */
  read(): Promise<readonly ActivationOperation[]>;
  /** In the order of the calls. */
  write(snapshot: ActivationSnapshot): Promise<void>;
}

const VERSION = 2;
/** Earlier releases also signed people in. What they were at means nothing any more. */
const LEFT_STATUSES: readonly unknown[] = [
  'authentication-required',
  'authenticating',
  'verifying',
  'detected',
];
const LEFT_ERRORS: readonly unknown[] = ['authentication', 'verification'];
const MAX_BYTES = 64 * 1024;

export function createActivationJournal(filePath: string): ActivationJournal {
  const writes = createKeyedQueue<string>();
  /** Tells the revisions of one run of the application from those of another. */
  const epoch = randomUUID();

  async function read(): Promise<readonly ActivationOperation[]> {
    try {
      const bytes = await readRegularFile(filePath, MAX_BYTES).catch(allowMissing);
      if (bytes === null) return [];
      const stored = fieldsOf(parseFields(bytes.toString()));
      // Without `schemaVersion` the operations stand at the top level, otherwise inside
      // `snapshot`. A version other than 2 takes the same way out as text that does not parse: the
      // file is put aside.
      const isOld = !Object.hasOwn(stored, 'schemaVersion');
      const { operations } = isOld ? stored : fieldsOf(stored['snapshot']);
      if ((!isOld && stored['schemaVersion'] !== VERSION) || !Array.isArray(operations)) {
        throw new Error('It is damaged.');
      }
      return operations
        .map((operation) => parseOperation(isOld ? carryOver(fieldsOf(operation)) : operation))
        .filter((one) => one !== null);
    } catch (error) {
      console.warn('The journal of agents that are set up could not be read:', describeError(error));
      // The time in the name keeps files that were put aside earlier. A rename that fails is
      // ignored, since the caller gets its empty list either way.
      await rename(filePath, `${filePath}.corrupt.${Date.now()}`).catch(() => {});
      return [];
    }
  }

  return Object.freeze({
    read,
    write({ revision, operations }: ActivationSnapshot) {
      // Built before the write is queued, so a write that has to wait stores the state as it was
      // when it was called.
      const snapshot = { epoch, revision, operations: operations.map(recordOf) };
      return writes.run(filePath, () =>
        writeDurableFile(filePath, JSON.stringify({ schemaVersion: VERSION, snapshot })),
      );
    },
  });
}

/**
 * With `stepsDone` 1 and an active status, the first step is written as complete, the second as
 * running and later ones as pending. Had it failed there, the second would be failed. A ready
 * operation has all steps complete, whatever its count says.
 */
function recordOf(operation: ActivationOperation) {
  const { operationId, setupId, status, stepsDone, errorCode, installed, updatedAt } = operation;
  const { displayName } = LOCAL_AGENT_INSTALLATIONS[setupId];
  const now = isActivationActive(status) ? 'running' : 'failed';
  const steps = ACTIVATION_STEPS.map((id, index) => {
    if (status === 'ready' || index < stepsDone) return { id, status: 'complete' };
    return { id, status: index === stepsDone ? now : 'pending' };
  });
  return { operationId, setupId, displayName, status, steps, installed, errorCode, updatedAt };
}

function carryOver(operation: Fields): Fields {
  const { status, errorCode, installed } = operation;
  // Only records that stopped at signing in are changed. One that was `authenticating` with its
  // program installed becomes ready, and one without it becomes interrupted, so that it can be
  // begun again.
  if (!LEFT_STATUSES.includes(status) && !LEFT_ERRORS.includes(errorCode)) return operation;
  if (installed === true) return { ...operation, status: 'ready', errorCode: null };
  return { ...operation, status: 'interrupted', errorCode: 'interrupted' };
}

function parseOperation(value: unknown): ActivationOperation | null {
  const { operationId, setupId, status, steps, errorCode, installed, updatedAt } = fieldsOf(value);
  const knownStatus = ACTIVATION_STATUSES.find((each) => each === status);
  // A record without a text id, a known agent or a known status is dropped alone, and the others
  // survive. The remaining fields fall back instead: an unknown error to null, a bad time to 0.
  if (typeof operationId !== 'string' || !isLocalAgentInstallationId(setupId) || !knownStatus) return null;
  const knownError = ACTIVATION_ERRORS.find((each) => each === errorCode) ?? null;
  return {
    operationId,
    setupId,
    status: knownStatus,
    stepsDone: listOf(steps).map(fieldsOf).filter(isDone).length,
    errorCode: knownError,
    installed: installed === true,
    updatedAt: Number.isSafeInteger(updatedAt) ? Number(updatedAt) : 0,
  };
}

/**
 * Steps with an unknown id do not count, so they cannot raise `stepsDone`. `skipped` is accepted
 * here although `recordOf` does not write it.
 */
function isDone({ id, status }: Fields): boolean {
  const isKnown = ACTIVATION_STEPS.some((step) => step === id);
  return isKnown && (status === 'complete' || status === 'skipped');
}
