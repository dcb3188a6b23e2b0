/*
 * Runs the scanner against a real temporary home folder with executable files in it, while a
 * promise stands in for the user's shell. The first scan has to report what the inherited PATH
 * offers before that promise resolves, then the full list afterwards. A second scan shows that a
 * finished one is not reused.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLocalAgentExecutableResolver } from '#local-api/agents/catalog/executable-resolver.ts';
import type { EnvironmentSnapshot } from '#local-api/programs/command-environment.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { LocalAgentInstallationResult } from '#shared/agents/installed/installation-snapshot.ts';
import { createInstallationScanner } from './installation-scanner.ts';

test('what is found at once is told before the shell has answered, and each look finds what is new', async () => {
  const homedir = makeTestFolder();
  const install = (folder: string, name: string) => {
    mkdirSync(path.join(homedir, folder), { recursive: true });
    writeFileSync(path.join(homedir, folder, name), '');
    chmodSync(path.join(homedir, folder, name), 0o755);
  };
  install('usual', 'codex');
  install('own', 'opencode');
  // The scanner holds `process.env` itself, not a copy, so this change reaches its first look
  // although the module is already loaded.
  vi.stubEnv('PATH', path.join(homedir, 'usual'));
  onTestFinished(() => void vi.unstubAllEnvs());
  // Stays open until the test resolves it, so whatever is reported before then cannot have come
  // from the shell.
  const shell = Promise.withResolvers<EnvironmentSnapshot>();
  const read = () => shell.promise;
  const port = { nodePlatform: 'linux', homedir, captureEnvironment: read, recallEnvironment: read };
  const early = vi.fn();
  const scanner = createInstallationScanner(
    createLocalAgentExecutableResolver(port),
    'linux',
    () => {},
    (results) => early(foundIn(results)),
  );
  const first = scanner.discover(false);
  await vi.waitFor(() => expect(early).toHaveBeenCalledWith(['codex']));

  const PATH = ['usual', 'own'].map((folder) => path.join(homedir, folder)).join(':');
  shell.resolve({ environment: { PATH }, complete: true, source: 'shell-environment' });
  expect(foundIn((await first).results)).toEqual(['codex', 'opencode']);
  install('own', 'claude');
  // The order is that of the list of ids, not of installation, so `claude` comes before
  // `opencode`.
  expect(foundIn((await scanner.discover(false)).results)).toEqual(['codex', 'claude', 'opencode']);
});

function foundIn(results: readonly LocalAgentInstallationResult[]) {
  return results.filter(({ status }) => status === 'found').map(({ agentId }) => agentId);
}
