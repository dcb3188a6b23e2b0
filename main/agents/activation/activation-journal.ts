import { rename } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { readRegularFile } from '#local-api/files/regular-file.ts';
import {
  ACTIVATION_ERRORS,
  ACTIVATION_STATUSES,
  type ActivationOperation,
  type ActivationSnapshot,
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

export function createActivationJournal(filePath: string): ActivationJournal {
  const writes = createKeyedQueue<string>();

  async function read(): Promise<readonly ActivationOperation[]> {
    try {
      const bytes = await readRegularFile(filePath, MAX_BYTES).catch(allowMissing);
      if (bytes === null) return [];
      const { schemaVersion, snapshot } = fieldsOf(parseFields(bytes.toString()));
      const { operations } = fieldsOf(snapshot);
      if (schemaVersion !== VERSION || !Array.isArray(operations)) throw new Error('It is damaged.');
      return operations.map(parseOperation).filter((one) => one !== null);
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
  const { operationId, setupId, status, errorCode } = fieldsOf(value);
  const knownStatus = ACTIVATION_STATUSES.find((each) => each === status);
  if (typeof operationId !== 'string' || !isLocalAgentInstallationId(setupId) || !knownStatus) return null;
  const knownError = ACTIVATION_ERRORS.find((each) => each === errorCode) ?? null;
  return { operationId, setupId, status: knownStatus, stepsDone: 0, errorCode: knownError };
}
