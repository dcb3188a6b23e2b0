import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { commitWorkspaceGit } from '../changes/commit-changes.ts';
import { readGitConflict, resolveGitConflict } from '../changes/conflicted-file.ts';
import { fetchWorkspaceGit } from './fetch-remotes.ts';
import { abortWorkspaceGitOperation, continueWorkspaceGitOperation } from '../unfinished/git-operation.ts';
import { pullWorkspaceGit } from './pull-changes.ts';
import {
  publishWorkspaceGitBranch,
  pushWorkspaceGit,
  pushWorkspaceGitCommitToRemote,
} from './push-changes.ts';
import { recoverChangesAside } from '../stash/put-aside.ts';
import { resolveGitRepositoryIdentity, type GitRepository } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import { checkoutWorkspaceGitBranch } from '../changes/switch-branch.ts';
import { syncWorkspaceGit } from './sync-changes.ts';
import { getWorkspaceGitStatus } from '../status/workspace-git-status.ts';

let server: string;
let root: string;
let colleague: string;

const git = (...args: readonly string[]) => runTestGit(root, args);
const read = (name: string) => readFileSync(path.join(root, name), 'utf8');
const write = (name: string, text: string) => writeFileSync(path.join(root, name), text);
const lines = (...changed: readonly string[]) =>
  [...changed, 'a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'].join('\n');

function commit(folder: string, name: string, text: string): void {
  writeFileSync(path.join(folder, name), text);
  runTestGit(folder, ['add', '--all']);
  runTestGit(folder, ['commit', '--quiet', '-m', name]);
}
function receive(name: string, text: string): void {
  commit(colleague, name, text);
  runTestGit(colleague, ['push', '--quiet']);
}

beforeEach(() => {
  [server, colleague] = [makeTestFolder(), makeTestFolder()];
  root = path.join(makeTestFolder(), '我的 project '); // a slip of the finger, which hardly anybody sees
  mkdirSync(root);
  runTestGit(server, ['init', '--quiet', '--bare']);
  runTestGit(root, ['clone', '--quiet', server, '.']);
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.org');
  commit(root, 'a', lines());
  commit(root, 'b', lines());
  git('push', '--quiet');
  runTestGit(colleague, ['clone', '--quiet', server, '.']);
});

test('a pull leaves open work alone, and brings back what it had to put aside', async () => {
  receive('a', lines('theirs'));
  write('b', 'open');
  write('new', 'new');
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect([read('a'), read('b'), read('new')]).toEqual([lines('theirs'), 'open', 'new']);

  receive('a', lines('again'));
  write('a', `${lines('theirs')}\nstaged`);
  git('add', 'a');
  write('a', `${lines('theirs')}\nlater`);
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect(read('a')).toBe(`${lines('again')}\nlater`);
  expect(git('show', ':a')).toBe(`${lines('again')}\nstaged`);
  expect(git('stash', 'list')).toBe('');
});

test('in whatever letters git prints, open work comes back and a commit keeps its name', async () => {
  git('config', 'i18n.logOutputEncoding', 'GBK');
  receive('a', lines('theirs'));
  write('a', `${lines()}\nopen`);
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect(read('a')).toBe(`${lines('theirs')}\nopen`);
  git('config', 'i18n.commitEncoding', 'GBK');
  git('add', 'a');
  await commitWorkspaceGit(root, '文档');
  expect(git('log', '-1', '--encoding=UTF-8', '--format=%s')).toBe('文档');
});

test('open work comes back also when an agent puts its own aside at the same moment', async () => {
  receive('a', lines('theirs'));
  write('a', `${lines()}\nopen`);
  // Git has just added the entry, and changes the files.
  const hook = `#!/bin/sh\ngit rev-parse -q --verify refs/stash && rm "$0" && git update-ref -m 'On main: agent' refs/stash HEAD\n`;
  writeFileSync(path.join(root, '.git/hooks/post-index-change'), hook, { mode: 0o755 });
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect(read('a')).toBe(`${lines('theirs')}\nopen`);
  expect(git('stash', 'list')).toBe('stash@{0}: On main: agent');
});

test('open work that does not fit any more stays in the stash, and is not tried again', async () => {
  receive('a', lines('theirs'));
  write('a', lines('ours'));
  expect(await pullWorkspaceGit(root)).toBe(true);
  expect(git('show', 'stash@{0}:a')).toBe(lines('ours'));
  git('checkout', '--quiet', 'HEAD', 'a');
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect(read('a')).toBe(lines('theirs'));
  expect(git('stash', 'list').split('\n')).toHaveLength(1);
});

