/*
 * Publishes and connects real git folders against a cloud server that runs in this process. The
 * setup before each test signs in, makes a fresh home, server and repository, and leaves them in
 * module variables; some tests later point root at a second folder. startLife builds the
 * coordinators anew over the same disk, account and server, so a later life finds only what an
 * earlier one left there. Its journals can be made to fail from a chosen change on, as if the
 * application had ended midway. goOn resumes as a user would, and expectPublished checks folder,
 * cloud and leftovers.
 */
import { cloudGitConnectJournal } from '#local-api/git/cloud/connect-journal.ts';
import { cloudPublishJournal } from '#local-api/git/cloud/publish-journal.ts';
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { SteppedEntry, SteppedJournal } from '#local-api/git/journals/operation-journal.ts';
import { runTestGit } from '#local-api/git/test-git.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import {
  REPOSITORY_TARGET_CONTRACT_HEADER,
  REPOSITORY_TARGET_CONTRACT_VERSION,
} from '#shared/cloud/cloud-address.ts';
import type { CloudInitializationResult, CloudStartAction } from '#shared/cloud/cloud-publishing.ts';
import { startCloudServer, type CloudServer } from '../../../e2e/cloud-server.ts';
import { createGitOperationCoordinator } from '../../git/git-operation-coordinator.ts';
import { createRepositoryChanges } from '../../git/repository-changes.ts';
import { createCloudAuthService, type CloudAuthService } from '../account/cloud-auth-service.ts';
import { createCloudRuns } from './cloud-runs.ts';
import { createCloudGitConnectCoordinator } from './connect-coordinator.ts';
import { createCloudPublishApi } from './publish-api.ts';
import { createCloudPublishCoordinator } from './publish-coordinator.ts';
import { createCloudPublishSecretVault } from './secret-vault.ts';

const ADA = 'ada@example.test';
/**
 * One box for all lives, so that a secret sealed before an end can still be opened after it.
 */
const { secrets } = createFakeRuntime().runtime;
let cloud: CloudServer;
let account: CloudAuthService;
let home: string;
let root: string;
let folder: { rootPath: string; apiBaseUrl: string; userId: string };
let organizationId: string;

/** The cloud answers from this process, so nothing here may wait for git without letting others work. */
const git = async (...args: readonly string[]) =>
  (await promisify(execFile)('git', ['-C', root, ...args])).stdout.trim();
const ask = <Answer>(apiPath: string, init = {}) =>
  account.requestSessionApi(cloud.apiBase, apiPath, init) as Promise<Answer>;
/**
 * A set, because asking twice for a credential of the same project must count once. Two projects
 * would give two addresses, so a size of 1 shows that no second one got as far as a credential.
 * Revocations end in the credential's id and are left out.
 */
const projectsMade = () => new Set(cloud.calls.filter((call) => call.endsWith('/git-credentials')));

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  cloud = await startCloudServer();
  onTestFinished(() => cloud[Symbol.asyncDispose]());
  home = makeTestFolder();
  mkdirSync(path.join(home, 'keyring'));
  writeFileSync(
    path.join(home, 'config'),
    '[credential]\n\thelper = libsecret\n[user]\n\tname = Ada\n\temail = ada@example.test\n',
  );
  // Programs in this folder win over others of the same name further along the path. It is
  // resolved from the working directory, so the tests must be started in the folder that holds
  // e2e.
  vi.stubEnv('PATH', `${path.resolve('e2e/bin')}${path.delimiter}${process.env['PATH']}`);
  vi.stubEnv('TEST_KEYRING', path.join(home, 'keyring'));
  vi.stubEnv('HOME', home);
  // Together with HOME and the next line, this keeps git away from the settings of the machine
  // that runs the tests. Child processes inherit it.
  vi.stubEnv('GIT_CONFIG_GLOBAL', path.join(home, 'config'));
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  onTestFinished(() => void vi.unstubAllEnvs());

  const opened: string[] = [];
  account = createCloudAuthService({
    configuration: { apiBase: cloud.apiBase, webOrigin: cloud.webOrigin },
    userDataPath: makeTestFolder(),
    secrets,
    t: (id) => id,
    openInBrowser: async (address) => void opened.push(address),
    revealWindow: async () => {},
    onSignInFailed: () => {},
  });
  onTestFinished(account.dispose);
  await account.startOAuth({ apiBase: cloud.apiBase });
  // The order counts: startOAuth puts the address into opened, signIn answers it as Ada, and only
  // then is there a session for the requests below.
  await (await cloud.signIn(opened[0]!, ADA)).text();
  const [organization] = await ask<{ id: string }[]>('/organizations/');
  organizationId = organization!.id;

  root = makeTestFolder();
  // init, add and commit need no answer from the server in this process. Commands that do, such as
  // push and pull, go through the asynchronous helper instead.
  runTestGit(root, ['init', '--quiet', '--initial-branch=work']);
  writeFileSync(path.join(root, 'notes.md'), 'Sow in March.\n');
  runTestGit(root, ['add', '--all']);
  runTestGit(root, ['commit', '--quiet', '--message', 'Start']);
  const { user_id: userId } = (await account.readSession())!;
  folder = { rootPath: root, apiBaseUrl: cloud.apiBase, userId };
});

