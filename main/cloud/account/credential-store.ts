import { readFile, rename, rm } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import type { SecretBox } from '#runtime/port.ts';
import { fieldsOf, parseFields, usableText } from '#shared/fields.ts';
import { createKeyedQueue } from '#shared/keyed-queue.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { isSealedText, openSealedText, sealText } from '../sealed-text.ts';

/** What outlives the application of a session: enough to ask for new keys. */
export interface CloudCredentialRecord {
  /** Null in records of early releases. */
  readonly user_id: string | null;
  readonly user_email: string;
  readonly api_origin: string;
  readonly refresh_token: string;
}

export interface CloudCredentialStore {
  /** Fails while the keyring is locked, and leaves the file for later. */
  read(): Promise<CloudCredentialRecord | null>;
  write(record: CloudCredentialRecord): Promise<void>;
  /** Needs no keyring. */
  clear(): Promise<void>;
  /** Fails where nothing could be stored. */
  assertUsable(): Promise<void>;
}

const VERSION = 2;
/** For a user who has just asked to sign in, and is asked for the password of the keyring. */
const UNLOCK_PATIENCE_MS = 60_000;

/** One credential in one file, sealed. The last call decides what the file holds, however long the keyring takes. */
export function createCredentialStore(filePath: string, secrets: SecretBox): CloudCredentialStore {
  const queue = createKeyedQueue<'file'>();
  let latestChange = 0;

  const readText = () => readFile(filePath, 'utf8').catch(allowMissing);

  async function read(): Promise<CloudCredentialRecord | null> {
    const text = await queue.run('file', readText);
    if (text === null) return null;
    const envelope = fieldsOf(parseFields(text));
    const record = isSealedText(envelope) ? await openSealedText(secrets, envelope).then(parseRecord) : null;
    if (record === null) await queue.run('file', () => setAside(text));
    return record;
  }

  async function setAside(text: string): Promise<void> {
    if ((await readText()) !== text) return; // replaced meanwhile
    console.warn('Unable to read MarroVek credential store; quarantining it.');
    await rename(filePath, `${filePath}.corrupt.${Date.now()}`);
  }

  async function write({
    user_id,
    user_email,
    api_origin,
    refresh_token,
  }: CloudCredentialRecord): Promise<void> {
    const change = ++latestChange;
    const record = {
      version: VERSION,
      user_id,
      user_email,
      api_origin,
      refresh_token,
      updated_at: new Date().toISOString(),
    };
    const sealed = await sealText(secrets, JSON.stringify(record));
    await queue.run('file', async () => {
      if (change !== latestChange) return;
      await writeDurableFile(filePath, `${JSON.stringify({ version: VERSION, ...sealed }, null, 2)}\n`);
    });
  }

  return Object.freeze({
    read,
    write,
    async clear() {
      latestChange += 1;
      await queue.run('file', () => rm(filePath, { force: true }));
    },
    async assertUsable() {
      const message = 'Secure credential storage does not answer.';
      const sealed = sealText(secrets, 'Can anything be stored?');
      await waitAtMost(sealed, UNLOCK_PATIENCE_MS, message, 'SECURE_STORAGE_UNAVAILABLE');
    },
  });
}

function parseRecord(text: string): CloudCredentialRecord | null {
  const record = fieldsOf(parseFields(text));
  const user_email = usableText(record['user_email']);
  const api_origin = usableText(record['api_origin'] ?? record['api_base_url']);
  const refresh_token = usableText(record['refresh_token']);
  if (!user_email?.includes('@') || api_origin === null || refresh_token === null) return null;
  return { user_id: usableText(record['user_id']), user_email, api_origin, refresh_token };
}
