import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { SecretBox } from '../port.ts';
import { runProgram } from './run-program.ts';
import type { TestRun } from './test-run.ts';

/** Where the one key is kept. Reading answers null when there is no key yet, and fails when nobody may know. */
interface KeyStore {
  read(): Promise<string | null>;
  write(key: string): Promise<void>;
}

/** A keyring that answers later than this is asking its user. */
const PATIENCE_MS = 3_000;
const KEY_BYTES = 32;

// A sealed text: version, nonce, tag, and then the text under AES-256-GCM.
const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The application's id names the key in the keyring; it is asked for at the first use. */
export function createSecretBox(applicationId: () => string, testRun: TestRun | null): SecretBox {
  const store = testRun === null ? createKeyring(applicationId) : createKeyFile(testRun);
  let key: Buffer | null = null;
  let reading: Promise<Buffer | null> | null = null;
  let making: Promise<Buffer> | null = null;

  /** One question at a time: each may be a dialog. A failure is not kept, the user may unlock the keyring later. */
  function readKey(): Promise<Buffer | null> {
    if (key !== null) return Promise.resolve(key);
    reading ??= store
      .read()
      .then((text) => (key = text === null ? null : parseKey(text)))
      .finally(() => (reading = null));
    return reading;
  }

  /** Only a keyring that says it holds no key gets one: another key would make all that is sealed unreadable. */
  function readOrMakeKey(): Promise<Buffer> {
    making ??= (async () => {
      const present = await readKey();
      if (present !== null) return present;
      const made = randomBytes(KEY_BYTES);
      await store.write(made.toString('base64'));
      key = made;
      return made;
    })().finally(() => (making = null));
    return making;
  }

  async function available(): Promise<boolean> {
    const answered = readKey().then(
      () => true,
      () => false,
    );
    return Promise.race([answered, delay(PATIENCE_MS, false, { ref: false })]);
  }

  async function encrypt(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', await readOrMakeKey(), nonce);
    const sealed = [cipher.update(text, 'utf8'), cipher.final()];
    return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), ...sealed]);
  }

  async function decrypt(bytes: Uint8Array): Promise<string> {
    const start = 1 + NONCE_BYTES + TAG_BYTES;
    if (bytes.length < start || bytes[0] !== VERSION) throw new Error('These bytes are no sealed text.');
    const present = await readKey();
    if (present === null) throw new Error('The keyring no longer holds the key of this text.');
    const decipher = createDecipheriv('aes-256-gcm', present, bytes.subarray(1, 1 + NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, start));
    return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString('utf8');
  }

  return Object.freeze({ available, backend: nameBackend, encrypt, decrypt });
}

/** The keyring library knows a second Linux store, which forgets everything at a restart; it is never used. */
function nameBackend(): string | null {
  return process.platform === 'linux' ? 'secret_service' : null;
}

function parseKey(text: string): Buffer {
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES)
    throw new Error('The keyring holds something else under the name of our key.');
  return key;
}

/**
 * The system's keyring, asked by a process of its own: a call returns only when the user has answered, and
 * until then the process that made it could not even exit.
 */
function createKeyring(applicationId: () => string): KeyStore {
  async function ask(key?: string): Promise<string | null> {
    const library = createRequire(import.meta.url).resolve('@napi-rs/keyring');
    const { code, output, errors } = await runProgram(process.execPath, ['--eval', KEYRING_SCRIPT], {
      input: JSON.stringify({ library, service: applicationId(), key }),
    });
    if (code !== 0) throw new Error(`The system's keyring cannot be used: ${errors.trim()}`);
    return JSON.parse(output);
  }
  return {
    read: () => ask(),
    write: async (key) => {
      await ask(key);
    },
  };
}

const KEYRING_SCRIPT = `
  const { library, service, key } = JSON.parse(require('node:fs').readFileSync(0, 'utf8'));
  const { Entry } = require(library);
  try {
    const entry = new Entry(service, 'secrets', { linux: { store: 'secret-service' } });
    if (key) entry.setPassword(key);
    process.stdout.write(JSON.stringify(key ? null : entry.getPassword()));
  } catch (error) {
    process.stderr.write(error.message);
    process.exitCode = 1;
  }
`;

/** An automated run leaves the user's keyring alone. */
function createKeyFile(testRun: TestRun): KeyStore {
  const file = path.join(testRun.applicationData, 'secret-key');
  return {
    read: () =>
      readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null;
        throw error;
      }),
    write: (key) => writeFile(file, key, { mode: 0o600 }),
  };
}