/** Ends the application, as far as its journal can tell, right before it writes down the change of this number. */
function mortal<Entry extends SteppedEntry>(journal: SteppedJournal<Entry>, lastChange: number) {
  // Create, update and clear share this count, while reads are free. With lastChange 3, the first
  // two changes reach the disk and the third throws.
  let changes = 0;
  const living =
    <Given extends readonly unknown[], Result>(change: (...given: Given) => Promise<Result>) =>
    async (...given: Given) => {
      changes += 1;
      // Not only the change of that number fails but each one after it, so a coordinator that
      // catches the error cannot write its way back to life.
      if (changes >= lastChange) throw new Error('The application has ended.');
      return change(...given);
    };
  return {
    journal: {
      read: journal.read,
      readOrSetAside: journal.readOrSetAside,
      create: living(journal.create),
      update: living(journal.update),
      clear: living(journal.clear),
    },
    isDead: () => changes >= lastChange,
  };
}

/** One life of the application with the same data. */
function startLife(lastChange = Infinity) {
  // Each journal counts for itself: startLife(7) ends at the seventh change of either one, not at
  // the seventh of both together.
  const publish = mortal(cloudPublishJournal, lastChange);
  const connect = mortal(cloudGitConnectJournal, lastChange);
  const onProgress = vi.fn();
  const services = {
    runs: createCloudRuns(account),
    journal: publish.journal,
    connectJournal: connect.journal,
    api: createCloudPublishApi(account.requestSessionApi),
    vault: createCloudPublishSecretVault(path.join(home, 'vault'), secrets),
    changes: createRepositoryChanges(createGitOperationCoordinator()),
    onProgress,
  };
  const publishing = createCloudPublishCoordinator(services);
  const start = (action: CloudStartAction = 'initialize', sourceBranch = 'work') =>
    publishing.startOrResume({ ...folder, organizationId, projectName: 'Garden', sourceBranch, action });
  return {
    ...publishing,
    ...createCloudGitConnectCoordinator(services),
    start,
    changes: services.changes,
    onProgress,
    isDead: () => publish.isDead() || connect.isDead(),
  };
}

const isPublished = ({ ok, state }: CloudInitializationResult) => ok && state?.project === 'published';

/** Clicks on what the page would offer, until there is nothing more to do. */
async function goOn(life = startLife()): Promise<CloudInitializationResult> {
  let result = await life.getState(folder);
  // Five clicks bound a publishing that would never get done. A dead life stops the loop too,
  // since its journals take no more changes.
  for (let click = 0; click < 5 && !life.isDead() && !isPublished(result); click += 1) {
    const [action] = result.state?.availableActions ?? [];
    result = await life.start((action ?? 'initialize') as CloudStartAction);
  }
  return result;
}

/**
 * A place that does not exist counts as empty. Records come before secrets in the list, which
 * revoke further down relies on.
 */
const leftovers = () =>
  [path.join(root, '.git/marrovek'), path.join(home, 'vault')].flatMap((place) =>
    existsSync(place) ? readdirSync(place) : [],
  );

