/*
 * Keeps each model key encrypted in a JSON file of its own, named after a random reference, and
 * gives callers only that reference. A key passes through the secret box before it reaches the
 * disk, and comes back through it when it is read. The folder itself is the only index, so
 * leftover files are found by comparing their names with the references still in use.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import type { SecretBox } from '#runtime/port.ts';
import { connectionError } from '#shared/agents/models/connection-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { sealText } from '../../cloud/sealed-text.ts';

/** Each key in a file of its own, sealed with the system's keyring. Elsewhere only its reference is known. */
export interface ModelCredentialStore {
  /** Stores a key, and answers its reference. */
  create(key: string): Promise<string>;
  read(reference: string): Promise<string>;
  remove(reference: string | null): Promise<void>;
  /** Removes the keys that nothing refers to. */
  reconcile(references: ReadonlySet<string | null>): Promise<void>;
}

const VERSION = 1;
/** The keyring may be asking its user, who can try again once it is unlocked. */
const PATIENCE_MS = 10_000;

/**
 * Neither a dot nor a slash can occur in it, so a reference that passes names a file directly in
 * the folder. It is looser than a UUID: any 36 lowercase hex digits and hyphens pass.
 */
export function isCredentialRef(value: unknown): value is string {
  return typeof value === 'string' && /^[\da-f-]{36}$/u.test(value);
}

export function createModelCredentialStore(folder: string, secrets: SecretBox): ModelCredentialStore {
  const fileOf = (reference: string) => path.join(folder, `${reference}.json`);

  async function create(key: string): Promise<string> {
    // Sealing comes first, so a keyring that fails leaves no file behind.
    const sealed = await sealText(secrets, key).catch(() => null);
    if (!sealed) throw connectionError('SECURE_STORAGE_UNAVAILABLE');
    const reference = randomUUID();
    const { data: encrypted } = sealed;
    await writeDurableFile(fileOf(reference), JSON.stringify({ version: VERSION, encrypted }));
    return reference;
  }

  async function open(reference: string): Promise<string> {
    const { version, encrypted } = fieldsOf(parseFields(await readFile(fileOf(reference), 'utf8')));
    if (version !== VERSION || typeof encrypted !== 'string') throw new Error('This is no stored key.');
    return secrets.decrypt(Buffer.from(encrypted, 'base64'));
  }

  async function read(reference: string): Promise<string> {
    // Whichever settles first counts. A missing file, another version, a failed decryption and ten
    // seconds without an answer all end as null, and so as one error code. The decryption is not
    // stopped, its late result is just dropped; the unreferenced timer doesn't keep the process
    // running.
    const key = await Promise.race([
      open(reference).catch(() => null),
      delay(PATIENCE_MS, null, { ref: false }),
    ]);
    if (key === null) throw connectionError('CREDENTIAL_UNAVAILABLE');
    return key;
  }

  return Object.freeze({
    create,
    read,
    async remove(reference: string | null) {
      if (reference !== null) await rm(fileOf(reference), { force: true });
    },
    // The set has to be complete: a key that was just created but isn't yet in it is deleted.
    // Files with other names stay.
    async reconcile(references: ReadonlySet<string | null>) {
      for (const name of (await readdir(folder).catch(allowMissing)) ?? []) {
        const { name: reference, ext } = path.parse(name);
        const isLeftOver = ext === '.json' && isCredentialRef(reference) && !references.has(reference);
        if (isLeftOver) await rm(path.join(folder, name), { force: true });
      }
    },
  });
}
