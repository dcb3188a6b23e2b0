import { readdir, readFile, rename } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import { parseSaveRequest } from '#shared/agents/models/connection-requests.ts';
import {
  MODEL_CONNECTION_LIMITS,
  type ModelConnectionSettings,
} from '#shared/agents/models/model-connections.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { isCredentialRef } from './credential-store.ts';

/** A connection as it is stored. What windows may see of it is a `ModelConnection`. */
export interface ConnectionRecord extends ModelConnectionSettings {
  readonly id: string;
  readonly configGeneration: number;
  /** Grows when the address, the key or another thing changes on which trust rests. */
  readonly securityGeneration: number;
  /** Under which the key is stored. */
  readonly credentialRef: string | null;
  /** The models with which an agent had a test conversation since then. */
  readonly verifications: Readonly<Record<string, Verification>>;
}

interface Verification {
  readonly at: string;
  /** The connection as it was then; earlier releases didn't store it. */
  readonly securityGeneration?: number;
}

export interface ConnectionStore {
  /** Fails when the file cannot be read now. A damaged one is set aside, and what is readable in it is used. */
  read(): Promise<{
    readonly records: readonly ConnectionRecord[];
    /** There may be further connections: a key that belongs to none of these is not left over. */
    readonly mayMissSome: boolean;
  }>;
  write(records: readonly ConnectionRecord[]): Promise<void>;
}

const SCHEMA_VERSION = 1;

export function createConnectionStore(filePath: string): ConnectionStore {
  const { dir: folder, base: name } = path.parse(filePath);
  /** Damaged, or from a newer release. They are written back as they were. */
  let unreadable: readonly unknown[] = [];

  async function read(): ReturnType<ConnectionStore['read']> {
    try {
      const text = await readFile(filePath, 'utf8').catch(allowMissing);
      const { schemaVersion, connections } = fieldsOf(parseFields(text));
      if (schemaVersion !== SCHEMA_VERSION || !Array.isArray(connections)) {
        if (text !== null) await rename(filePath, `${filePath}.corrupt.${Date.now()}`);
        return { records: [], mayMissSome: true };
      }
      const records = new Map<string, ConnectionRecord>();
      unreadable = connections.filter((stored) => {
        const record = readRecord(stored);
        const isUsable =
          record && !records.has(record.id) && records.size < MODEL_CONNECTION_LIMITS.connections;
        if (isUsable) records.set(record.id, record);
        return !isUsable;
      });
      const wasDamaged = (await readdir(folder)).some((other) => other.startsWith(`${name}.corrupt.`));
      return { records: [...records.values()], mayMissSome: wasDamaged || unreadable.length > 0 };
    } catch (error) {
      console.warn('The model connections could not be read:', (error as NodeJS.ErrnoException).code);
      throw connectionError('STORE_INVALID');
    }
  }

  return Object.freeze({
    read,
    write: (records: readonly ConnectionRecord[]) =>
      writeDurableFile(
        filePath,
        JSON.stringify({ schemaVersion: SCHEMA_VERSION, connections: [...records, ...unreadable] }),
      ),
  });
}

function readRecord(stored: unknown): ConnectionRecord | null {
  const { configGeneration, securityGeneration, credentialRef = null, verifications } = fieldsOf(stored);
  const isTrusted = Number.isSafeInteger(securityGeneration) && (securityGeneration as number) >= 1;
  if (!isTrusted || (credentialRef !== null && !isCredentialRef(credentialRef))) return null;
  try {
    const { id, expectedGeneration, ...settings } = parseSaveRequest({
      ...fieldsOf(stored),
      expectedGeneration: configGeneration,
    });
    if (id === null || expectedGeneration === null) return null;
    return {
      id,
      ...settings,
      configGeneration: expectedGeneration,
      securityGeneration: securityGeneration as number,
      credentialRef,
      verifications: Object.fromEntries(
        Object.entries(fieldsOf(verifications) as ConnectionRecord['verifications']).filter(
          ([, verification]) =>
            (fieldsOf(verification)['securityGeneration'] ?? securityGeneration) === securityGeneration,
        ),
      ),
    };
  } catch {
    return null;
  }
}
