import { createHmac, randomBytes } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { parseFields } from '#shared/fields.ts';

/**
 * The names under which events are counted. They come from a secret that never leaves this computer: without it nobody
 * can tell that the names of two months belong together.
 */
export interface TelemetryIdentityStore {
  /** Another one in each month, by UTC. */
  getMonthlyAnonymousId(time: Date): Promise<string>;
  /** The same for as long as the secret is kept. */
  getRetentionAnonymousId(): Promise<string>;
  /** Every name that is made later is a new one. */
  clear(): Promise<void>;
}

const SECRET_BYTES = 32;

export function createTelemetryIdentityStore(filePath: string): TelemetryIdentityStore {
  async function getId(prefix: string, scope: string): Promise<string> {
    const secret = (await readSecret(filePath)) ?? (await createSecret(filePath));
    return `${prefix}_${createHmac('sha256', secret).update(scope).digest('base64url')}`;
  }

  return Object.freeze({
    getMonthlyAnonymousId: (time: Date) =>
      getId('m1', `marrovek-desktop-telemetry:${time.toISOString().slice(0, 'yyyy-mm'.length)}`),
    getRetentionAnonymousId: () => getId('r1', 'marrovek-desktop-retention:v1'),
    clear: () => rm(filePath, { force: true }),
  });
}

async function readSecret(filePath: string): Promise<Buffer | null> {
  const { version, secret } = parseFields(await readFile(filePath, 'utf8').catch(allowMissing)) ?? {};
  const isUsable = version === 1 && typeof secret === 'string' && /^[\w-]{43}$/.test(secret);
  return isUsable ? Buffer.from(secret, 'base64url') : null;
}

async function createSecret(filePath: string): Promise<Buffer> {
  const secret = randomBytes(SECRET_BYTES);
  const record = { version: 1, secret: secret.toString('base64url') };
  await writeDurableFile(filePath, `${JSON.stringify(record, null, 2)}\n`);
  return secret;
}
