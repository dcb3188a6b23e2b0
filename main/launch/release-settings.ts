import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { RuntimeFacts } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import { parseFields, usableText } from '#shared/fields.ts';

/** Whoever publishes the application fills these in. A service without an address is not there. */
export interface ReleaseSettings {
  /** Where the releases lie, without a slash at the end. */
  readonly updateAddress: string | null;
  /** Ed25519, SPKI in base64. Each of them may sign releases: losing one private key must not end all updates. */
  readonly updateKeys: readonly string[];
  readonly telemetryAddress: string | null;
  readonly feedbackAddress: string | null;
}

/** Never fails: a damaged file must not keep the application from starting. */
export function readReleaseSettings({ folders }: Pick<RuntimeFacts, 'folders'>): ReleaseSettings {
  const settings = parseFields(readFile(path.join(folders.application, 'resources/release-settings.json')));
  const keys = settings?.['updateKeys'];
  return Object.freeze({
    updateAddress: parseAddress(settings?.['updateAddress'])?.replace(/\/+$/, '') ?? null,
    updateKeys: Object.freeze(Array.isArray(keys) ? keys.filter((key) => usableText(key) !== null) : []),
    telemetryAddress: parseAddress(settings?.['telemetryAddress']),
    feedbackAddress: parseAddress(process.env['MARROVEK_FEEDBACK_ENDPOINT'] || settings?.['feedbackAddress']),
  });
}

function readFile(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    console.error('The settings of this release can’t be read:', describeError(error));
    return null;
  }
}

/** Only encrypted ones, but for a server on this computer. */
function parseAddress(value: unknown): string | null {
  const text = usableText(value);
  if (text === null) return null;
  const url = URL.parse(text);
  const isLocal = url?.protocol === 'http:' && ['127.0.0.1', 'localhost'].includes(url.hostname);
  if (url && (url.protocol === 'https:' || isLocal) && !url.username && !url.password && !url.hash) {
    return url.href;
  }
  console.error('An address in the settings of this release can’t be used:', text);
  return null;
}
