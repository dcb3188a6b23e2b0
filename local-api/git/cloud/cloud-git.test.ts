/*
 * Exercises publishing to the cloud from end to end: real git commands work on a temporary
 * repository against a cloud server that runs in this process, with a folder as the keyring. The
 * setup before each test makes a repository with one commit, then a project and a credential
 * through the server's API, and leaves the results in the shared `operation` and `secret`.
 * `publish` configures the remote, pushes and sets the upstream; the tests disturb it with failing
 * answers, a wrapped git, killed processes and competing commits.
 */
import { execFile, execFileSync, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startCloudServer, type CloudServer } from '../../../e2e/cloud-server.ts';
import { makeTestFolder } from '../../test-folder.ts';
import { CLOUD_GIT_CREDENTIAL_PREFIX } from '../hide-credentials.ts';
import { runTestGit } from '../test-git.ts';
import { withCloudGitLease } from './cloud-git-lease.ts';
import { configureCloudRemote, followCloudMain, type CloudRemoteOperation } from './cloud-remote.ts';
import { pushExpectedCommit } from './first-push.ts';
import { prepareManagedCredential } from './managed-credential.ts';
import { removeWorkspaceGitRemote } from './remove-git-remote.ts';

let cloud: CloudServer;
/**
 * Holds the global git configuration, the keyring folder and, after `wrapGit`, a `bin` folder.
 */
let home: string;
let root: string;
let secret: string;
let operation: CloudRemoteOperation;
/**
 * Blocks this process until git has ended, so it serves local commands only; whatever talks to the
 * cloud goes through `runGit`.
 */
const git = (...args: readonly string[]) => runTestGit(root, args);
const head = () => git('rev-parse', 'HEAD');
/** The cloud answers from this process, so nothing here may wait for git without letting others work. */
const runGit = async (...args: readonly string[]) =>
  (await promisify(execFile)('git', ['-C', root, ...args])).stdout.trim();
/**
 * A line of ls-remote begins with the commit id, which has 40 digits in a SHA-1 repository.
 * Without a main branch the result is an empty string.
 */
const cloudMain = async () =>
  (await runGit('ls-remote', operation.canonical_remote_url, 'refs/heads/main')).slice(0, 40);
/** What the keyring of the test holds. */
const keyring = () => readdirSync(path.join(home, 'keyring'));
/** The repository's own settings, without the time and the name of the one who has made them. */
const settings = () => git('config', '--local', '--list').split('\n').toSorted();

beforeEach(async () => {
  cloud = await startCloudServer();
  onTestFinished(() => cloud[Symbol.asyncDispose]());
  home = makeTestFolder();
  mkdirSync(path.join(home, 'keyring'));
  writeFileSync(path.join(home, 'config'), '[credential]\n\thelper = store\n\thelper = libsecret\n');
  // The folder is resolved against the working directory, so the tests depend on where they are
  // started. Being first on the PATH, its programs win over installed ones of the same name.
  vi.stubEnv('PATH', `${path.resolve('e2e/bin')}${path.delimiter}${process.env['PATH']}`);
  vi.stubEnv('TEST_KEYRING', path.join(home, 'keyring'));
  // Without this and the next two settings, helpers and address rules from the machine's own git
  // configuration would take part in the tests.
  vi.stubEnv('HOME', home);
  vi.stubEnv('GIT_CONFIG_GLOBAL', path.join(home, 'config'));
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  onTestFinished(() => void vi.unstubAllEnvs());

  root = makeTestFolder();
  git('init', '--quiet', '--initial-branch=work');
  // Random bytes do not compress, so the upload stays near a megabyte and a cut after 100,000
  // bytes falls in the middle of it.
  writeFileSync(path.join(root, 'picture.png'), randomBytes(1_000_000));
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Start');
  // Has to come last, because the credential snapshot is prepared from the repository in `root`.
  await createProject();
});

