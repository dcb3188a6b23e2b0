import { createPublishError } from '#shared/cloud/publish-error.ts';
import { fieldsOf, parseFields } from '#shared/fields.ts';
import { changeGit } from '../change-git.ts';
import { execGit } from '../git-command.ts';
import { GitFailure } from '../git-failure.ts';
import { isKnownSecureCredentialHelper } from './credential-helper.ts';

/** The settings that git had for the credential of one address, to be put back later. The names are stored. */
export interface CredentialConfigSnapshot {
  readonly version: 1;
  readonly scope_url: string;
  /** Keeps the credential from now on. */
  readonly helper: string;
  readonly previous_helpers: readonly string[];
  readonly previous_use_http_path: readonly string[];
}

/** In the order in which they are written; they go in the reverse one. So whatever is there always has its snapshot. */
const KEYS = ['marroveksnapshot', 'marrovekmanaged', 'usehttppath', 'helper'] as const;
/** The values of each setting `credential.URL.KEY` in the repository's own configuration. */
export type CredentialScope = Readonly<Record<(typeof KEYS)[number], readonly string[]>>;

const MAX_VALUES = 64;
const MAX_VALUE_BYTES = 4096;
const MAX_ENCODED_LENGTH = 65_536;

export async function readCredentialScope(rootPath: string, url: string): Promise<CredentialScope> {
  const args = ['config', '--local', '--null', '--get-regexp', String.raw`^credential\..`];
  const { stdout } = await execGit(rootPath, args, { optionalLocks: false }).catch((error: GitFailure) => {
    if (error.code === 1) return { stdout: '' }; // there is none
    throw error;
  });
  // "credential.https://cloud.example/git/p1.git.helper", a line break, "libsecret".
  const settings = stdout.split('\0').map((setting) => {
    const end = setting.indexOf('\n');
    return end < 0 ? [setting, 'true'] : [setting.slice(0, end), setting.slice(end + 1)];
  });
  const valuesOf = (key: string) =>
    settings.flatMap(([name, value]) => (name === `credential.${url}.${key}` ? value! : []));
  return Object.fromEntries(KEYS.map((key) => [key, valuesOf(key)])) as unknown as CredentialScope;
}

/** What is there while the repository belongs to a project on the cloud. */
export function managedScope(operationId: string, snapshot: CredentialConfigSnapshot): CredentialScope {
  return {
    marroveksnapshot: [encodeSnapshot(snapshot)],
    marrovekmanaged: [operationId],
    usehttppath: ['true'], // each project has its own credential
    helper: ['', snapshot.helper], // first, git forgets those of the user and the system
  };
}

export function previousScope(snapshot: CredentialConfigSnapshot): CredentialScope {
  return {
    marroveksnapshot: [],
    marrovekmanaged: [],
    usehttppath: snapshot.previous_use_http_path,
    helper: snapshot.previous_helpers,
  };
}

/** Writes only what differs. After a crash, a setting has some of its new values, the first ones. */
export async function writeCredentialScope(
  rootPath: string,
  url: string,
  current: CredentialScope,
  wanted: CredentialScope,
): Promise<void> {
  const isInstall = wanted.marroveksnapshot.length > 0;
  for (const key of isInstall ? KEYS : KEYS.toReversed()) {
    if (isSame(current[key], wanted[key])) continue;
    const change = (...args: readonly string[]) => changeGit(rootPath, ['config', '--local', ...args]);
    const name = `credential.${url}.${key}`;
    const [first, ...others] = wanted[key];
    if (first === undefined) await change('--unset-all', name);
    else await change('--replace-all', name, first);
    for (const value of others) await change('--add', name, value);
  }
}

export function isSame(some: readonly string[], others: readonly string[]): boolean {
  return some.length === others.length && isBeginning(some, others);
}

export function isBeginning(some: readonly string[], whole: readonly string[]): boolean {
  return some.every((value, index) => value === whole[index]);
}

function encodeSnapshot(snapshot: CredentialConfigSnapshot): string {
  return Buffer.from(JSON.stringify(snapshot)).toString('base64url');
}

/** Null for anything else. */
export function decodeSnapshot(text: string, url: string): CredentialConfigSnapshot | null {
  try {
    return normalizeCredentialConfigSnapshot(parseFields(Buffer.from(text, 'base64url').toString()), url);
  } catch {
    return null;
  }
}

/** Fails for what is no snapshot, or one of another address. */
export function normalizeCredentialConfigSnapshot(value: unknown, url?: string): CredentialConfigSnapshot {
  const { version, scope_url: scopeUrl, helper, ...lists } = fieldsOf(value);
  if (version !== 1) throw invalid('MarroVek credential snapshot is invalid.');
  const scope_url = normalizeScopeUrl(scopeUrl);
  if (url !== undefined && scope_url !== url) {
    throw invalid('MarroVek credential snapshot does not match the canonical remote.');
  }
  if (typeof helper !== 'string' || !isKnownSecureCredentialHelper(helper)) {
    throw invalid('MarroVek credential helper is not allowlisted.');
  }
  const listOf = (field: 'previous_helpers' | 'previous_use_http_path') => {
    const list = lists[field];
    const isList =
      Array.isArray(list) &&
      list.length <= MAX_VALUES &&
      list.every((one) => typeof one === 'string' && Buffer.byteLength(one) <= MAX_VALUE_BYTES);
    if (!isList) throw invalid(`MarroVek credential snapshot ${field} is invalid.`);
    return list as readonly string[];
  };
  const snapshot: CredentialConfigSnapshot = {
    version: 1,
    scope_url,
    helper,
    previous_helpers: listOf('previous_helpers'),
    previous_use_http_path: listOf('previous_use_http_path'),
  };
  if (encodeSnapshot(snapshot).length > MAX_ENCODED_LENGTH) {
    throw invalid('MarroVek credential snapshot exceeds the durable metadata limit.');
  }
  return snapshot;
}

/** The address as git and we write it. */
export function normalizeScopeUrl(value: unknown): string {
  const url = URL.parse(String(value));
  const isPlain = url && !url.username && !url.password && !url.search && !url.hash;
  if (isPlain && /^https?:$/.test(url.protocol)) return url.href;
  throw invalid('MarroVek Git credential URL is invalid.');
}

function invalid(message: string): Error {
  return createPublishError('CREDENTIAL_FAILED', message);
}
