import { createPublishError } from '#shared/cloud/publish-error.ts';
import { execGit } from '../git-command.ts';
import { explainDiagnostic, runForCloud } from './run-for-cloud.ts';

/**
 * Programs that keep the passwords of git in the system's keyring. `store` writes them down in plain text, `cache` forgets
 * them, and what begins with "!" may do anything.
 */
const SECURE_HELPER =
  /^(?:osxkeychain|manager|manager-core|git-credential-manager|git-credential-manager-core|libsecret|secretservice|pass)$/i;
/**
 * Installers write where the program lies: `/usr/lib/git-core/git-credential-libsecret`. It counts only where programs are
 * installed: whoever packed a folder can have put one into it, and its place into the configuration.
 */
const INSTALLED_HELPER =
  /^(?:\/(?:usr|opt|nix|run\/current-system|home\/linuxbrew|Applications|Library)\/|[a-z]:[\\/]Program\\ Files)(?!.*\.\.)(?:[\w.\-\\/]|\\[ ()])*\bgit-credential-([a-z-]+)(?:\.exe)?$/i;

const PLATFORM_HELPERS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'osxkeychain',
  win32: 'manager',
};

export function isKnownSecureCredentialHelper(value: string): boolean {
  const [, name] = INSTALLED_HELPER.exec(value) ?? [];
  return SECURE_HELPER.test(name ?? value);
}

/** What keeps the credential of this address safe, as the user has set it up. */
export async function chooseCredentialHelper(rootPath: string, url: string): Promise<string> {
  const read = (...args: readonly string[]) =>
    execGit(rootPath, ['config', ...args], { optionalLocks: false }).then(
      ({ stdout }) => stdout.split('\n').filter(Boolean),
      () => [],
    );
  const [matched, general] = await Promise.all([
    read('--get-urlmatch', 'credential.helper', url),
    read('--get-all', 'credential.helper'),
  ]);
  const configured = [...matched, ...general]
    .map((value) => value.trim())
    .find(isKnownSecureCredentialHelper);
  if (configured) return SECURE_HELPER.test(configured) ? configured.toLowerCase() : configured;
  const helper = PLATFORM_HELPERS[process.platform];
  if (helper) return helper;
  throw createPublishError(
    'CREDENTIAL_HELPER_MISSING',
    'No secure Git credential helper is configured. Install Git Credential Manager or libsecret.',
  );
}

/** Who may read and change a repository. */
export interface GitLogin {
  readonly username: string;
  readonly password: string;
}

/** Stores a credential and reads it back: git reports no failure when its helper is not even installed. */
export async function storeCredential(
  rootPath: string,
  settings: readonly string[],
  url: string,
  { username, password }: GitLogin,
): Promise<void> {
  const failure = 'The secure Git credential helper failed its store/read verification.';
  let stored: Partial<GitLogin>;
  try {
    const input = describeCredential(url, { username, password });
    await runForCloud(rootPath, [...settings, 'credential', 'approve'], { input });
    stored = await readCredential(rootPath, settings, url, username);
  } catch (error) {
    await eraseCredential(rootPath, settings, url).catch(() => {}); // what went wrong before counts
    const reason = explainDiagnostic(error);
    throw createPublishError('CREDENTIAL_FAILED', `${failure} ${reason}`, true, error);
  }
  if (stored.username === username && stored.password === password) return;
  await eraseCredential(rootPath, settings, url).catch(() => {});
  throw createPublishError(
    'CREDENTIAL_FAILED',
    `${failure} The secure Git credential helper did not return the stored credential.`,
    true,
  );
}

/** The cloud may have given the user another name than usual, which the helper knows. */
export async function eraseCredential(
  rootPath: string,
  settings: readonly string[],
  url: string,
): Promise<void> {
  const { username } = await readCredential(rootPath, settings, url).catch(() => ({ username: undefined }));
  if (username === undefined) return; // there is none
  await runForCloud(rootPath, [...settings, 'credential', 'reject'], {
    input: describeCredential(url, { username }),
  });
}

async function readCredential(
  rootPath: string,
  settings: readonly string[],
  url: string,
  username?: string,
): Promise<Partial<GitLogin>> {
  const { stdout } = await runForCloud(rootPath, [...settings, 'credential', 'fill'], {
    input: describeCredential(url, { username }),
  });
  // "username=ada", "password=…", a line for each.
  const lines = Array.from(stdout.matchAll(/^([^=\n]+)=(.*)$/gm), ([, name, value]) => [name!, value!]);
  return Object.fromEntries(lines) as Partial<GitLogin>;
}

function describeCredential(url: string, login: { readonly [Name in keyof GitLogin]?: string | undefined }) {
  const { protocol, host, pathname } = new URL(url);
  const lines = [`protocol=${protocol.slice(0, -1)}`, `host=${host}`, `path=${pathname.slice(1)}`];
  for (const [name, value] of Object.entries(login)) if (value !== undefined) lines.push(`${name}=${value}`);
  // A line more could send the credential to another host.
  if (lines.some((line) => /[\0\r\n]/.test(line))) throw new Error('A Git credential must be a single line.');
  return `${lines.join('\n')}\n\n`;
}
