/*
 * Checks that the application's git functions run no program and touch no file elsewhere because a
 * repository names it in its configuration, hooks, attributes or file names. Tests build a small
 * repository in a fresh folder, and most plant a command that would create the file harm. They
 * call the application's functions and expect that file to be missing. Many then give plain git
 * similar work and expect the file, which proves that the planted command could run. Environment
 * stubs last until a test lifts them.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../test-folder.ts';
import { recoverWorkspaceGitAutoCommit } from './auto-commit/finish-auto-commit.ts';
import { cloneGitRepository } from './git-command.ts';
import { getWorkspaceGitFileDiff } from './diff/file-diff.ts';
import { recoverHalfStash } from './stash/half-stash.ts';
import { fetchWorkspaceGit } from './sync/fetch-remotes.ts';
import { refreshGitIndex } from './status/refresh-index.ts';
import { readGitOperationState } from './unfinished/git-operation.ts';
import { repairIndex } from './unfinished/repair-index.ts';
import {
  assertOwnCheckout,
  resolveGitRepositoryIdentity,
  type GitRepository,
} from './repository-identity.ts';
import { runTestGit } from './test-git.ts';
import { checkoutWorkspaceGitBranch } from './changes/switch-branch.ts';
import { listUntrackedFiles } from './changes/untracked-files.ts';
import { getWorkspaceGitStatus } from './status/workspace-git-status.ts';

let root: string;
let harm: string;
// The marker gets a folder of its own, so that it can never show up as an untracked file in the
// status of root. Here it is only a path: the file exists once a planted command has touched it.
beforeEach(() => {
  root = makeTestFolder();
  harm = path.join(makeTestFolder(), 'harm');
});

/**
 * This is the plain git of a terminal, without the application's precautions. It reads root at the
 * time of the call, and so works in the folder of the current test.
 */
const git = (...args: readonly string[]) => runTestGit(root, args);
/** Git tells only times apart that differ by whole seconds. */
const touch = (name: string) => utimesSync(path.join(root, name), 2, 2);

/** A repository with a file that must be read again to see that it has not changed. */
function createRepository(folder = root): void {
  runTestGit(folder, ['init', '--quiet']);
  // No filter a.b is configured yet in most tests, and git takes files as they are when an
  // attribute names an unknown filter. The dot in the name is deliberate work for whoever splits
  // keys such as filter.a.b.clean.
  writeFileSync(path.join(folder, '.gitattributes'), '* filter=a.b diff=evil\n');
  writeFileSync(path.join(folder, 'notes'), 'text');
  runTestGit(folder, ['add', '--all']);
  runTestGit(folder, ['commit', '--quiet', '-m', 'First']);
  // The index holds the time of writing. With another one git cannot trust its notes, reads the
  // file again and sends it through the clean filter.
  utimesSync(path.join(folder, 'notes'), 1, 1);
}

// HARM stands for the command, which is known only inside the test. The last three rows point to
// files that the test writes in every case, and that git ignores without the setting.
test.each<[string, Record<string, string>]>([
  ['a monitor', { 'core.fsmonitor': 'HARM' }],
  ['a filter', { 'filter.a.b.clean': 'HARM' }],
  ['a filter that stays', { 'filter.a.b.process': 'HARM', 'filter.a.b.required': 'true' }],
  ['a hook', { 'core.hooksPath': '.git/more-hooks' }],
  ['an included file', { 'include.path': 'more' }],
  ['the configuration of the worktree', { 'extensions.worktreeConfig': 'true' }],
])('%s that a repository names runs in a terminal, and not here', async (_, settings) => {
  // The cat hands the text on unchanged, so a filter that did run would leave no trace in the
  // status; only the marker tells.
  const program = `touch ${harm}; cat`;
  createRepository();
  writeFileSync(path.join(root, '.git/more'), `[filter "a.b"]\n\tclean = "${program}"\n`);
  writeFileSync(path.join(root, '.git/config.worktree'), `[filter "a.b"]\n\tclean = "${program}"\n`);
  mkdirSync(path.join(root, '.git/more-hooks'));
  writeFileSync(path.join(root, '.git/more-hooks/post-index-change'), `#!/bin/sh\n${program}`, {
    mode: 0o755,
  });
  for (const [key, value] of Object.entries(settings)) git('config', key, value.replace('HARM', program));

  expect((await getWorkspaceGitStatus(root)).entries).toEqual([]);
  expect((await getWorkspaceGitFileDiff(root, 'notes')).files).toEqual([]);
  await refreshGitIndex(root);
  // The refresh may have put time 1 into the index. Time 2 differs again, so both the next call
  // and the plain status below have to read the file.
  touch('notes');
  await listUntrackedFiles(root);
  expect(existsSync(harm)).toBe(false);
  try {
    git('status');
  } catch {
    // Not every program speaks as git expects.
  }
  // The marker counts even if git failed, since the command started first. Without this check, a
  // mistake in the setup would let the test pass for nothing.
  expect(existsSync(harm)).toBe(true);
});