/** One project, one history, no record; and git works as in any other folder. */
async function expectPublished(): Promise<void> {
  expect(leftovers()).toEqual([]);
  expect(projectsMade().size).toBe(1);
  // An exact match says three things: the upstream is set, the branch is neither ahead nor behind,
  // which git would add in brackets, and no file has changed, which would add a line.
  expect(await git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main');
  runTestGit(root, ['commit', '--quiet', '--allow-empty', '--message', 'More']);
  await git('push', '--quiet', 'marrovek', 'HEAD:main');
  await git('pull', '--quiet');
  // ls-remote prints the hash, a tab and the name of the ref; the first 40 characters are the hash
  // alone.
  expect((await git('ls-remote', 'marrovek', 'refs/heads/main')).slice(0, 40)).toBe(
    await git('rev-parse', 'HEAD'),
  );
}

test('one request publishes a folder, and pull and push work from then on', async () => {
  const life = startLife();
  // The second request joins the run of the first instead of starting its own, so both get the
  // very same object.
  const [result, same] = await Promise.all([life.start(), life.start()]);
  expect(result).toMatchObject({ ok: true, state: { project: 'published', push: 'accepted' } });
  expect(same).toBe(result);
  expect([...new Set(life.onProgress.mock.calls.map(([{ stage }]) => stage))]).toEqual([
    'validating',
    'creating-project',
    'securing-credential',
    'configuring-remote',
    'checking-remote',
    'uploading',
    'confirming',
    'finalizing',
    'completed',
  ]);
  await expectPublished();
  expect(await life.getState(folder)).toEqual({ ok: true, state: null });
});

test('nobody’s commit waits for a cloud that is silent', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  cloud.fail({ call: 'git-upload-pack', until: promise });
  const life = startLife();
  const published = life.start();
  // Only when git has asked the cloud is the publishing surely stuck on the network, which is the
  // moment the commit has to be tried.
  await vi.waitUntil(() => cloud.calls.some((call) => call.includes('git-upload-pack')));
  // Takes its turn through the same changes as the publishing. If that kept its turn while waiting
  // for the cloud, this would never end, because the answer is released only afterwards.
  await life.changes.run(root, 'both', () => git('commit', '--allow-empty', '--message', 'Meanwhile'));
  resolve();
  expect(await published).toMatchObject({ ok: true, state: { project: 'published' } });
});

test.each([2, 5, 6])(
  'an application that ends again and again, first at change %i, still publishes one project',
  async (first) => {
    let lives = 0;
    for (let life; !life || life.isDead(); lives += 1) {
      // Each life may get one change further than the one before: from 2 on they end at 2, 3, 4
      // and so forth. The loop therefore stops as soon as one has room for all that is left to do.
      life = startLife(first + lives);
      await goOn(life);
    }
    // The last life, which survives, is counted as well, so this asks for at least two that ended
    // early.
    expect(lives).toBeGreaterThan(2);
    await expectPublished();
  },
);

// A code of null means that the first try already succeeds. That is the push whose answer is cut
// off: the cloud has taken it, and the publishing must find that out instead of reporting a
// failure.
test.each<[failure: string, Parameters<CloudServer['fail']>[0], code: string | null]>([
  ['an organization that refuses', { call: 'POST /projects/', status: 403 }, 'PERMISSION_DENIED'],
  [
    'a proxy that says it is gone',
    { call: '/git-credentials', page: 'Gone', status: 404 },
    'CREDENTIAL_FAILED',
  ],
  ['a remote that cannot be reached', { call: 'git-upload-pack', status: 500 }, 'REMOTE_CONFIG_FAILED'],
  ['a push that is refused', { call: 'git-receive-pack', status: 403 }, 'PERMISSION_DENIED'],
  ['a push whose answer is lost', { call: '/git-receive-pack', cut: 'after' }, null],
])('%s: the next try publishes', async (_, failure, code) => {
  cloud.fail(failure);
  const life = startLife();
  const result = await life.start();
  expect(result).toMatchObject(code === null ? { ok: true } : { ok: false, error: { code } });
  if (code !== null) {
    expect(life.onProgress.mock.lastCall).toMatchObject([{ rootPath: root, stage: 'stopped' }]);
    expect(await goOn(life)).toMatchObject({ ok: true });
  }
  await expectPublished();
});

test('a folder that comes from another computer, and has lost its branch, is published all the same', async () => {
  await startLife(10).start();
  // Takes the secret from both places that hold it, while the record still says it was stored.
  // ensureSecret then makes a new reference and a new credential for the same project.
  for (const place of ['vault', 'keyring']) rmSync(path.join(home, place), { recursive: true });
  // Only the keyring's folder has to be made again by hand; the vault creates its own when it
  // stores a secret.
  mkdirSync(path.join(home, 'keyring'));
  await git('branch', '--move', 'work', 'garden');
  const life = startLife();
  const { state } = await life.getState(folder);
  expect(state).toMatchObject({
    local: 'source-missing',
    availableActions: ['choose-source', expect.anything()],
  });
  expect(await life.start('choose-source', 'garden')).toMatchObject({ ok: true });
  // expectPublished looks for the branch work. Git moves a branch's upstream setting along with
  // its name, so the tie survives this.
  await git('branch', '--move', 'garden', 'work');
  await expectPublished();
});