/** A project on the cloud with a credential for it, and what the journal of the application knows then. */
async function createProject(): Promise<void> {
  // Empty during the sign-in; `call` reads it anew for each request, so those after the exchange
  // carry the access token.
  let token = '';
  async function call(apiPath: string, body: object): Promise<Record<string, string & { url: string }>> {
    const headers = {
      'content-type': 'application/json',
      'x-marrovek-repository-contract': '2',
      authorization: `Bearer ${token}`,
    };
    const answer = await fetch(cloud.apiBase + apiPath, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
    });
    return ((await answer.json()) as { data: Record<string, string & { url: string }> }).data;
  }
  // PKCE demands at least 43 characters. The start call sends only the SHA-256 digest of the
  // verifier, and the exchange proves knowledge of the verifier itself.
  const verifier = 'a'.repeat(43);
  const digest = Buffer.from(await crypto.subtle.digest('SHA-256', Buffer.from(verifier))).toString(
    'base64url',
  );
  const redirect = `${cloud.webOrigin}/auth/callback`;
  const started = await call('/auth/desktop/start', {
    callback_url: redirect,
    code_challenge: digest,
    code_challenge_method: 'S256',
  });
  const { searchParams } = new URL((await cloud.signIn(started['login_url']!, 'ada@example.test')).url);
  const session = await call('/auth/desktop/exchange', {
    ...Object.fromEntries(searchParams),
    redirect_uri: redirect,
    code_verifier: verifier,
  });
  token = session['access_token']!;
  // Fetched directly, since `call` can only post.
  const organizations = await fetch(`${cloud.apiBase}/organizations/`, {
    headers: { authorization: `Bearer ${token}` },
  });
  const [{ id: org_id }] = ((await organizations.json()) as { data: [{ id: string }] }).data;
  const project = await call('/projects/', { org_id, name: 'Garden' });
  // The credential is made here and registered with the cloud, not handed out by it. The 32 random
  // bytes become 43 characters after the prefix.
  secret = CLOUD_GIT_CREDENTIAL_PREFIX + randomBytes(32).toString('base64url');
  const target = { kind: 'project_root', project_id: project['id'] };
  const issued = await call(`/projects/${project['id']}/git-credentials`, {
    target,
    mode: 'rw',
    credential: secret,
  });
  const { url, username } = issued['remote'] as unknown as { url: string; username: string };
  // With `remote_add_intent` set, `configureCloudRemote` takes an existing remote with exactly
  // this address for its own, which is what lets `publish` run repeatedly.
  operation = {
    operation_id: crypto.randomUUID(),
    canonical_remote_url: url,
    credential_username: username,
    credential_config_snapshot: await prepareManagedCredential(root, url),
    remote_add_intent: true,
  };
}

/**
 * Returns the commit that the push reports as published. That need not be HEAD: if another machine
 * has gone on from it, the result is that machine's commit.
 */
async function publish(earlierCommits: readonly string[] = []): Promise<string> {
  await configureCloudRemote(root, operation, secret);
  const push = { ...operation, commit: head(), earlierCommits };
  const published = await pushExpectedCommit(root, push, secret, { confirmPatienceMs: 1 });
  await followCloudMain(root, 'work', published);
  return published;
}

const isPush = { call: '/git-receive-pack', skip: 1 }; // git first sends four bytes to see whether it may

// A null code means that the first try must succeed in spite of the failure. Otherwise its error
// must match the pattern, and a second try must succeed.
test.each<[failure: string, Parameters<CloudServer['fail']>[0], code: RegExp | null]>([
  // Git may have handed everything to the system by then.
  ['a cut in the middle of the upload', { ...isPush, cut: 100_000 }, /PUSH_FAILED|PUSH_UNCERTAIN/],
  ['a cut after the last byte', { ...isPush, cut: 'after' }, null],
  ['a login that is wrongly refused', { call: 'git-upload-pack', skip: 1, status: 401 }, null],
  ['a lost right', { ...isPush, status: 403 }, /PERMISSION_DENIED/],
])('%s: the project is published, at the latest by the next try', async (_, failure, code) => {
  cloud.fail(failure);
  // A rejection becomes a plain value, so `first` is either a commit id or the error.
  const first = await publish().catch((error: unknown) => error);
  if (code === null) expect(first).toBe(head());
  else expect(first).toMatchObject({ code: expect.stringMatching(code) });
  expect(String(first)).not.toContain(secret);
  // Nothing is cleaned up in between: this try meets the remote and the credential settings that
  // the first one left.
  if (code !== null) expect(await publish()).toBe(head());
  // Asks the server itself, as the returned id only shows what the client believes.
  expect(await cloudMain()).toBe(head());
});