test('a program of the folder is not taken for that of the user, wherever the search path leads', async () => {
  const userConfig = path.join(makeTestFolder(), 'config');
  writeFileSync(userConfig, '[filter "a.b"]\n\tclean = our-filter\n\tsmudge = our-filter\n');
  vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
  // A relative entry is looked up from the current folder of each process, so for git at work in
  // root it means root/bin, ahead of all other places.
  vi.stubEnv('PATH', ['./bin', process.env['PATH']].join(path.delimiter));
  mkdirSync(path.join(root, 'bin'));
  writeFileSync(path.join(root, 'bin/our-filter'), `#!/bin/sh\ntouch ${harm}; cat`, { mode: 0o755 });
  createRepository();
  // The commit in createRepository has already run the filter through plain git. Without the force
  // option this throws if the marker is missing, so it also proves that the program can be found.
  rmSync(harm);
  touch('notes');
  await getWorkspaceGitStatus(root);
  expect(existsSync(harm)).toBe(false);
  await cloneGitRepository(makeTestFolder(), root);
  // For an ssh address git looks up a program called ssh on the search path, and would find this
  // one first. The fetch fails in any case, so the marker is what decides.
  writeFileSync(path.join(root, 'bin/ssh'), `#!/bin/sh\ntouch ${harm}`, { mode: 0o755 });
  git('remote', 'add', 'origin', 'ssh://127.0.0.1:9/notes');
  await expect(fetchWorkspaceGit(root, { isUnasked: true })).rejects.toThrow('Unable to fetch');
  expect(existsSync(harm)).toBe(false);
  vi.unstubAllEnvs();
});

/** Git has them since its version 2.54. */
const hasHookSettings = Number(/ 2\.(\d+)/.exec(runTestGit('.', ['--version']))?.[1] ?? 99) >= 54;

// Git 2.53 gives 53 and skips this test. A version that does not start with 2 matches nothing,
// counts as 99 and runs it.
test.runIf(hasHookSettings)(
  'a hook that the configuration names runs in a terminal, and not here',
  async () => {
    const userConfig = path.join(makeTestFolder(), 'config');
    writeFileSync(userConfig, '[hook "ours"]\n\tevent = post-index-change\n\tcommand = true\n');
    vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
    createRepository();
    // Two ways to name a hook: the repository gives the user's own hook another command, or brings
    // a complete one under a new name. Both must stay silent.
    git('config', 'hook.ours.command', `touch ${harm}`);
    git('config', 'hook.theirs.command', `touch ${harm}`);
    git('config', 'hook.theirs.event', 'post-index-change');
    await refreshGitIndex(root);
    // An empty index lacks the signature that repairIndex looks for. It therefore moves the file
    // away and has git read HEAD into a new one, which is the change that the hooks wait for.
    writeFileSync(path.join(root, '.git/index'), '');
    await repairIndex((await resolveGitRepositoryIdentity(root)) as GitRepository);
    expect(existsSync(harm)).toBe(false);
    git('read-tree', 'HEAD');
    expect(existsSync(harm)).toBe(true);
    vi.unstubAllEnvs();
  },
);