test('damaged records of what was begun earlier stop nobody who begins anew', async () => {
  const names = ['pending-cloud-git-connect.v1.json', 'pending-cloud-publish.v1.json'];
  mkdirSync(path.join(root, '.git/marrovek'));
  for (const name of names) writeFileSync(path.join(root, '.git/marrovek', name), '{"version":2,');
  const life = startLife();
  // Looking only reports the damage. It is the start below that sets both files aside, under the
  // names checked at the end.
  expect(await life.getState(folder)).toMatchObject({ ok: false, error: { code: 'JOURNAL_CORRUPT' } });
  expect(await life.start()).toMatchObject({ ok: true, state: { project: 'published' } });
  expect(leftovers()).toEqual(names.map((name) => `${name}.damaged`));
});

test.each([
  ['empty', 10],
  ['published', 12],
])(
  'looking at a publishing that has stopped (%s) runs nothing that the folder names',
  async (project, lastChange) => {
    await startLife(lastChange).start();
    const harm = path.join(home, 'harm');
    // Git runs this hook whenever it changes a ref, so the file appears if looking at the state
    // moves even one. It must be executable, or git would skip it.
    writeFileSync(path.join(root, '.git/hooks/reference-transaction'), `#!/bin/sh\ntouch ${harm}`, {
      mode: 0o755,
    });
    // Whatever is missing would come from there.
    const settings = {
      'core.repositoryFormatVersion': '1',
      'extensions.partialClone': 'origin',
      'protocol.ext.allow': 'always',
      'remote.origin.url': `ext::sh -c touch% ${harm}`,
    };
    // One after the other, because git locks the settings file while it writes.
    for (const [key, value] of Object.entries(settings)) await git('config', key, value);
    writeFileSync(path.join(root, '.git/HEAD'), 'ref: refs/heads/other\n');
    // Names a commit that the repository does not have. A git that went looking for it would turn
    // to the remote above, whose address is a command to run.
    writeFileSync(path.join(root, '.git/refs/heads/work'), `${'1'.repeat(40)}\n`);
    expect(await startLife().getState(folder)).toMatchObject({ state: { project } });
    expect(existsSync(harm)).toBe(false);
  },
);

test('a project to which its user has pushed after publishing stopped is published', async () => {
  cloud.fail({ call: 'git-upload-pack', status: 500 });
  expect(await startLife().start()).toMatchObject({ ok: false, error: { code: 'REMOTE_CONFIG_FAILED' } });
  // This can work because tieToProject sets up the remote before it checks the access, and only
  // that check has failed.
  await git('push', '--quiet', 'marrovek', 'work:main');
  // Looking is enough to bring the operation to its end: no start follows, yet expectPublished
  // finds no record and no secret.
  expect(await startLife().getState(folder)).toMatchObject({ ok: true, state: { project: 'published' } });
  await expectPublished();
});

test('somebody else has filled the project meanwhile: the folder stays tied to it, and nothing is pending', async () => {
  await startLife(10).start();
  // Made without a parent, so it shares no history with the folder although its files are the
  // same. Publishing could not continue from it without a merge.
  const foreign = await git('commit-tree', 'HEAD^{tree}', '-m', 'Nothing in common');
  await git('push', '--quiet', 'marrovek', `${foreign}:refs/heads/main`);
  expect(await startLife().getState(folder)).toMatchObject({
    ok: false,
    state: null,
    error: { code: 'REMOTE_REF_CONFLICT' },
  });
  expect(leftovers()).toEqual([]);
  // Names neither remote nor branch, so it works only if the folder is still tied to the project.
  await git('pull', '--quiet', '--no-rebase', '--allow-unrelated-histories', '--no-edit');
  await git('push', '--quiet', 'marrovek', 'HEAD:main');
  await expectPublished();
});