test('a hook that refuses the push has refused it, whatever it says of connections', async () => {
  const hook = path.join(root, '.git/hooks/pre-push');
  // Git runs this hook before it uploads anything, so exit code 1 means that nothing was
  // published, even though the text reads like a network failure.
  writeFileSync(hook, '#!/bin/sh\necho "The page timed out." >&2\nexit 1\n');
  // Git ignores a hook that is not executable.
  chmodSync(hook, 0o755);
  await expect(publish()).rejects.toMatchObject({ code: 'PUSH_FAILED' });
});

/** Git as the application finds it; `then` runs after each command, whose arguments it has. */
function wrapGit(then: string): void {
  const folder = path.join(home, 'bin');
  // Throws if the folder exists, so a test can wrap git only once.
  mkdirSync(folder);
  // Looked up before the PATH changes; otherwise the wrapper would find and call itself without
  // end.
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
  // The exit code is saved first because the commands in `then` would overwrite `$?`. Callers thus
  // see the same outcome as without the wrapper.
  writeFileSync(path.join(folder, 'git'), `#!/bin/sh\n'${real}' "$@"; code=$?\n${then}\nexit $code\n`);
  chmodSync(path.join(folder, 'git'), 0o755);
  vi.stubEnv('PATH', `${folder}${path.delimiter}${process.env['PATH']}`);
}

