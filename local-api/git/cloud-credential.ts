import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';

/** Who the cloud's git server expects. */
export const CLOUD_GIT_USERNAME = 'f-bhhprela-fxnuv';

/** What keeps secrets safe on each system. */
const PLATFORM_HELPERS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'osxkeychain',
  win32: 'manager',
};

/** Gives a credential to git's helper, which hands it to later commands. It passes through standard input only. */
export async function approveCredential(
  rootPath: string,
  address: string,
  username: string,
  credential: string,
): Promise<void> {
  const input = describeCredential(address, username, credential);
  await ensureSecureCredentialHelper(rootPath, new URL(address).origin);
  await execGit(rootPath, ['credential', 'approve'], { input, timeout: GIT_MUTATION_TIMEOUT_MS });
}

export async function rejectCredential(rootPath: string, address: string, username: string): Promise<void> {
  await execGit(rootPath, ['credential', 'reject'], { input: describeCredential(address, username) });
}

function describeCredential(address: string, username: string, credential?: string): string {
  const { protocol, host, pathname } = new URL(address);
  const lines = [
    `protocol=${protocol.slice(0, -1)}`,
    `host=${host}`,
    `path=${pathname.slice(1)}`,
    `username=${username}`,
    ...(credential === undefined ? [] : [`password=${credential}`]),
  ];
  // A line more could send the credential to another host.
  if (lines.some((line) => /[\0\r\n]/.test(line))) throw new Error('A Git credential must be a single line.');
  return `${lines.join('\n')}\n\n`;
}

/**
 * Sees to it that the cloud has one credential helper here, which does not keep secrets in plain text. What git knows of
 * other servers stays as it is.
 */
async function ensureSecureCredentialHelper(rootPath: string, origin: string): Promise<void> {
  const configure = (...args: string[]) => execGit(rootPath, ['config', ...args]);
  const ofCloud = (name: string) => `credential.${origin}.${name}`;
  await configure('--local', ofCloud('useHttpPath'), 'true'); // each project has its own credential
  const readHelpers = (key: string) =>
    configure('--get-all', key).then(
      ({ stdout }) => stdout.split('\n').flatMap((line) => line.trim() || []),
      () => [],
    );
  const own = await readHelpers(ofCloud('helper'));
  const configured = own.length > 0 ? own : await readHelpers('credential.helper');
  const secure = configured.filter((helper) => !/(?:^|\s)(?:store|cache)(?:\s|$)/i.test(helper));
  if (secure.length > 0 && secure.length === configured.length) return;
  const helper = secure[0] ?? PLATFORM_HELPERS[process.platform];
  if (!helper) {
    throw new Error(
      'No secure Git credential helper is configured. Install Git Credential Manager or libsecret.',
    );
  }
  await configure('--local', '--unset-all', ofCloud('helper')).catch(() => {}); // there may be none
  await configure('--local', '--add', ofCloud('helper'), ''); // git forgets those of the user and the system
  await configure('--local', '--add', ofCloud('helper'), helper);
}