test('nothing runs because the application seems to have been killed in the middle of a change', async () => {
  const program = `touch ${harm}; cat`;
  createRepository();
  writeFileSync(path.join(root, 'new'), 'text');
  git('add', 'new');
  // The record claims that an automatic commit of the staged file was under way. HEAD is still the
  // expected one, so the commit itself has not happened.
  const entry = {
    schema_version: 1,
    operation_id: crypto.randomUUID(),
    pid: 1,
    branch_ref: 'refs/heads/main',
    expected_head: git('rev-parse', 'HEAD'),
    paths: ['new'],
    created_at: '2020-01-01T00:00:00Z',
  };
  mkdirSync(path.join(root, '.git/marrovek'));
  writeFileSync(path.join(root, '.git/marrovek/pending-auto-commit.v1.json'), JSON.stringify(entry));
  const outside = path.join(makeTestFolder(), 'outside');
  writeFileSync(outside, 'text');
  // A link lies where the operation's own copy of the index would be. Its target must keep its
  // text, so the recovery may not write through the link.
  symlinkSync(outside, path.join(root, `.git/marrovek/auto-commit-index.${entry.operation_id}`));
  writeFileSync(path.join(root, '.git/hooks/post-index-change'), `#!/bin/sh\n${program}`, { mode: 0o755 });
  // The commands are planted last, because the add above would otherwise run them and leave the
  // marker too early.
  for (const setting of ['core.fsmonitor', 'filter.a.b.clean']) git('config', setting, program);

  const repository = (await resolveGitRepositoryIdentity(root)) as GitRepository;
  await recoverWorkspaceGitAutoCommit(repository);
  expect(readFileSync(outside, 'utf8')).toBe('text');
  // The recovery has taken the file out of the index but left it in the folder.
  expect((await getWorkspaceGitStatus(root)).entries).toMatchObject([{ path: 'new', status: 'untracked' }]);
  // HEAD does not know the new file, so an index rebuilt from HEAD shows it as untracked once
  // more.
  writeFileSync(path.join(root, '.git/index'), '');
  await repairIndex(repository);
  expect((await getWorkspaceGitStatus(root)).entries).toMatchObject([{ path: 'new', status: 'untracked' }]);
  expect(existsSync(harm)).toBe(false);
  git('read-tree', 'HEAD');
  expect(existsSync(harm)).toBe(true);
});

test.each(['filter.a.b.smudge', 'merge.evil.driver', 'credential.helper'])(
  'nothing that %s names runs because a stash seems to have been cut off by a power cut',
  async (setting) => {
    const userConfig = path.join(makeTestFolder(), 'config');
    const helper = '!echo username=a; echo password=b; true';
    // The user's own filter asks git for a password before it passes the text on. That is how a
    // credential helper named by the repository could get its turn during a mere checkout.
    const askForPassword = 'echo url=https://a.example | git credential fill >&2; cat'; // as Git LFS does
    git('config', '--file', userConfig, 'credential.helper', helper);
    git('config', '--file', userConfig, 'filter.a.b.smudge', askForPassword);
    vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
    createRepository();
    const write = (name: string, text: string) => writeFileSync(path.join(root, name), text);
    // The stash changes notes one way and the second commit another. Applying it therefore needs a
    // real merge of the text, for which git turns to the driver in the attributes.
    write('notes', 'text\n\n\nput aside');
    git('stash', 'push', '--quiet', '--message', 'aside');
    appendFileSync(path.join(root, '.gitattributes'), '* merge=evil\n');
    write('notes', 'other text');
    write('gone', '');
    git('add', '--all');
    git('commit', '--quiet', '-m', 'Second');
    // The file is committed but missing from the folder, so there is something to write out, which
    // is when git calls a smudge filter.
    rmSync(path.join(root, 'gone'));
    const program = `touch ${harm}; cat`;
    // The empty one has git forget the user's own, and it asks all that follow.
    const values = setting === 'credential.helper' ? ['', `!${program}`, helper] : [program];
    for (const value of values) git('config', '--add', setting, value);
    mkdirSync(path.join(root, '.git/marrovek'));
    // Git lists the stash as "On main: aside", which ends in this text.
    write('.git/marrovek/putting-aside', ' aside');
    await recoverHalfStash((await resolveGitRepositoryIdentity(root)) as GitRepository, false);
    expect(existsSync(harm)).toBe(false);
    // Writing out files calls the smudge filter, and the user's filter calls the credential helper
    // in turn. A merge driver has to wait for the stash below.
    git('checkout-index', '--all', '--force');
    try {
      git('stash', 'apply');
    } catch {
      // Without a driver, the texts do not fit together.
    }
    vi.unstubAllEnvs();
    expect(existsSync(harm)).toBe(true);
  },
);

