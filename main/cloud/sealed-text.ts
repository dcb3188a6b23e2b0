import type { SecretBox } from '#runtime/port.ts';
import { codedError } from '#shared/coded-error.ts';

/** A secret as the cloud's files hold it. */
export interface SealedText {
  /** What protects it. */
  readonly storage: typeof STORAGE;
  /** Base64. */
  readonly data: string;
}

const STORAGE = 'system-keyring';

export function isSealedText(value: {
  readonly storage?: unknown;
  readonly data?: unknown;
}): value is SealedText {
  return value.storage === STORAGE && typeof value.data === 'string';
}

/** May wait for the user, who is asked to unlock the keyring. */
export async function sealText(secrets: SecretBox, text: string): Promise<SealedText> {
  const sealed = await protect(secrets, () => secrets.encrypt(text));
  return { storage: STORAGE, data: Buffer.from(sealed).toString('base64') };
}

/** The same. A failure says nothing about the text: the keyring may be unlocked later. */
export function openSealedText(secrets: SecretBox, { data }: SealedText): Promise<string> {
  return protect(secrets, () => secrets.decrypt(Buffer.from(data, 'base64')));
}

async function protect<Value>(secrets: SecretBox, work: () => Promise<Value>): Promise<Value> {
  if (secrets.backend() === 'basic_text') {
    throw unavailable('Secure credential storage is using the unprotected Linux basic_text backend.');
  }
  return work().catch((error: unknown) => {
    throw unavailable('Secure credential storage is unavailable on this device.', error);
  });
}

function unavailable(message: string, cause?: unknown): Error {
  return codedError('SECURE_STORAGE_UNAVAILABLE', message, cause);
}
