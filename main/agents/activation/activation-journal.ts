import { rename } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import {
  ACTIVATION_ERRORS,
  ACTIVATION_STATUSES,
  ACTIVATION_STEP_STATUSES,
  ACTIVATION_STEPS,
  type ActivationOperation,
  type ActivationSnapshot,
  type ActivationStatus,
  type ActivationStep,
} from '#shared/agents/activation/activation-snapshot.ts';
import { isLocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { describeError } from '#shared/describe-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';

/** What becomes of an agent that is being set up, beyond the end of the application. */
export interface ActivationJournal {
  /** What can be read of it. A damaged file is put aside, so that the next write does not lose it. */
  read(): Promise<readonly ActivationOperation[]>;
  /** In the order of the calls. */
  write(snapshot: ActivationSnapshot): Promise<void>;
}

const VERSION = 2;
const MAX_BYTES = 64 * 1024;
const MAX_NAME_LENGTH = 100;

export function createActivationJournal(filePath: string): ActivationJournal {
  const writes = createKeyedQueue<string>();

  async function read(): Promise<readonly ActivationOperation[]> {
    try {
      const bytes = await readRegularFile(filePath, MAX_BYTES).catch(allowMissing);
      if (bytes === null) return [];
      const stored = parseFields(bytes.toString());
      // The first version had no number, and also signed in.
      const isFirst = stored !== null && !Object.hasOwn(stored, 'schemaVersion');
      const snapshot = isFirst ? stored : fieldsOf(stored?.['snapshot']);
      const { operations } = snapshot;
      if ((!isFirst && stored?.['schemaVersion'] !== VERSION) || !Array.isArray(operations)) {
        throw new Error('It is damaged.');
      }
      return operations.map(isFirst ? parseFirstOperation : parseOperation).filter((one) => one !== null);
    } catch (error) {
      console.warn('The journal of agents that are set up could not be read:', describeError(error));
      await rename(filePath, `${filePath}.corrupt.${Date.now()}`).catch(() => {});
      return [];
    }
  }

  return Object.freeze({
    read,
    write: (snapshot: ActivationSnapshot) =>
      writes.run(filePath, () =>
        writeDurableFile(filePath, JSON.stringify({ schemaVersion: VERSION, snapshot })),
      ),
  });
}

function parseOperation(value: unknown): ActivationOperation | null {
  const { operationId, setupId, displayName, status, steps, installed, errorCode, updatedAt } =
    fieldsOf(value);
  const knownStatus = ACTIVATION_STATUSES.find((each) => each === status);
  const knownError = ACTIVATION_ERRORS.find((each) => each === errorCode) ?? null;
  const knownSteps = ACTIVATION_STEPS.map((id, index) => parseStep(id, Array.isArray(steps) && steps[index]));
  const isKnown =
    typeof operationId === 'string' &&
    isLocalAgentInstallationId(setupId) &&
    typeof displayName === 'string' &&
    displayName.length <= MAX_NAME_LENGTH &&
    Number.isSafeInteger(updatedAt);
  if (!isKnown || !knownStatus || knownSteps.includes(null)) return null;
  return {
    operationId,
    setupId,
    displayName,
    status: knownStatus,
    steps: knownSteps as readonly ActivationStep[],
    installed: installed === true,
    errorCode: knownError,
    updatedAt: Number(updatedAt),
  };
}

function parseStep(id: ActivationStep['id'], value: unknown): ActivationStep | null {
  const step = fieldsOf(value);
  const status = ACTIVATION_STEP_STATUSES.find((each) => each === step['status']);
  return step['id'] === id && status ? { id, status } : null;
}

/** Whoever was about to sign in has the agent, or has to begin again. */
function parseFirstOperation(value: unknown): ActivationOperation | null {
  const { status, steps, installed, errorCode, ...others } = fieldsOf(value);
  const isObsolete =
    ['authentication-required', 'authenticating', 'verifying', 'detected'].includes(String(status)) ||
    ['authentication', 'verification'].includes(String(errorCode));
  const lasting: ActivationStatus = installed === true ? 'ready' : 'interrupted';
  const kept = Array.isArray(steps) ? steps.map(fieldsOf).filter(({ id }) => id !== 'login') : [];
  return parseOperation({
    ...others,
    installed,
    status: isObsolete ? lasting : status,
    errorCode: !isObsolete ? errorCode : lasting === 'ready' ? null : 'interrupted',
    steps: kept.map(({ id, status: done }) => ({
      id,
      status:
        (isObsolete ? lasting : status) === 'ready' && done !== 'skipped'
          ? 'complete'
          : isObsolete && done === 'running'
            ? 'failed'
            : done,
    })),
  });
}
