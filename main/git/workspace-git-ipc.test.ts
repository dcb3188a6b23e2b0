/*
 * Runs the Git request handlers against real repositories in temporary folders, with a fake
 * runtime that supplies the pages. Before each test a repository, the services and a page are made
 * anew. A test speaks to the handlers through ask, works on the repository without them through
 * git and write, and reads what was sent to the page through hear, which moves a shared position
 * forward. Some tests also call changes or watch directly, to hold a lock or to quit at a chosen
 * moment.
 */
import { execFile } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryPathBeside } from '#local-api/files/temporary-path.ts';
import { runTestGit } from '#local-api/git/test-git.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { openTestServer } from '#local-api/test-server.ts';
import type { FakePage } from '#runtime/fake/fake-page.ts';
import { createFakeRuntime, type FakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import type { GitSelectionDiff } from '#shared/git/git-bridge.ts';
import { createGitDiffResourceBroker } from './git-diff-resource-broker.ts';
import { createGitErrorDialog } from './git-error-dialog.ts';
import { createGitMetadataWatch, type GitMetadataWatch } from './git-metadata-watch.ts';
import { createGitOperationCoordinator } from './git-operation-coordinator.ts';
import { createRemoteNews } from './remote-news.ts';
import { createRepositoryChanges, type RepositoryChanges } from './repository-changes.ts';
import { registerWorkspaceGitIpcHandlers } from './workspace-git-ipc.ts';

let root: string;
let fake: FakeRuntime;
let page: FakePage;
/**
 * Position in page.received up to which messages have been read. It belongs to the current page,
 * so it goes back to 0 with each new one.
 */
let heard = 0;
let changes: RepositoryChanges;
let watch: GitMetadataWatch;

const git = (...args: readonly string[]) => runTestGit(root, args);
/** What the page has heard since the last call. */
const hear = () => {
  const news = page.received.slice(heard);
  heard = page.received.length;
  return news.map(({ payload }) => payload as { readonly reason?: string; readonly rootPath?: string });
};
/**
 * Takes the whole batch that has arrived but returns only its first message: the others of that
 * batch are gone for later calls.
 */
const hearNews = () => vi.waitUntil(() => hear()[0]);
const write = (name: string, text = name) => writeFileSync(path.join(root, name), text);
/**
 * What is given comes last, so a test can name another rootPath than the top of the repository.
 */
const ask = (request: string, given: Record<string, Wire> = {}) =>
  page.request(`workspace:git-${request}`, { rootPath: root, ...given });

beforeEach(async () => {
  root = makeTestFolder();
  git('init', '--quiet');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  fake = createFakeRuntime();
  // One coordinator for changes and news, as in startGit: otherwise a commit could not interrupt
  // an unasked fetch.
  const coordinator = createGitOperationCoordinator();
  changes = createRepositoryChanges(coordinator);
  watch = createGitMetadataWatch({ warn() {} });
  // Each path is authorized as it comes, so tests can use folders besides root. Texts are replaced
  // by their ids, which is why dialogs are later compared with ids.
  registerWorkspaceGitIpcHandlers(fake.runtime.requests, {
    authorizeWorkspaceRoot: async (_, rootPath) => rootPath as string,
    changes,
    resources: createGitDiffResourceBroker(),
    watch,
    showError: createGitErrorDialog(fake.runtime, (id) => id),
    news: createRemoteNews(path.join(makeTestFolder(), 'used.json'), coordinator),
  });
  page = await fake.openPage();
  heard = 0;
});
afterEach(() => {
  watch.closeAll();
});

test('no commit waits for news that nobody has asked for, from a remote that is silent', async () => {
  let isSilent = false;
  const asked = vi.fn((_: unknown, response: ServerResponse) => {
    if (!isSilent) response.writeHead(404).end();
  });
  git('remote', 'add', 'origin', `${await openTestServer(asked)}/notes.git`);
  // The fetch fails, and still it has to count as use of the remote: without that, fetchWhenDue
  // would return before it asks the server. It leaves no time in lastFetches, so the unasked fetch
  // below is due at once.
  await expect(ask('fetch')).rejects.toThrow('not found');
  isSilent = true;
  // Forgets the calls of the first fetch, or the wait below would end before the silent request
  // has arrived.
  asked.mockClear();
  const looking = ask('fetch-when-due');
  await vi.waitUntil(() => asked.mock.calls.length > 0);
  const start = performance.now();
  await ask('commit', { message: 'First', allowEmpty: true });
  expect(performance.now() - start).toBeLessThan(30_000); // half of git's patience
  // The interrupted fetch has to end without an error, since fetchWhenDue swallows what the
  // aborted command throws.
  await looking;
});

test('from a change to a commit, each answer shows what has become of the repository', async () => {
  write('notes.md', 'text');
  expect(await ask('status')).toMatchObject({ untrackedEntries: [{ path: 'notes.md' }] });
  expect(await ask('stage', { paths: ['notes.md'] })).toMatchObject({
    status: { stagedEntries: [{ path: 'notes.md' }], unstagedEntries: [] },
  });
  expect(await ask('file-diff', { path: 'notes.md', scope: 'staged' })).toMatchObject({
    files: [{ path: 'notes.md', additions: 1, revisionPair: null }],
  });
  expect(await ask('commit', { message: 'First' })).toMatchObject({
    status: { totalCommits: 1, entries: [] },
  });
  // The text 'true' does not pass for the boolean. Nothing is staged any more, so taking it for
  // true would make an empty commit instead of a refusal.
  await expect(ask('commit', { message: 'Second', allowEmpty: 'true' })).rejects.toThrow('Unable to commit');
});

test('a change that was made is no failure, even if nobody can say what has become of the repository', async () => {
  write('a');
  git('add', 'a');
  // Whoever reads the status next is refused.
  write('.gitattributes', '* filter=a=b\n');
  const config = path.join(root, '.git/config');
  // Git runs this hook when the commit already exists. Until then the filter named in
  // .gitattributes has no program, so the commit goes through, and only the read after it meets
  // the configured filter.
  write('.git/hooks/post-commit', `#!/bin/sh\nprintf '[filter "a=b"]\\n\\tclean = cat\\n' >>'${config}'\n`);
  runTestGit(root, ['update-index', '--refresh']);
  chmodSync(path.join(root, '.git/hooks/post-commit'), 0o755);
  // The answer has no status, but it is an answer: a rejection would invite the user to commit the
  // same thing again.
  expect(await ask('commit', { message: 'First' })).toEqual({ status: null, leftInStash: false });
  expect(git('log', '--format=%s')).toBe('First');
});

test('a failed push can also be told by the system', async () => {
  const { user } = fake;
  await expect(ask('push')).rejects.toThrow('no Git remote is configured.');
  user.answerNext('native.git.error.ok');
  await expect(ask('push', { showNativeErrorDialog: true })).rejects.toThrow('no Git remote is configured.');
  // The list has to match in length too, so this one box also proves that the first push, which
  // did not ask for a dialog, opened none.
  expect(user.boxes).toMatchObject([
    { title: 'native.git.push.error.title', detail: 'Unable to push changes: no Git remote is configured.' },
  ]);
});

test('readers wait for changes of the files, and not for those of branches and remotes', async () => {
  const order: string[] = [];
  const { promise: pushed, resolve: push } = Promise.withResolvers<void>();
  // Holds only the key of the repository until push() is called. The status below waits for the
  // key of the worktree alone, so it is answered while this still runs.
  const pushing = changes.run(root, 'repository', () => pushed.then(() => order.push('push')));
  await ask('status').then(() => order.push('status'));
  const { promise: switched, resolve: endSwitch } = Promise.withResolvers<void>();
  // Waits for the push because of the repository key, but has its place at the worktree key from
  // the start. Readers that come later therefore wait for the switch, although it has not begun.
  const switching = changes.run(root, 'both', () => switched.then(() => order.push('switch')));
  const reading = ask('status', { requestId: 'one' }).then(() => order.push('late status'));
  const cancelled = ask('status', { requestId: 'two' });
  await delay(300);
  await page.request('workspace:git-status-cancel', { requestId: 'two' });
  await expect(cancelled).rejects.toThrow('was cancelled');
  // The switch can begin only when the push has ended, and the late status only when the switch
  // has, which gives the order expected at the end.
  push();
  await pushing;
  endSwitch();
  await Promise.all([switching, reading]);
  expect(order).toEqual(['status', 'push', 'switch', 'late status']);
});

test('quitting waits for what changes files, ends talks with remotes, and may come to nothing', async () => {
  const order: string[] = [];
  // Stands for a long talk with a remote: it would take a minute, but the signal of quitting ends
  // the delay at once.
  const talking = changes.run(root, 'repository', (signal) => {
    order.push('talk');
    return delay(60_000, null, { signal }).catch(() => order.push('talk ends'));
  });
  // Ignores the signal, as work on files does, so quit() has to wait out its 500 ms.
  const switching = changes.run(root, 'worktree', async () => {
    order.push('switch');
    await delay(500);
    order.push('switch ends');
  });
  // Queued behind the switch with the signal taken at the call. When its turn comes that signal is
  // aborted, so run throws before the change starts.
  const waiting = changes.run(root, 'worktree', async () => order.push('never'));
  // The rejection comes while quit() is still awaited, before the expectation below looks at it.
  // Without a handler by then it would be reported as unhandled.
  waiting.catch(() => {});
  await vi.waitUntil(() => order.length === 2);
  await changes.quit();
  expect(order).toEqual(['talk', 'switch', 'talk ends', 'switch ends']);
  await expect(waiting).rejects.toThrow('aborted');
  await Promise.all([talking, switching]);
  // quit() has put a new controller in place of the aborted one, so changes asked for afterwards
  // run as before.
  expect(await changes.run(root, 'both', async () => 'goes on')).toBe('goes on');
});

test('a folder of a repository and its top take turns', async () => {
  const folder = path.join(root, 'in');
  git('commit', '--quiet', '--allow-empty', '-m', 'First');
  mkdirSync(folder);
  for (let index = 0; index < 20; index += 1) write(`in/${index}`);
  // Odd numbers are staged from the top as in/1, even ones from the folder as 0. The two root
  // paths have separate arrival queues, so only the lock key made from the common gitDir keeps
  // them apart. Two git processes that write one index at once would fail on its lock file.
  const staging = Array.from({ length: 20 }, (_, index) =>
    index % 2
      ? ask('stage', { paths: [`in/${index}`] })
      : ask('stage', { rootPath: folder, paths: [`${index}`] }),
  );
  await Promise.all(staging);
  expect(git('diff', '--cached', '--name-only').split('\n')).toHaveLength(20);
});

test('the bytes of a compared document are lent to one page, for one diff, piece by piece', async () => {
  write('a.docx', 'old\0');
  git('add', '--all');
  git('commit', '--quiet', '-m', 'First');
  write('a.docx', 'new text\0');
  const open = async () => {
    const { files } = (await ask('file-diff', {
      path: 'a.docx',
      sessionId: 'session-1',
    })) as unknown as GitSelectionDiff;
    // A document such as this one has a revision pair whose bytes are fetched by handle, unlike
    // the text file in the test above, whose pair is null.
    const { sessionId, selectionIdentity, after } = files[0]!.revisionPair!;
    if (after.kind !== 'resource') throw new Error(after.kind);
    return { handle: after.handle, sessionId, selectionIdentity, revisionIdentity: after.identity };
  };
  // The resource is spread last, so an offset in it replaces the 4.
  const read = (reader: FakePage, resource: Record<string, Wire>) =>
    reader.request('workspace:git-diff-resource-read', { offset: 4, length: 100, ...resource });
  const resource = await open();
  const chunk = (await read(page, resource)) as { bytes: Uint8Array };
  expect(Buffer.from(chunk.bytes).toString()).toBe('text\0');
  // 'new text' and the zero byte make 9 bytes. From offset 4 on 5 are left, fewer than the 100
  // asked for, so the chunk is the last one.
  expect(chunk).toMatchObject({ offset: 4, size: 9, done: true });
  await expect(read(await fake.openPage(), resource)).rejects.toThrow('another renderer');
  await expect(read(page, { ...resource, revisionIdentity: 'x' })).rejects.toThrow('no longer matches');
  await expect(read(page, { ...resource, offset: 9 })).rejects.toThrow('outside the allowed range');
  // Together with the first read, 5 + 6 + 6 = 17 bytes have been handed out of a document of 9.
  // Reading all 9 again would make 26, and that is refused.
  for (let round = 0; round < 2; round += 1) await read(page, { ...resource, offset: 3 });
  await expect(read(page, { ...resource, offset: 0 })).rejects.toThrow('budget is exhausted');
  // Opening a diff again under the same session revokes the handle of the earlier one.
  const next = await open();
  await expect(read(page, resource)).rejects.toThrow('unknown, expired, or revoked');
  await page.request('workspace:git-diff-resource-release', { sessionId: 'session-1' });
  await expect(read(page, next)).rejects.toThrow('unknown, expired, or revoked');
});

test('a page hears of what others do to the repository, and of nothing that changes nothing', async () => {
  const { subscriptionId } = (await page.request('git-repository:watch-start', { rootPath: root })) as {
    subscriptionId: string;
  };
  // Empties what was heard before the change, so that an older message cannot pass for its result.
  const nextReason = async (change: () => void) => {
    hear();
    change();
    return (await hearNews()).reason;
  };
  write('a');
  expect(await nextReason(() => git('add', 'a'))).toBe('index');
  expect(await nextReason(() => git('commit', '--quiet', '-m', 'First'))).toBe('ref');
  expect(await nextReason(() => git('branch', 'fix-cookies'))).toBe('ref');
  expect(await nextReason(() => watch.invalidateWorkingTree(path.join(root, 'in')))).toBe('working-tree');
  const library = makeTestFolder();
  runTestGit(library, ['init', '--quiet']);
  runTestGit(library, ['commit', '--quiet', '--allow-empty', '-m', 'First']);
  git('submodule', '--quiet', 'add', library, 'library');
  await hearNews();
  // May run several times: a commit made before the library is followed goes unheard, and
  // --allow-empty lets each attempt make another.
  const commitThere = async () => {
    hear();
    git('-C', 'library', 'commit', '--quiet', '--allow-empty', '-m', 'Second');
    await delay(500);
    return hear()[0];
  };
  // The library is followed a moment after it has come.
  expect(await vi.waitUntil(commitThere)).toMatchObject({ reason: 'working-tree' });
  // More may follow.
  await vi.waitUntil(async () => {
    hear();
    await delay(500);
    return hear().length === 0;
  });
  // Writing an object that no ref names, or a lock file that vanishes again, leaves index and
  // branches as they were, so the page must hear nothing.
  git('hash-object', '-w', 'a');
  write('.git/index.lock');
  rmSync(path.join(root, '.git/index.lock'));
  await delay(500);
  expect(hear()).toEqual([]);
  await page.request('git-repository:watch-stop', { subscriptionId });
  git('branch', 'other');
  await delay(500);
  expect(hear()).toEqual([]);
});

test.skipIf(process.platform !== 'linux')(
  'a page hears how long the hooks of a commit may change the files, whoever makes it',
  async () => {
    write('.git/hooks/pre-commit', '#!/bin/sh\nuntil [ -e checked ]; do sleep 0.05; done\nexit 1\n');
    chmodSync(path.join(root, '.git/hooks/pre-commit'), 0o755);
    write('a');
    git('add', 'a');
    await page.request('git-repository:watch-start', { rootPath: root });
    // Runs beside the test. The git helper returns only when its command has ended, and this hook
    // ends only when the test writes the file it waits for.
    const commit = promisify(execFile)('git', ['commit', '--all', '--message', 'First'], { cwd: root });
    const refused = expect(commit).rejects.toThrow('Command failed');
    const hearReasons = () => hear().map(({ reason }) => reason);
    await vi.waitUntil(() => hearReasons().includes('hooks-began'));
    await delay(300);
    expect(hearReasons()).not.toContain('hooks-ended');
    write('checked');
    await refused;
    await vi.waitUntil(() => hearReasons().includes('hooks-ended'));
  },
);

test('a folder that becomes a repository says so, and a worktree hears of the branches of all', async () => {
  const folder = makeTestFolder();
  const start = (rootPath: string) => page.request('git-repository:watch-start', { rootPath });
  expect(await start(folder)).toMatchObject({ repository: false, rootPath: folder });
  runTestGit(folder, ['init', '--quiet']);
  expect(await hearNews()).toMatchObject({ reason: 'repository-initialized', rootPath: folder });

  const parent = makeTestFolder();
  const child = path.join(parent, 'child');
  mkdirSync(child);
  await start(child);
  runTestGit(parent, ['init', '--quiet']);
  await ask('status', { rootPath: child });
  // The message names the top of the new repository, not the child folder that is watched.
  expect(await hearNews()).toMatchObject({ reason: 'repository-initialized', rootPath: parent });

  git('commit', '--quiet', '--allow-empty', '-m', 'First');
  const worktree = path.join(makeTestFolder(), 'tree');
  git('worktree', 'add', '--quiet', worktree);
  await start(worktree);
  hear();
  // Made from root, which this page does not watch. The message can only come through the branches
  // that the worktree shares with it.
  git('branch', 'new');
  expect(await hearNews()).toMatchObject({ reason: 'ref', rootPath: worktree });
});

test('an agent that commits everything leaves out what is half-written here', async () => {
  // This rule has no line break at its end and must still hold after the watch has started: drafts
  // stays out of the index just as the temporary file does.
  write('.git/info/exclude', 'drafts');
  await page.request('git-repository:watch-start', { rootPath: root });
  for (const name of ['drafts', 'notes.md']) write(name);
  writeFileSync(temporaryPathBeside(path.join(root, 'notes.md')), 'no');
  git('add', '--all');
  expect(git('diff', '--cached', '--name-only')).toBe('notes.md');
});

test.each([
  ['stays in the stash of a repository from elsewhere', false, 'old'],
  ['comes back where the user has pulled before', true, 'new'],
])('what seems to be put aside for a pull %s', async (_, hasPulled, text) => {
  const gpg = path.join(root, '.git/gpg');
  // Leaves the file gpg-ran behind when it is started, so the last expectation can tell whether
  // the program named by the folder's configuration ran.
  write('.git/gpg', `#!/bin/sh\ntouch '${gpg}-ran'\necho '-----BEGIN PGP SIGNATURE-----'\n`);
  chmodSync(gpg, 0o755);
  write('a', 'old');
  git('add', 'a');
  git('commit', '--quiet', '-m', 'First');
  write('a', 'new');
  // Stashing puts 'old' back into the file. It reads 'new' again only if the stash is recovered.
  git('stash', 'push', '--quiet', '--message', `MarroVek: put aside for a pull in ${root}`);
  for (const [name, value] of Object.entries({ 'gpg.program': gpg, 'log.showSignature': 'true' })) {
    git('config', name, value);
  }
  // The only difference between the two cases: even a pull that fails has to count as use of a
  // remote.
  if (hasPulled) await ask('pull').catch(() => {}); // there is no remote
  await page.request('git-repository:watch-start', { rootPath: root });
  expect(readFileSync(path.join(root, 'a'), 'utf8')).toBe(text);
  expect(existsSync(`${gpg}-ran`)).toBe(false);
});

test('news are fetched only from a remote that the user has talked with', async () => {
  const server = makeTestFolder();
  const used = path.join(makeTestFolder(), 'used');
  runTestGit(server, ['init', '--quiet', '--bare']);
  git('commit', '--quiet', '--allow-empty', '-m', 'First');
  git('remote', 'add', 'origin', server);
  // Git runs this command on the remote's side of a fetch, not of a push, so the file shows that a
  // fetch took place.
  git('config', 'remote.origin.uploadpack', `touch '${used}'; git-upload-pack`);
  await ask('fetch-when-due');
  expect(existsSync(used)).toBe(false);
  expect(await ask('push')).toMatchObject({ status: { syncTarget: { ref: 'origin/main', exists: true } } });
  await ask('fetch-when-due');
  expect(existsSync(used)).toBe(true);
  rmSync(used);
  await ask('fetch-when-due', { isSoon: true }); // not again at once
  expect(existsSync(used)).toBe(false);

  const now = Date.now();
  // 20 seconds later lies between the two intervals: too early for the usual 5 minutes, late
  // enough for the 10 seconds of isSoon.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now + 20_000);
  onTestFinished(() => void vi.restoreAllMocks());
  await ask('fetch-when-due');
  expect(existsSync(used)).toBe(false);
  await ask('fetch-when-due', { isSoon: true });
  expect(existsSync(used)).toBe(true);
  rmSync(used);

  // An hour is past both intervals, so time can no longer be the reason why nothing is fetched.
  clock.mockReturnValue(now + 3_600_000);
  renameSync(path.join(root, '.git'), path.join(root, 'old'));
  // The copy has the same path and configuration but another inode and time of birth. Its name is
  // therefore not in the list of used repositories, and the earlier push does not count for it.
  cpSync(path.join(root, 'old'), path.join(root, '.git'), { recursive: true });
  await ask('fetch-when-due'); // another repository lies there now
  expect(existsSync(used)).toBe(false);
});