test('a pull spares ignored files, whatever comes and whatever commits it makes again', async () => {
  const refusal = 'in the way of others with the same names: .env';
  write('.git/info/exclude', '.env');
  receive('.env', 'theirs');
  write('.env', 'of this computer');
  await expect(pullWorkspaceGit(root)).rejects.toThrow(refusal);
  commit(root, 'mine', 'mine');
  await expect(pullWorkspaceGit(root)).rejects.toThrow(refusal);
  expect(read('.env')).toBe('of this computer');
  rmSync(path.join(root, '.env'));
  await pullWorkspaceGit(root);
  expect(read('.env')).toBe('theirs');

  git('rm', '--quiet', '--cached', '.env');
  git('commit', '--quiet', '-m', 'Not for everyone');
  await pushWorkspaceGit(root);
  runTestGit(colleague, ['pull', '--quiet']);
  git('add', '--force', '.env');
  git('commit', '--quiet', '-m', 'By mistake');
  git('rm', '--quiet', '--cached', '.env');
  git('commit', '--quiet', '-m', 'Taken out again');
  write('.env', 'of this computer');
  receive('b', 'theirs');
  await expect(pullWorkspaceGit(root)).rejects.toThrow(refusal);
  expect(read('.env')).toBe('of this computer');
});

test('commits made here go on top, and a conflict can be given up or resolved with all open work', async () => {
  receive('a', lines('theirs'));
  commit(root, 'b', 'mine');
  await pullWorkspaceGit(root);
  expect(git('log', '-2', '--format=%s')).toBe('b\na');

  await pushWorkspaceGit(root);
  runTestGit(colleague, ['pull', '--quiet']);
  receive('a', lines('conflict'));
  commit(root, 'a', lines('ours'));
  write('b', 'open');
  const pull = pullWorkspaceGit(root);
  await expect(pull).rejects.toThrow(/CONFLICT|could not apply/);
  await expect(pullWorkspaceGit(root)).rejects.toThrow('while rebase is in progress');
  const { branch, sourceControl } = await getWorkspaceGitStatus(root);
  expect(branch).toBe('detached');
  expect(sourceControl.operation).toMatchObject({ kind: 'rebase', branch: 'main', hasChangesAside: true });
  expect(await abortWorkspaceGitOperation(root)).toBe(false);
  expect([read('a'), read('b')]).toEqual([lines('ours'), 'open']);

  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  write('a', lines('both'));
  git('add', '--all');
  write('a', `${lines('both')}\nlater`);
  expect(await continueWorkspaceGitOperation(root)).toBe(false);
  expect([read('a'), read('b')]).toEqual([`${lines('both')}\nlater`, 'open']);
});

test('open work is back after a conflict where git is set to apply commits as patches', async () => {
  git('config', 'rebase.backend', 'apply');
  receive('a', lines('theirs'));
  commit(root, 'a', lines('ours'));
  write('b', 'open');
  await expect(pullWorkspaceGit(root)).rejects.toThrow('Failed to merge');
  write('a', lines('both'));
  git('add', 'a');
  expect(await continueWorkspaceGitOperation(root)).toBe(false);
  expect([read('a'), read('b')]).toEqual([lines('both'), 'open']);
});

test('a branch goes its way although a tag is called like it', async () => {
  git('tag', 'main');
  receive('a', lines('theirs'));
  commit(root, 'b', 'mine');
  await pullWorkspaceGit(root);
  await pushWorkspaceGit(root);
  expect(runTestGit(server, ['rev-parse', 'refs/heads/main'])).toBe(git('rev-parse', 'HEAD'));
  expect((await getWorkspaceGitStatus(root)).branches.map(({ name }) => name)).toEqual([
    'main',
    'origin/main',
  ]);
});