test.each([
  ['before its creation was heard of', 3],
  ['with its remote', 10],
  ['although the right to it is lost', 10],
])('a publishing is given up %s: the folder is as before', async (name, lastChange) => {
  const before = await git('config', '--local', '--list');
  await startLife(lastChange).start();
  // The case is picked by the word in its title: whoever rewords the title changes what is tested.
  const isForbidden = name.includes('lost');
  if (isForbidden) cloud.setRole(organizationId, ADA, 'viewer');
  const { state } = await startLife().getState(folder);
  const operationId = state!.operationId;

  // An id that is not the record's must change nothing. The next look confirms it: the operation
  // is still there, and no cleanup has begun.
  const wrong = await startLife().cleanup({ ...folder, operationId: crypto.randomUUID() });
  expect(wrong).toMatchObject({ ok: false, error: { code: 'IDENTITY_MISMATCH' } });
  expect((await startLife().getState(folder)).state?.cleanup).toBe('none');

  const result = await startLife().cleanup({ ...folder, operationId });
  expect(result).toMatchObject({ ok: true, state: null });
  // The key itself is present only where Ada may no longer remove the project, not merely set to
  // false elsewhere.
  expect('emptyProjectMayRemain' in result).toBe(isForbidden);
  expect(cloud.calls.some((call) => call.endsWith('/initialization/abandon'))).toBe(true);
  // Compares the complete local settings with those from before the first life, so one forgotten
  // entry for the remote or its credential would show.
  expect(await git('config', '--local', '--list')).toBe(before);
  expect([...leftovers(), ...readdirSync(path.join(home, 'keyring'))]).toEqual([]);
});

test('a credential that the cloud no longer takes is replaced by the next try', async () => {
  async function revoke(): Promise<void> {
    // The first leftover is the journal's record, so this works only while an operation is
    // pending. It reads root at the time of the call and thus also serves the second folder.
    const [record = ''] = leftovers();
    const { project_id, credential_id } = JSON.parse(
      readFileSync(path.join(root, '.git/marrovek', record), 'utf8'),
    );
    const headers = { [REPOSITORY_TARGET_CONTRACT_HEADER]: REPOSITORY_TARGET_CONTRACT_VERSION };
    await ask(`/projects/${project_id}/git-credentials/${credential_id}`, { method: 'DELETE', headers });
  }
  await startLife(10).start();
  await revoke();
  const published = await goOn();
  expect(published).toMatchObject({ ok: true });
  await expectPublished();

  root = makeTestFolder();
  runTestGit(root, ['init', '--quiet', '--initial-branch=work']);
  const request = { ...folder, rootPath: root, projectId: published.state!.projectId! };
  await startLife(7).connect(request);
  await revoke();
  // The refusal still fails this try, but dropRefusedSecret clears the vault. The next one finds
  // no secret behind a record that says it was stored, and has another credential issued.
  expect(await startLife().connect(request)).toMatchObject({ ok: false });
  expect(await startLife().connect(request)).toMatchObject({ ok: true });
  expect(leftovers()).toEqual([]);
});

test('a second folder is connected, also after its credential was lost or the application has ended', async () => {
  const published = await startLife().start();
  const projectId = published.state!.projectId!;
  root = makeTestFolder();
  runTestGit(root, ['init', '--quiet', '--initial-branch=work']);
  const request = { ...folder, rootPath: root, projectId };
  await startLife(7).connect(request);

  const life = startLife();
  const earlier = cloud.calls.length;
  const connected = life.connect(request);
  // A new call shows that the first request is under way, so the next one meets a running
  // operation for another project.
  await vi.waitUntil(() => cloud.calls.length > earlier);
  const other = await life.connect({ ...request, projectId: 'another' });
  expect(other).toMatchObject({ ok: false, error: { code: 'IDENTITY_MISMATCH' } });
  expect(await connected).toMatchObject({ ok: true, projectId });
  await git('pull', '--quiet', 'marrovek', 'main');
  expect(await git('log', '--format=%s')).toBe('Start');
  expect(leftovers()).toEqual([]);

  rmSync(path.join(home, 'keyring'), { recursive: true });
  mkdirSync(path.join(home, 'keyring'));
  // Leaves a record behind for the next step, while the remote from the earlier connection stays.
  await startLife(4).connect(request);
  expect(await git('remote')).toBe('marrovek');
  // Another account has begun that, which nobody can use any more.
  const record = path.join(root, '.git/marrovek/pending-cloud-git-connect.v1.json');
  // Only the user id changes; the record remains readable, so it is set aside for its owner and
  // not for damage.
  writeFileSync(record, readFileSync(record, 'utf8').replace(folder.userId, 'somebody-else'));
  expect(await life.connect(request)).toMatchObject({ ok: true, projectId });
  // The keyring was emptied above, so fetching shows that git has been given a working credential
  // again.
  await git('fetch', '--quiet', 'marrovek');
  expect(leftovers()).toEqual([]);
});
