/*
 * Checks which of the configured credential helpers is chosen as the keyring, and that a missing
 * one is noticed early. Each test writes its own global git configuration, the only one besides
 * that of the new repository that git reads here.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { runTestGit } from '../test-git.ts';
import { chooseCredentialHelper } from './credential-helper.ts';
import { tryCredentialHelper } from './managed-credential.ts';

const URL_OF_PROJECT = 'https://cloud.example/git/p1.git';
let root: string;
let userConfig: string;
beforeEach(() => {
  root = makeTestFolder();
  runTestGit(root, ['init', '--quiet']);
  userConfig = path.join(makeTestFolder(), 'config');
  vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  // The expected helpers are those for Linux, so the platform is fixed whatever machine runs the
  // tests.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const INSTALLED = '/usr/lib/git-core/git-credential-libsecret';

// Null means that no configured helper is acceptable. In the first row `store` is passed over and
// " Manager-Core " is trimmed and put in lower case. A full path counts in the system's folder,
// but not in a home folder, not when ".." leads out, and not with a shell command appended.
test.each<[chosen: string | null, configured: string]>([
  ['manager-core', '[credential]\n\thelper = store\n\thelper = " Manager-Core "'],
  ['libsecret', '[credential]\n\thelper = pass\n[credential "https://cloud.example"]\n\thelper = libsecret'],
  [INSTALLED, `[credential]\n\thelper = ${INSTALLED}`],
  [null, '[credential]\n\thelper = store\n\thelper = cache --timeout=9\n\thelper = "!libsecret"'],
  [null, '[credential]\n\thelper = /usr/lib/git-core/git-credential-store'],
  [null, '[credential]\n\thelper = /home/ada/garden/git-credential-libsecret'], // it came with a folder, perhaps
  [null, '[credential]\n\thelper = /usr/../home/ada/garden/git-credential-libsecret'],
  [null, `[credential]\n\thelper = "${INSTALLED}; git-credential-libsecret"`],
])('the keyring is %j', async (chosen, configured) => {
  writeFileSync(userConfig, configured);
  const choice = chooseCredentialHelper(root, URL_OF_PROJECT);
  if (chosen) expect(await choice).toBe(chosen);
  else await expect(choice).rejects.toThrow('Install Git Credential Manager or libsecret.');
});

test('a keyring that is configured and not installed is found out before anything needs it', async () => {
  // Relies on no helper of this name being installed where the tests run.
  writeFileSync(userConfig, '[credential]\n\thelper = secretservice');
  await expect(tryCredentialHelper(root, 'https://cloud.example')).rejects.toMatchObject({
    code: 'CREDENTIAL_FAILED',
    message: expect.stringContaining('secretservice'),
  });
});
