/*
 * Tries the resolver on real files in a test folder: which program wins, which reason is given
 * when none does, and whether a replaced file is noticed. setUp makes a resolver with two folders
 * on its search path; install puts scripts below the home folder, and find reduces an observation
 * to one short string to compare. Order matters within a test, since each install changes what the
 * next find sees. The table at the end only compares candidate paths and installs nothing.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { makeTestFolder } from '../../test-folder.ts';
import { LOCAL_AGENT_INSTALLATIONS } from './agent-installations.ts';
import { assertExecutableIdentity, createLocalAgentExecutableResolver } from './executable-resolver.ts';

/**
 * Neither folder of the search path is made here. A folder comes into being with the first install
 * into it, so a test may put a link in its place.
 */
function setUp(variables: Readonly<Record<string, string>> = {}) {
  const homedir = makeTestFolder();
  // Joined by a colon, because the port below says linux and the resolver then splits by the POSIX
  // delimiter, whatever system runs the test.
  const PATH = ['first', 'second'].map((folder) => path.join(homedir, folder)).join(':');
  const environment = { PATH, ...variables };
  const snapshot = { environment, complete: true, source: 'shell-environment' } as const;
  // The resolver asks this about the folder of the real file, after links are followed, so
  // project/bin counts even when it is reached by another name.
  const isProjectFolder = (folder: string) => folder.startsWith(path.join(homedir, 'project'));
  const read = async () => snapshot;
  const port = { nodePlatform: 'linux', homedir, captureEnvironment: read, recallEnvironment: read };
  const resolver = createLocalAgentExecutableResolver(port, isProjectFolder);

  function install(file: string, content = '#!/bin/sh\ntouch started'): string {
    const program = path.join(homedir, file);
    mkdirSync(path.dirname(program), { recursive: true });
    writeFileSync(program, content);
    // The resolver asks for the right to execute, so a script without this bit would be passed
    // over as permission-denied.
    chmodSync(program, 0o755);
    return program;
  }
  // A found program comes back as its path below the home folder, a failure as its reason. With
  // complete false the variables stay the same and only the claim that they are the user's own is
  // withdrawn.
  async function find(id: LocalAgentInstallationId, complete = true) {
    const found = await resolver.resolve(id, complete ? snapshot : { ...snapshot, ...INHERITED });
    if (found.status === 'found') return path.relative(homedir, found.executable.executablePath);
    return found.status === 'failed' ? found.reasonCode : found.status;
  }
  return { homedir, resolver, snapshot, install, find };
}
/**
 * Stands below setUp but is read only when find runs, and by then the whole module has been
 * evaluated.
 */
const INHERITED = {
  complete: false,
  source: 'inherited-environment',
  reasonCode: 'environment-unavailable',
} as const;

test('the search path decides, then the places of the installers', async () => {
  const { install, find } = setUp();
  expect(await find('claude')).toBe('not-found');
  expect(await find('claude', false)).toBe('environment-unavailable');
  install('.local/bin/claude');
  expect(await find('claude', false)).toBe('.local/bin/claude');
  install('second/claude');
  expect(await find('claude')).toBe('second/claude');
  // This one comes first on the search path. Its failed access check is only remembered as a
  // failure, and the search goes on to second/claude, which is then returned.
  chmodSync(install('first/claude'), 0o644); // it cannot be run
  expect(await find('claude')).toBe('second/claude');
});

test('a program that the user has named is never replaced by another one', async () => {
  // Both named paths fail in different ways: the absolute one is looked up and is missing, the
  // relative one is refused before the disk is asked. Either ends the search at once, so the
  // programs installed in first are not considered.
  const { install, find } = setUp({ CLAUDE_CODE_PATH: '/missing/claude', CODEX_PATH: 'relative/codex' });
  install('first/claude');
  install('first/codex');
  expect(await find('claude')).toBe('configured-path-not-found');
  expect(await find('codex')).toBe('configured-invalid-configuration');
});