test('pull and push work from then on; the credential is in the keyring alone, and gone once the folder is untied', async () => {
  git('remote', 'add', 'origin', 'https://example.org/garden.git');
  // Creates the remote-tracking branch without a fetch; setting the upstream on the next line
  // needs it to exist.
  git('update-ref', 'refs/remotes/origin/main', 'HEAD');
  git('branch', '--set-upstream-to=origin/main');
  git('config', '--add', `credential.${operation.canonical_remote_url}.helper`, 'store');
  // The helper setting just added for this address is missing from the snapshot of the setup, so a
  // new one is prepared.
  operation = {
    ...operation,
    credential_config_snapshot: await prepareManagedCredential(root, operation.canonical_remote_url),
  };
  const before = settings();
  const heard = path.join(home, 'heard');
  // Records the arguments and environment of each git command, where a secret passed in either way
  // would show up.
  wrapGit(`{ echo "$@"; env; } >> '${heard}'`);
  await publish();
  // No bracket follows the names, so the branch is neither ahead of the cloud nor behind it.
  expect(git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main');
  git('commit', '--quiet', '--allow-empty', '--message', 'More');
  await runGit('push', '--quiet', 'marrovek', 'HEAD:main'); // as in the user's terminal
  expect(keyring()).toHaveLength(1);
  // `heard` is a plain path while the glob yields directory entries, hence the two cases below.
  const written = [heard, ...globSync(path.join(root, '.git/**'), { withFileTypes: true })]
    .flatMap((entry) =>
      typeof entry === 'string' ? entry : entry.isFile() ? path.join(entry.parentPath, entry.name) : [],
    )
    .filter((file) => readFileSync(file).includes(secret));
  expect(written).toEqual([]);

  // Replaces the last part of the project's address, so "p1.git" would become "old.git" on the
  // same host. The name also has a slash and a letter outside ASCII.
  git('remote', 'add', 'früher/old', new URL('old.git', operation.canonical_remote_url).href);
  await removeWorkspaceGitRemote(root, 'früher/old');
  await removeWorkspaceGitRemote(root);
  // Covers the earlier upstream and the `store` helper for this address as well: both must be back
  // as they were before publishing.
  expect(settings()).toEqual(before);
  expect(keyring()).toEqual([]);
  expect(readdirSync(path.join(root, '.git/marrovek'))).toEqual([]);
  // Untying a folder whose remote is already gone must not fail.
  await removeWorkspaceGitRemote(root);
});

test.each([
  ['a setting', 'marrovekmanaged'],
  ['the credential', 'credential approve'],
  ['the remote', 'remote add'],
  ['the upload', 'push --progress'],
])('an application that ends right after %s leaves what the next one finishes', async (_, command) => {
  // The wrapper runs this once the matching git command has ended, so that command's work is done
  // and nothing after it. `$PPID` is the process that started git.
  wrapGit(`case "$*" in *'${command}'*) kill -9 $PPID;; esac`);
  const script = `
    import { configureCloudRemote } from '#local-api/git/cloud/cloud-remote.ts';
    import { pushExpectedCommit } from '#local-api/git/cloud/first-push.ts';
    const [root, operation, secret] = ${JSON.stringify([root, operation, secret])};
    await configureCloudRemote(root, operation, secret);
    await pushExpectedCommit(root, { ...operation, commit: '${head()}', earlierCommits: [] }, secret);`;
  // Runs as a process of its own, since the kill would otherwise hit the test runner and the cloud
  // server in it.
  const killed = spawn(process.execPath, ['--input-type=module', '--eval', script], { stdio: 'ignore' });
  // A script that ran to its end would give 0 and no signal, so this proves that the wrapper
  // struck.
  expect(await once(killed, 'exit')).toEqual([null, 'SIGKILL']);
  // Takes the place of the killing wrapper. It drops the first PATH entry, its own folder, and so
  // reaches the next git instead of itself.
  writeFileSync(path.join(home, 'bin/git'), `#!/bin/sh\nPATH="\${PATH#*:}" exec git "$@"\n`);
  // Leaves a remote with an address but no fetch rule, the state that `addRemote` completes.
  if (command === 'remote add') git('config', '--unset-all', 'remote.marrovek.fetch'); // it was written last
  // Git refuses to write the configuration while this lock file exists.
  writeFileSync(path.join(root, '.git/config.lock'), ''); // and the power went, too
  // Makes the lock years old, so that it cannot pass for one that a running git holds.
  execFileSync('touch', ['-d', '2001-01-01', path.join(root, '.git/config.lock')]);

  expect(await publish()).toBe(head());
  expect(git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main');
});

test('a second machine was faster: published if it went on from here, else a conflict that pull and push can settle', async () => {
  const first = await publish();
  git('commit', '--quiet', '--allow-empty', '--message', 'On top');
  await runGit('push', '--quiet', 'marrovek', 'HEAD:main');
  const onTop = head();
  // Puts this machine one commit behind the cloud, with a shared history.
  git('reset', '--quiet', '--hard', first);
  expect(await publish()).toBe(onTop);
  expect(git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main [behind 1]');

  // An orphan branch starts without a parent, so its commit shares no history with the cloud even
  // though the files are the same.
  git('checkout', '--quiet', '--orphan', 'other');
  git('commit', '--quiet', '--message', 'Nothing in common');
  await expect(publish()).rejects.toMatchObject({ code: 'REMOTE_REF_CONFLICT' });
  // HEAD is still unrelated, but the cloud's main descends from `first`. Naming that as an earlier
  // commit turns the conflict into a success that reports `onTop`.
  expect(await publish([first])).toBe(onTop);
});

test('a setting that leads the address elsewhere is no way to publish there', async () => {
  // Git swaps the start of each matching address. `git remote get-url` shows the swapped one, so
  // `inspectCloudRemote` sees where git would really connect, and that differs from the canonical
  // address.
  git(
    'config',
    'url.https://elsewhere.example/.insteadOf',
    new URL('/', operation.canonical_remote_url).href,
  );
  await expect(publish()).rejects.toMatchObject({ code: 'REMOTE_CONFLICT' });
});

test('a folder that another application publishes cannot be untied meanwhile', async () => {
  git('remote', 'add', 'marrovek', operation.canonical_remote_url);
  await withCloudGitLease(root, async () => {
    await expect(removeWorkspaceGitRemote(root)).rejects.toMatchObject({ code: 'PUBLISHING_ELSEWHERE' });
  });
  // The same call goes through once the callback has ended and the lease is released.
  await removeWorkspaceGitRemote(root);
  expect(git('remote')).toBe('');
});