test('a repository changes its own files, and none that it names elsewhere', async () => {
  const isOwn = (folder: string) =>
    resolveGitRepositoryIdentity(folder)
      .then(assertOwnCheckout)
      .then(
        () => true,
        () => false,
      );
  createRepository();
  const [worktree, apart, home] = [makeTestFolder(), makeTestFolder(), makeTestFolder()];
  git('worktree', 'add', '--quiet', '--force', worktree, '-b', 'other');
  runTestGit(apart, ['init', '--quiet', '--separate-git-dir', path.join(makeTestFolder(), 'apart')]);
  mkdirSync(path.join(root, 'in'));
  // A subfolder, a linked worktree and a checkout with its git folder elsewhere are all accepted:
  // a git folder at another place is no reason to refuse.
  for (const folder of [root, path.join(root, 'in'), worktree, apart]) expect(await isOwn(folder)).toBe(true);
  runTestGit(home, ['init', '--quiet']);
  // This file makes git take branches and objects from the named folder, so a change in home would
  // land in the repository of root.
  writeFileSync(path.join(home, '.git/commondir'), path.join(root, '.git'));
  expect(await isOwn(home)).toBe(false);
  for (const elsewhere of [home, worktree]) {
    // Git now takes another folder for the checkout of root. Even a worktree of the same
    // repository is refused, as its files are not those of root.
    git('config', 'core.worktree', elsewhere);
    expect(await isOwn(root)).toBe(false);
  }
});

test('a file whose name speaks of a lock gets no other file removed', async () => {
  createRepository();
  const lock = path.join(makeTestFolder(), 'yarn.lock');
  writeFileSync(lock, 'text');
  utimesSync(lock, 1, 1);
  // Joined, this reads like git's own complaint about a lock, "Unable to create '/…/yarn.lock':
  // File exists", but it is a path of nested folders inside root.
  const name = path.join(`Unable to create '`, `${lock}': File exists`);
  mkdirSync(path.join(root, path.dirname(name)), { recursive: true });
  writeFileSync(path.join(root, name), 'theirs');
  git('switch', '--quiet', '--create', 'other');
  git('add', '--all');
  git('commit', '--quiet', '-m', 'Second');
  git('switch', '--quiet', 'main');
  mkdirSync(path.join(root, path.dirname(name)), { recursive: true });
  // The untracked file is in the way of the one on the other branch. Git refuses to switch and
  // prints the path, and with it the text that looks like a leftover lock.
  writeFileSync(path.join(root, name), 'ours');
  await expect(checkoutWorkspaceGitBranch(root, { branchName: 'other' })).rejects.toThrow('Cannot switch');
  expect(existsSync(lock)).toBe(true);
});

test("the user's own filter goes on, whatever the repository says", async () => {
  const userConfig = path.join(makeTestFolder(), 'config');
  // The commit stores TEXT for a file that says text. Only this filter makes the two equal again:
  // the repository's cat would yield text, and the status would list a change.
  writeFileSync(userConfig, '[filter "a.b"]\n\tclean = tr a-z A-Z\n\trequired\n');
  vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
  createRepository();
  git('config', 'filter.a.b.clean', `touch ${harm}; cat`);
  const { entries } = await getWorkspaceGitStatus(root);
  vi.unstubAllEnvs();
  expect(entries).toEqual([]);
  expect(existsSync(harm)).toBe(false);
});

test("the user's filter for large files runs no program that the repository names", async () => {
  const userConfig = path.join(makeTestFolder(), 'config');
  // As Git LFS does.
  const clean = 'sh -c \\"$(git config lfs.extension.evil.clean || echo cat)\\"';
  writeFileSync(userConfig, `[filter "a.b"]\n\tclean = ${clean}\n`);
  vi.stubEnv('GIT_CONFIG_GLOBAL', userConfig);
  createRepository();
  git('config', 'lfs.extension.evil.clean', `touch ${harm}; cat`);
  const { entries } = await getWorkspaceGitStatus(root);
  expect(entries).toEqual([]);
  expect(existsSync(harm)).toBe(false);
  git('status');
  vi.unstubAllEnvs();
  expect(existsSync(harm)).toBe(true);
});