test('a name that others have too needs evidence', async () => {
  const { homedir, install, find } = setUp();
  install('first/agent');
  install('first/cursor');
  install('first/pi', 'prints 3.14');
  // The files exist and can be run, so the search fails for want of evidence alone. The first such
  // failure is kept and returned once no other candidate fits.
  expect(await Promise.all([find('cursor'), find('pi')])).toEqual(['identity-mismatch', 'identity-mismatch']);
  install('first/agent', '#!/bin/sh\nexport CURSOR_INVOKED_AS="$0"');
  // The package file lies one folder above dist, so the evidence is found only by climbing from
  // the real file.
  const program = install('lib/node_modules/somewhere/dist/cli.js');
  install('lib/node_modules/somewhere/package.json', '{"name":"@earendil-works/pi-coding-agent"}');
  mkdirSync(path.join(homedir, 'second'));
  // The name pi on the link makes it ambiguous, while the evidence is read at its target. The
  // earlier first/pi still fails, and the answer names the link, not cli.js.
  symlinkSync(program, path.join(homedir, 'second/pi'));
  expect(await Promise.all([find('cursor'), find('pi')])).toEqual(['first/agent', 'second/pi']);
});

test('a program of an open project does not count, and one that was replaced does not start', async () => {
  const { homedir, install, find, resolver, snapshot } = setUp();
  install('project/bin/codex');
  // By its path first/codex lies outside the project; only the real path shows where it belongs.
  // It is treated as absent, hence not-found and not a failure.
  symlinkSync(path.join(homedir, 'project/bin'), path.join(homedir, 'first'));
  expect(await find('codex')).toBe('not-found');
  install('second/codex');
  const found = await resolver.resolve('codex', snapshot);
  if (found.status !== 'found') throw new Error('It was not found.');
  await assertExecutableIdentity(found.executable);
  // The new file has the same content and size, but it was made while the old one still existed,
  // so its inode number differs and the fingerprint with it.
  renameSync(install('other'), path.join(homedir, 'second/codex'));
  await expect(assertExecutableIdentity(found.executable)).rejects.toThrow('changed identity');
});

test('an agent is run by the programs of the user, not by those of the folder in which it works', async () => {
  const { homedir, install, resolver, snapshot } = setUp();
  install('first/codex', '#!/usr/bin/env runner');
  install('second/runner', '#!/bin/sh\necho ours');
  install('work/bin/runner', '#!/bin/sh\necho theirs');
  // The relative entry stands first. If it reached the started program, env would look for runner
  // in work/bin before the user's own folders.
  const PATH = `./bin:${snapshot.environment.PATH}`;
  const found = await resolver.resolve('codex', { ...snapshot, environment: { PATH } });
  if (found.status !== 'found') throw new Error('It was not found.');
  const { executablePath, environment: env } = found.executable;
  // The environment must be the one that came with the find. With the PATH given above, this
  // working folder would make the script print theirs.
  expect(execFileSync(executablePath, { cwd: path.join(homedir, 'work'), env }).toString()).toBe('ours\n');
});

test.each([
  ['codex', 'win32', { LOCALAPPDATA: 'C:\\Data' }, 'C:\\Data\\Programs\\OpenAI\\Codex\\bin\\codex.exe'],
  ['codex', 'darwin', {}, '/home/.marrovek/agent-runtimes/codex/current/codex'],
  ['pi', 'linux', { PI_MANAGED_INSTALL_ROOT: '/opt/pi/versions' }, '/opt/pi/bin/pi'],
  [
    'workbuddy-international',
    'darwin',
    {},
    '/home/Applications/WorkBuddy AI.app/Contents/Resources/app.asar.unpacked/cli/bin/codebuddy',
  ],
  [
    'workbuddy-international',
    'linux',
    { CODEBUDDY_INTERNET_ENVIRONMENT: ' PUBLIC ', CODEBUDDY_CODE_PATH: '/a' },
    '/a',
  ],
] as const)('%s on %s may lie where %j says', (id, platform, env, expected) => {
  // The platform and the home folder are arguments, so Windows and macOS rows can be checked on
  // one machine. Other places may be listed beside the expected one.
  const places = LOCAL_AGENT_INSTALLATIONS[id].candidatePaths({ env, homedir: '/home', platform });
  expect(places.map((place) => place.path)).toContain(expected);
});
