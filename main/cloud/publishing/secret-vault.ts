import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import type { SecretBox } from '#runtime/port.ts';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { fieldsOf, parseFields, UUID } from '#shared/fields.ts';
import { isSealedText, openSealedText, sealText } from '../sealed-text.ts';

/**
 * Keeps the credential of a project while it is being published, in a file of its own that the system's keyring has sealed.
 * The journal of the operation knows only its reference.
 */
export interface CloudPublishSecretVault {
  /** Stores nothing yet. */
  createRef(): string;
  /** Is on the disk before it completes. */
  put(reference: string, secret: string): Promise<void>;
  /** Null when there is none, or none that could ever be read again. Fails while the keyring is locked. */
  get(reference: string): Promise<string | null>;
  /** Needs no keyring. */
  clear(reference: string): Promise<void>;
}

const VERSION = 1;

export function createCloudPublishSecretVault(folder: string, secrets: SecretBox): CloudPublishSecretVault {
  const fileOf = (reference: string) => {
    const name = reference.toLowerCase();
    if (!UUID.test(name)) {
      throw createPublishError('CREDENTIAL_FAILED', 'Cloud publish credential reference is invalid.');
    }
    return path.join(folder, `${name}.secret.json`);
  };

  async function put(reference: string, secret: string): Promise<void> {
    const file = fileOf(reference);
    const sealed = await sealText(secrets, secret);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const entry = { version: VERSION, ...sealed, secret_ref: reference.toLowerCase() };
    await writeDurableFile(file, `${JSON.stringify(entry)}\n`);
  }

  async function get(reference: string): Promise<string | null> {
    const text = await readFile(fileOf(reference), 'utf8').catch(allowMissing);
    if (text === null) return null;
    const entry = fieldsOf(parseFields(text));
    const isOwn = entry['version'] === VERSION && entry['secret_ref'] === reference.toLowerCase();
    if (!isOwn || !isSealedText(entry)) return null;
    return openSealedText(secrets, entry).catch(async () => {
      await sealText(secrets, reference); // a keyring that can do this is another one than the secret was made with
      return null;
    });
  }

  return Object.freeze({
    createRef: randomUUID,
    put,
    get,
    clear: (reference: string) => rm(fileOf(reference), { force: true }),
  });
}