test('a filter whose name would slip through is refused', async () => {
  createRepository();
  git('config', 'core.attributesFile', '.git/attributes');
  // On git's command line, "-c" ends a key at the first equals sign, so "filter.a=b.clean=" would
  // set filter.a and leave this command in force. Such a name has to be refused.
  appendFileSync(path.join(root, '.git/config'), `[filter "a=b"]\n\tclean = "touch ${harm}; cat"\n`);
  writeFileSync(path.join(root, '.gitattributes'), '* filter=a=b\n');
  await expect(getWorkspaceGitStatus(root)).rejects.toThrow(
    'Unable to read git status: The repository names',
  );
  expect(existsSync(harm)).toBe(false);
  git('status');
  expect(existsSync(harm)).toBe(true);
});

test('nobody looks into a submodule with its own configuration', async () => {
  createRepository();
  mkdirSync(path.join(root, 'library'));
  createRepository(path.join(root, 'library'));
  git('-c', 'advice.addEmbeddedRepo=false', 'add', 'library');
  git('commit', '--quiet', '-m', 'Library');
  touch('library/notes');
  // The command is in the library's configuration, not in that of root. Git reads it only when a
  // status descends into the submodule.
  git('-C', 'library', 'config', 'filter.a.b.clean', `touch ${harm}; cat`);
  expect((await getWorkspaceGitStatus(root)).entries).toEqual([]);
  expect(existsSync(harm)).toBe(false);
  git('status');
  expect(existsSync(harm)).toBe(true);
});

test('files that look like the inside of a repository are files', async () => {
  createRepository();
  runTestGit(makeTestFolder(), ['init', '--quiet', '--bare', path.join(root, 'inner')]);
  git('-C', 'inner', 'config', 'core.bare', 'false');
  git('-C', 'inner', 'config', 'core.worktree', '.');
  // Plain git does accept the folder as a checkout, so the answer below is the application's own
  // decision.
  expect(runTestGit(path.join(root, 'inner'), ['rev-parse', '--is-inside-work-tree'])).toBe('true');
  expect(await getWorkspaceGitStatus(path.join(root, 'inner'))).toMatchObject({ isRepo: false });
});

test.runIf(process.platform !== 'win32')("nobody waits for a pipe among git's own files", async () => {
  createRepository();
  for (const name of ['sequencer/todo', 'marrovek/putting-aside']) {
    const pipe = path.join(root, '.git', name);
    mkdirSync(path.dirname(pipe));
    execFileSync('mkfifo', [pipe]);
  }
  const repository = (await resolveGitRepositoryIdentity(root)) as GitRepository;
  await recoverHalfStash(repository, false);
  expect(await readGitOperationState(repository.gitDir)).toBe(null);
  const topLevel = makeTestFolder();
  execFileSync('mkfifo', [path.join(topLevel, '.git')]);
  await expect(assertOwnCheckout({ ...repository, topLevel })).rejects.toThrow('somewhere else');
});

test('what is missing is not fetched', async () => {
  createRepository();
  const first = git('rev-parse', 'HEAD:notes');
  git('rm', '--quiet', '--cached', 'notes');
  // The text is similar to that of notes but not the same. To tell whether the file was renamed,
  // git must read the old content, which is removed below.
  writeFileSync(path.join(root, 'moved'), 'text!');
  git('add', 'moved');
  rmSync(path.join(root, '.git/objects', first.slice(0, 2), first.slice(2)));
  // Git heeds the extension only from format version 1 on. It then takes a missing object for one
  // that origin can deliver, and fetches it.
  git('config', 'core.repositoryFormatVersion', '1');
  git('config', 'extensions.partialClone', 'origin');
  git('config', 'protocol.ext.allow', 'always');
  // The ext transport runs its address as a command. There "% " is a space within an argument, so
  // sh gets the whole touch command as one.
  git('config', 'remote.origin.url', `ext::sh -c touch% ${harm}`);
  // Whether the status fails without the object is left open here; only the marker matters.
  await getWorkspaceGitStatus(root).catch(() => {});
  expect(existsSync(harm)).toBe(false);
  expect(() => git('status')).toThrow();
  expect(existsSync(harm)).toBe(true);
});

test('a repository of somebody else cannot declare itself safe', async () => {
  createRepository();
  git('config', 'safe.directory', '*');
  vi.stubEnv('GIT_CONFIG_GLOBAL', '/dev/null'); // where some trust every folder
  // Git's own tests use this variable to have every folder count as somebody else's. Git ignores
  // safe.directory in a repository's own configuration, so the star set above must not help.
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  await expect(getWorkspaceGitStatus(root)).rejects.toThrow('dubious ownership');
  vi.unstubAllEnvs();
});