test('a pull leaves own merges as they are, with what was resolved in them', async () => {
  git('switch', '--quiet', '-c', 'feature');
  commit(root, 'a', lines('feature'));
  git('switch', '--quiet', 'main');
  commit(root, 'a', lines('main'));
  expect(() => git('merge', 'feature')).toThrow();
  commit(root, 'a', lines('resolved'));
  write('b', 'open');
  receive('c', 'theirs');
  expect(await pullWorkspaceGit(root)).toBe(false);
  expect([read('a'), read('b'), read('c')]).toEqual([lines('resolved'), 'open', 'theirs']);
  expect(git('log', '-1', '--format=%s')).toBe("Merge remote-tracking branch 'origin/main'");

  receive('a', lines('conflict'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow('CONFLICT');
  expect((await getWorkspaceGitStatus(root)).sourceControl.operation).toMatchObject({
    kind: 'merge',
    hasChangesAside: true,
  });
  expect(await abortWorkspaceGitOperation(root)).toBe(false);
  expect([read('a'), read('b')]).toEqual([lines('resolved'), 'open']);
  await expect(pullWorkspaceGit(root)).rejects.toThrow('CONFLICT');
  write('a', lines('both'));
  git('add', 'a');
  expect(await continueWorkspaceGitOperation(root)).toBe(false);
  expect([read('a'), read('b'), git('stash', 'list')]).toEqual([lines('both'), 'open', '']);
});

test('submodules follow a pull and a switch, unless the user has moved them', async () => {
  const [library, moved] = [makeTestFolder(), makeTestFolder()];
  for (const folder of [library, moved]) {
    runTestGit(folder, ['init', '--quiet']);
    commit(folder, 'text', 'old');
  }
  runTestGit(colleague, ['submodule', '--quiet', 'add', library, 'library']);
  runTestGit(colleague, ['submodule', '--quiet', 'add', moved, 'moved']);
  receive('c', 'With libraries');
  await pullWorkspaceGit(root);
  git('submodule', '--quiet', 'update', '--init');
  git('branch', 'before');
  commit(path.join(root, 'moved'), 'text', 'mine');
  for (const name of ['library', 'moved']) commit(path.join(colleague, name), 'text', 'new');
  for (const name of ['library', 'moved']) {
    runTestGit(path.join(colleague, name), ['push', '--quiet', 'origin', 'HEAD:refs/heads/new']);
  }
  receive('c', 'With newer libraries');
  await pullWorkspaceGit(root);
  expect([read('library/text'), read('moved/text')]).toEqual(['new', 'mine']);
  await checkoutWorkspaceGitBranch(root, { branchName: 'before' });
  expect([read('library/text'), read('moved/text')]).toEqual(['old', 'mine']);
});

test('of a document that git cannot merge, the version stays that the user chooses', async () => {
  const document = (text: string) => `${text}\0`;
  commit(root, 'document', document('before'));
  await pushWorkspaceGit(root);
  runTestGit(colleague, ['pull', '--quiet']);
  receive('document', document('theirs'));
  commit(root, 'document', document('mine'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  for (const version of ['theirs', 'mine']) {
    git('checkout', '--merge', 'document'); // the conflict as it was
    expect(await readGitConflict(root, 'document')).toBe('undecided');
    await resolveGitConflict(root, { path: 'document', version });
    expect(read('document')).toBe(document(version));
  }
  await continueWorkspaceGitOperation(root);
  expect(git('show', 'HEAD:document')).toBe(document('mine'));

  git('switch', '--quiet', '-c', 'other', 'HEAD~2');
  commit(root, 'document', document('here'));
  expect(() => git('merge', 'main')).toThrow();
  write('document', document('both'));
  expect(await readGitConflict(root, 'document')).toBe('decided');
  await resolveGitConflict(root, { path: 'document', version: 'mine' });
  expect(read('document')).toBe(document('here'));
});

test('where one side has deleted a file that the other has changed, the user decides, and loses nothing', async () => {
  const remove = (folder: string, name: string) => {
    runTestGit(folder, ['rm', '--quiet', name]);
    runTestGit(folder, ['commit', '--quiet', '-m', `No ${name}`]);
  };
  remove(colleague, 'a');
  receive('b', lines('theirs'));
  write('a', lines('mine'));
  git('rm', '--quiet', 'b');
  git('commit', '--quiet', '--all', '-m', 'Mine');
  const conflicts = async () =>
    (await getWorkspaceGitStatus(root)).sourceControl.groups[0]?.resources.map((each) => each.deletedBy);
  const here = () => ['a', 'b'].filter((name) => existsSync(path.join(root, name)));
  const resolve = async (a: string, b: string) => {
    expect(await readGitConflict(root, 'a')).toBe('deleted-by-others');
    expect(await readGitConflict(root, 'b')).toBe('deleted-by-me');
    await resolveGitConflict(root, { path: 'a', version: a });
    await resolveGitConflict(root, { path: 'b', version: b });
  };

  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  expect(await conflicts()).toEqual(['others', 'me']);
  write('a', lines('mine, and more'));
  await resolve('mine', 'theirs');
  expect([read('a'), read('b')]).toEqual([lines('mine, and more'), lines('theirs')]);
  await abortWorkspaceGitOperation(root);
  git('switch', '--quiet', '-c', 'merged');
  expect(() => git('merge', 'origin/main')).toThrow(); // here git has the sides the other way round
  expect(await conflicts()).toEqual(['others', 'me']);
  await resolve('theirs', 'mine');
  expect(here()).toEqual([]);
});

test('what was resolved before a pull is given up can be had again', async () => {
  receive('a', lines('theirs'));
  commit(root, 'a', lines('ours'));
  git('update-index', '--assume-unchanged', 'b'); // settings of this computer, for instance
  write('b', 'hidden');
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  write('a', lines('resolved'));
  expect(await abortWorkspaceGitOperation(root)).toBe(true);
  expect([read('a'), read('b')]).toEqual([lines('ours'), 'hidden']);
  git('update-index', '--no-assume-unchanged', 'b');
  git('checkout', '--quiet', 'b');
  git('stash', 'pop', '--quiet');
  expect(read('a')).toBe(lines('resolved'));
  git('checkout', '--quiet', 'a');

  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  write('a', lines('by an agent'));
  git('commit', '--quiet', '--all', '-m', 'Agent');
  await abortWorkspaceGitOperation(root);
  git('stash', 'pop', '--quiet');
  expect(read('a')).toBe(lines('by an agent'));
  git('checkout', '--quiet', 'a');

  receive('b', lines('theirs'));
  commit(root, 'c', 'as it was');
  commit(root, 'b', lines('ours'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  write('a', lines('resolved'));
  git('add', 'a');
  await expect(continueWorkspaceGitOperation(root)).rejects.toThrow('could not apply'); // the next conflict
  expect(await abortWorkspaceGitOperation(root)).toBe(true);
  git('stash', 'pop', '--quiet');
  expect(read('a')).toBe(lines('resolved'));
  git('reset', '--quiet', '--hard', 'HEAD~3');
  commit(root, 'c', 'as it was');
  commit(root, 'b', lines('ours'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  expect(await abortWorkspaceGitOperation(root)).toBe(false); // there is nothing new in the first commit
});

test('what is written beside a sparse checkout can be had again after a pull is given up', async () => {
  receive('a', lines('theirs'));
  commit(root, 'a', lines('ours'));
  git('sparse-checkout', 'set', '--no-cone', '/a');
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  write('b', 'text');
  expect(await abortWorkspaceGitOperation(root)).toBe(true);
  expect(git('show', 'stash:b')).toBe('text');
});

test('what came back from the stash during a rebase survives when that is given up', async () => {
  receive('a', lines('theirs'));
  commit(root, 'a', lines('ours'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  commit(root, 'a', lines('both'));
  for (const text of ['first', 'second']) {
    write('b', text);
    git('stash', '--quiet');
  }
  git('stash', 'pop', '--quiet', 'stash@{1}');
  expect(await abortWorkspaceGitOperation(root)).toBe(true);
  git('stash', 'pop', '--quiet');
  expect([read('a'), read('b')]).toEqual([lines('both'), 'first']);
});

test('commits survive when a rebase is given up that was killed at its very end', async () => {
  receive('a', lines('theirs'));
  commit(root, 'a', lines('ours'));
  await expect(pullWorkspaceGit(root)).rejects.toThrow();
  const [state, copy] = [path.join(root, '.git/rebase-merge'), path.join(makeTestFolder(), 'copy')];
  cpSync(state, copy, { recursive: true });
  write('a', lines('both'));
  git('add', 'a');
  await continueWorkspaceGitOperation(root);
  cpSync(copy, state, { recursive: true }); // git has not come to remove it
  commit(root, 'b', 'later');
  expect(await abortWorkspaceGitOperation(root)).toBe(true);
  git('stash', 'pop', '--quiet');
  expect([read('a'), read('b')]).toEqual([lines('both'), 'later']);
});

test('a pull that stops for anything but a conflict leaves everything as it was', async () => {
  receive('a', lines('theirs'));
  commit(root, 'b', 'mine');
  write('a', `${lines()}\nopen`);
  git('config', 'user.useConfigOnly', 'true');
  for (const key of ['user.name', 'user.email']) git('config', key, '');
  await expect(pullWorkspaceGit(root)).rejects.toThrow(/^Unable to pull changes: .*ident/s);
  expect(read('a')).toBe(`${lines()}\nopen`);
  expect(git('log', '-1', '--format=%s')).toBe('b');
  expect(git('stash', 'list')).toBe('');
});

test('whatever a killed pull had put aside comes back with the next look', async () => {
  receive('a', lines('theirs'));
  write('a', `${lines()}\nopen`);
  const repository = (await resolveGitRepositoryIdentity(root)) as GitRepository;
  const message = `MarroVek: put aside for a pull in ${repository.topLevel}`;
  git('stash', 'push', '--quiet', '--message', message);
  git('worktree', 'add', '--quiet', path.join(makeTestFolder(), 'other'));
  const other = (await resolveGitRepositoryIdentity(
    git('worktree', 'list').split('\n')[1]!.split(' ')[0]!,
  )) as GitRepository;
  expect(await recoverChangesAside(other)).toBe(true); // it is not the text of that worktree
  expect(read('a')).toBe(lines());
  expect(await recoverChangesAside(repository)).toBe(true);
  expect(read('a')).toBe(`${lines()}\nopen`);
  expect(git('stash', 'list')).toBe('');
});

test('a rebase that was cut off goes on with all of its commits', async () => {
  receive('a', lines('theirs'));
  commit(root, 'b', 'first');
  commit(root, 'c', 'second');
  const hook = path.join(root, '.git/hooks/post-checkout');
  writeFileSync(hook, '#!/bin/sh\nsleep 0.3\n', { mode: 0o755 });
  git('fetch', '--quiet');
  // Nobody listens any more when git begins with the first commit.
  execFileSync('sh', ['-c', 'git rebase origin/main 2>&1 | true; sleep 0.6'], { cwd: root });
  rmSync(hook);
  expect((await getWorkspaceGitStatus(root)).sourceControl.operation?.kind).toBe('rebase');
  await continueWorkspaceGitOperation(root);
  expect(git('log', '-3', '--format=%s')).toBe('c\nb\na');
});

test('a hook that runs on after the files have come does not make the pull a failure', async () => {
  receive('a', lines('theirs'));
  write('a', `${lines()}\nopen`);
  writeFileSync(path.join(root, '.git/hooks/post-merge'), '#!/bin/sh\nsleep 15 &\n', { mode: 0o755 });
  await pullWorkspaceGit(root);
  expect(read('a')).toBe(`${lines('theirs')}\nopen`);
});

test('a branch goes where the window shows that it belongs', async () => {
  const backup = makeTestFolder();
  runTestGit(backup, ['init', '--quiet', '--bare']);
  git('remote', 'add', 'backup', backup);
  git('remote', 'add', 'marrovek', 'http://localhost:1/git/p1.git'); // nobody has asked for it
  git('switch', '--quiet', '-c', 'feature');
  commit(root, 'c', 'feature');
  await pushWorkspaceGit(root);
  const remoteBranches = (folder: string) =>
    runTestGit(folder, ['branch', '--format=%(refname:short) %(subject)']);
  expect(remoteBranches(server)).toBe('feature c\nmain b');
  git('push', '--quiet'); // as somebody would in a terminal
  await publishWorkspaceGitBranch(root, 'backup');
  expect(remoteBranches(backup)).toBe('feature c');
  expect(git('rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/feature');
  await expect(publishWorkspaceGitBranch(root, 'gone')).rejects.toThrow("remote 'gone' is not configured.");
  git('switch', '--quiet', '--detach');
  await expect(pushWorkspaceGit(root)).rejects.toThrow('not on a branch');
});

test('a branch that was begun from another follows that one, until it is published under its own name', async () => {
  git('config', 'push.default', 'matching'); // whatever else is here stays here
  commit(root, 'c', 'not to be sent');
  git('switch', '--quiet', '-c', 'feature', 'origin/main');
  receive('a', lines('theirs'));
  await fetchWorkspaceGit(root);
  await pullWorkspaceGit(root);
  commit(root, 'b', 'feature');
  const { remote } = (await getWorkspaceGitStatus(root)).sourceControl;
  expect(remote).toMatchObject({ state: 'publish', canPublish: true, canPush: false, behind: 0, ahead: 1 });
  await publishWorkspaceGitBranch(root);
  const onServer = () => runTestGit(server, ['branch', '--format=%(refname:short) %(subject)']);
  expect(onServer()).toBe('feature b\nmain a');
  expect((await getWorkspaceGitStatus(root)).syncTarget).toMatchObject({ ref: 'origin/feature', ahead: 0 });
  commit(root, 'b', 'more');
  await pushWorkspaceGit(root);
  expect(onServer()).toBe('feature b\nmain a');
  expect((await getWorkspaceGitStatus(root)).syncTarget).toMatchObject({ ref: 'origin/feature', ahead: 0 });

  const own = makeTestFolder();
  runTestGit(own, ['init', '--quiet', '--bare']);
  git('remote', 'add', 'own', own);
  git('config', 'remote.pushDefault', 'own');
  await pushWorkspaceGit(root);
  expect(runTestGit(own, ['branch', '--format=%(refname:short)'])).toBe('feature');
});

test('a sync publishes, brings and sends', async () => {
  git('switch', '--quiet', '-c', 'new');
  await syncWorkspaceGit(root);
  git('switch', '--quiet', 'main');
  receive('a', lines('theirs'));
  commit(root, 'b', 'mine');
  await syncWorkspaceGit(root);
  expect(runTestGit(server, ['log', '-2', '--format=%s', 'main'])).toBe('b\na');
  expect(runTestGit(server, ['branch', '--format=%(refname:short)'])).toBe('main\nnew');
});

test('a refused push says why', async () => {
  receive('a', lines('theirs'));
  commit(root, 'b', 'mine');
  await expect(pushWorkspaceGit(root)).rejects.toThrow(
    /^Unable to push changes: .*\[rejected\].*fetch first/s,
  );
  await pullWorkspaceGit(root);
  writeFileSync(path.join(server, 'hooks/pre-receive'), '#!/bin/sh\necho No files named b.; exit 1\n', {
    mode: 0o755,
  });
  const push = pushWorkspaceGit(root);
  await expect(push).rejects.toThrow(/No files named b\..*\[remote rejected\]/s);
  await expect(push).rejects.not.toThrow(/Enumerating|Compressing|%/);
});

test('no secret of an address is ever told', async () => {
  const secrets = ['t0ken', 'hunter2', 'accesskey123'];
  git('remote', 'set-url', 'origin', 'http://t0ken:hunter2@127.0.0.1:9/ada/notes.git');
  git('remote', 'add', 'cloud', 'http://127.0.0.1:9/git/ap/accesskey123.git');
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const failures = await Promise.all(
    [fetchWorkspaceGit(root), pushWorkspaceGit(root), pullWorkspaceGit(root)].map((each) =>
      each.then(String, (error: Error) => JSON.stringify([error.message, error.stack, error.cause])),
    ),
  );
  for (const failure of failures) {
    expect(failure).toContain('127.0.0.1');
    for (const secret of secrets) expect(failure).not.toContain(secret);
  }
  warn.mockRestore();
});

test('one remote that answers is enough, and no other than the named one is asked', async () => {
  git('remote', 'add', 'gone', path.join(server, 'gone'));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  receive('a', 'news');
  await fetchWorkspaceGit(root);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("remote 'gone': "));
  warn.mockRestore();
  expect(git('log', '-1', '--format=%s', 'origin/main')).toBe('a');
  await expect(fetchWorkspaceGit(root, { remoteName: ' gone ' })).rejects.toThrow("remote 'gone': ");
  await expect(fetchWorkspaceGit(root, { remoteName: 'other' })).rejects.toThrow('is not configured');
});

test('news that nobody has asked for leave alone what a pull in a terminal is about to merge', async () => {
  receive('a', 'news');
  git('fetch', '--quiet');
  const notes = read('.git/FETCH_HEAD');
  receive('a', 'later news');
  await fetchWorkspaceGit(root, { isUnasked: true });
  expect(git('show', 'origin/main:a')).toBe('later news');
  expect(read('.git/FETCH_HEAD')).toBe(notes);
});

test('a new cloud project gets exactly the commit that was chosen', async () => {
  const head = git('rev-parse', 'HEAD');
  const request = { remoteName: 'origin', destinationBranch: 'cloud', expectedBranch: 'main' };
  const push = (expectedHeadCommitId: string) =>
    pushWorkspaceGitCommitToRemote(root, { ...request, expectedHeadCommitId });
  await expect(push(head.slice(0, 8))).rejects.toThrow('HEAD changed before push.');
  await push(head.toUpperCase());
  expect(runTestGit(server, ['rev-parse', 'cloud'])).toBe(head);
  expect(git('rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/cloud');
  expect(existsSync(path.join(root, '.git/index.lock'))).toBe(false);
});
