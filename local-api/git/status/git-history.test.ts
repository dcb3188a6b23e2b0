/*
 * Builds small repositories with real git in a temporary folder and checks what the readers of
 * history make of them: the branch graph, the detail of one commit, the files changed between two
 * commits, and the diff of an untracked file. A test writes files, commits them, and compares the
 * answer with ids that git itself gives. Several tests first set options or create states that
 * change git's own output, since the answers have to stay the same whatever the repository has
 * configured.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import { getWorkspaceGitBranchGraph } from './branch-graph.ts';
import { readChangedFiles } from './changed-files.ts';
import { discardAllWorkspaceGitChanges } from '../changes/discard-changes.ts';
import { getWorkspaceGitCommitDetail } from '../diff/commit-detail.ts';
import { buildUntrackedFileDiff } from '../diff/untracked-file-diff.ts';
import { runTestGit } from '../test-git.ts';

/**
 * The helpers below look this up when they are called, so they follow the new folder that each
 * test gets.
 */
let root: string;
beforeEach(() => void (root = makeTestFolder()));

const git = (...args: readonly string[]) => runTestGit(root, args);
const write = (name: string, text: string) => writeFileSync(path.join(root, name), text);
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `${index}\n`).join('');

/**
 * Stages whatever lies in the folder, and with `--allow-empty` also succeeds when nothing has
 * changed, as for "Aside". The full id it returns serves as parent, key or argument later on.
 */
function commit(message: string): string {
  git('add', '--all');
  git('commit', '--quiet', '--allow-empty', '-m', message);
  return git('rev-parse', 'HEAD');
}

test('the history tells what each commit has changed, and where branches met', async () => {
  expect(await getWorkspaceGitBranchGraph(root)).toMatchObject({ isRepo: false, commits: [] });
  git('init', '--quiet');
  expect(await getWorkspaceGitBranchGraph(root)).toMatchObject({
    branch: 'main',
    headCommitId: null,
    commits: [],
  });
  write('old name.md', numbered(5));
  // A NUL byte makes git take the file for binary, which is why its additions and deletions are
  // null further down.
  write('picture', '\0');
  const first = commit('First');
  // The new name looks like git's own short form for renames, "{old => new}", so a reader that
  // took names from that form would split it wrongly.
  git('mv', 'old name.md', '{a => "b"}.md');
  write('{a => "b"}.md', `${numbered(5)}more`);
  write('picture', '\0\0');
  const second = commit('Second');
  // Starting at the first commit makes the two branches diverge, so that the merge below cannot be
  // a fast-forward and gets two parents.
  git('checkout', '--quiet', '-b', 'side', first);
  const aside = commit('Aside');
  git('checkout', '--quiet', 'main');
  git('merge', '--quiet', '--no-edit', 'side');
  // A commit without parents that only a tag reaches: it is in `allCommits`, but not among the
  // four of the current branch.
  git('tag', 'left', git('commit-tree', '-m', 'Left', `${first}^{tree}`));
  write('picture', 'discarded');
  await discardAllWorkspaceGitChanges(root);
  write('picture', 'put aside');
  // A stash is stored as commits too. The five messages at the end of the test show that they stay
  // out of `allCommits`.
  git('stash', '--quiet');
  // An empty file is no valid ref. The other branches still have to be listed.
  write('.git/refs/heads/broken', ''); // by a power cut

  const { headCommitId, branches, commits, allCommits } = await getWorkspaceGitBranchGraph(root);
  expect(headCommitId).toBe(git('rev-parse', 'HEAD'));
  expect(branches.map(({ name, current }) => [name, current])).toEqual([
    ['main', true],
    ['side', false],
  ]);
  const byId = new Map(commits.map((each) => [each.commit_id, each]));
  expect(commits).toHaveLength(4);
  expect(commits[0]).toMatchObject({ parent_ids: [second, aside], changes: [], graph_prefix: '*' });
  expect(commits[0]?.graph_continuation_prefixes).toEqual(['|\\']);
  expect(byId.get(first)).toMatchObject({ parent_ids: [], author_name: 'Ada', message: 'First' });
  // "picture" comes first because "p" sorts before "{". The renamed file had five lines and got
  // "more" as a sixth, hence one addition.
  expect(byId.get(second)?.changes).toEqual([
    { path: 'picture', oldPath: null, status: 'modified', additions: null, deletions: null },
    { path: '{a => "b"}.md', oldPath: 'old name.md', status: 'renamed', additions: 1, deletions: 0 },
  ]);
  const messages = allCommits.map(({ message }) => message);
  expect(messages.toSorted()).toEqual(['Aside', 'First', 'Left', "Merge branch 'side'", 'Second']);
});

test('a partial clone has a history too, and tells what would come', async () => {
  git('init', '--quiet');
  git('config', 'uploadpack.allowFilter', 'true');
  write('a', numbered(40));
  commit('First');
  const renameAndChange = (from: string, to: string) => {
    git('mv', from, to);
    write(to, `${numbered(40)}${to}`);
    commit(to);
  };
  renameAndChange('a', 'b');
  const clone = makeTestFolder();
  runTestGit(clone, ['clone', '--quiet', '--filter=blob:none', `file://${root}`, '.']);
  renameAndChange('b', 'c');
  runTestGit(clone, ['fetch', '--quiet']);
  // Git lacks the texts that would tell that these are the same file.
  const { commits } = await getWorkspaceGitBranchGraph(clone);
  // Without the old text the rename of "a" to "b" is told as two paths, one gone and one new,
  // instead of failing or downloading the text.
  expect(commits.map(({ changes }) => changes.map((file) => file.path))).toEqual([['a', 'b'], ['a']]);
  const coming = await readChangedFiles(clone, 'HEAD..origin/main', undefined);
  expect(coming.map((file) => file.path)).toEqual(['b', 'c']);
});

test('of a message without end, the beginning is shown', async () => {
  git('init', '--quiet');
  const id = commit(`${'a'.repeat(5_000)}\n\n${'b'.repeat(90_000)}`);
  const { branches, commits } = await getWorkspaceGitBranchGraph(root);
  const { body } = await getWorkspaceGitCommitDetail(root, id);
  const texts = [branches[0]?.lastCommitMessage, commits[0]?.message, body];
  // The subject of 5,000 characters comes out at the same length in the branch list and in the
  // graph; the body has a larger limit of its own.
  expect(texts.map((text) => text?.length)).toEqual([1_001, 1_001, 50_001]);
});

test('a commit is shown line by line, and a long one by its beginning', async () => {
  git('init', '--quiet');
  // This removes the "a/" and "b/" before the paths of a patch, and the next setting adds colour
  // codes even when no terminal reads the output. Neither may reach the parsed lines.
  git('config', 'diff.noprefix', 'true');
  git('config', 'color.ui', 'always');
  mkdirSync(path.join(root, 'in'));
  // Once removed, the line "--" stands in the patch as "---", just like the header of a file. It
  // must still be read as a removed line.
  write('in/a b "c".md', 'one\n--\nthree\n');
  write('in/gone', 'text');
  write('outside', '');
  commit('First');
  write('in/a b "c".md', 'one\nthree\nfour\n');
  git('mv', 'in/gone', 'in/moved b');
  write('in/picture', '\0');
  const id = commit('Second\n\nWhy it is so.');

  // Asked from inside "in", so the paths come back without that folder.
  const { files, body } = await getWorkspaceGitCommitDetail(path.join(root, 'in'), id);
  expect(body).toBe('Why it is so.');
  expect(files.map(({ path: name, oldPath, status, binary }) => [name, oldPath, status, binary])).toEqual([
    ['a b "c".md', null, 'modified', false],
    ['moved b', 'gone', 'renamed', false],
    ['picture', null, 'added', true],
  ]);
  expect(files[0]?.lines).toEqual([
    { kind: 'hunk', text: '@@ -1,3 +1,3 @@' },
    { kind: 'context', text: 'one', oldLine: 1, newLine: 1 },
    { kind: 'remove', text: '--', oldLine: 2 },
    { kind: 'context', text: 'three', oldLine: 3, newLine: 2 },
    { kind: 'add', text: 'four', newLine: 3 },
  ]);

  for (const name of ['1', '2', '3', '4', '5', '6']) write(name, numbered(1000));
  const long = await getWorkspaceGitCommitDetail(root, commit('Long'));
  // A file shows at most 900 lines and a commit 4,000: four times 900 leaves 400 for the fifth
  // file and none for the sixth.
  expect(long.files.map(({ lines }) => lines.length)).toEqual([900, 900, 900, 900, 400, 0]);
  // The hunk header counts as a line: 1,001 lines less the 900 shown leave 101.
  expect(long.files[0]).toMatchObject({ additions: 1000, truncated: true, omittedLines: 101 });
  await expect(getWorkspaceGitCommitDetail(root, 'HEAD')).rejects.toThrow('must be a Git object id');
});

test('of a file that git does not know, every line is new', async () => {
  // No `git init` comes before this, so the diff has to work from the file alone. The missing
  // newline at the end does not cost a line.
  write('a.md', 'one\ntwo');
  expect(await buildUntrackedFileDiff(root, 'a.md')).toMatchObject({
    additions: 2,
    lines: [{ text: 'one' }, { kind: 'add', text: 'two', newLine: 2 }],
  });
  // The target does not exist, so the text can only come from the link itself.
  symlinkSync('nowhere', path.join(root, 'link'));
  expect(await buildUntrackedFileDiff(root, 'link')).toMatchObject({ lines: [{ text: 'nowhere' }] });
  // One byte more than 1 MiB. Plain text of that size gets the same answer as a binary file.
  write('large', 'a'.repeat(2 ** 20 + 1));
  write('picture', '\0');
  for (const name of ['large', 'picture']) {
    expect(await buildUntrackedFileDiff(root, name)).toMatchObject({
      binary: true,
      additions: null,
      lines: [],
    });
  }
});

test.each<[string, Record<string, string>]>([
  ['for signatures', { 'log.showSignature': 'true', 'gpg.program': 'HARM' }],
  ['for differences', { 'diff.external': 'HARM' }],
  ['for the text of files', { 'diff.evil.textconv': 'HARM' }],
])('a program %s that the repository names runs in a terminal, and not here', async (_, settings) => {
  const harm = path.join(makeTestFolder(), 'harm');
  const program = path.join(makeTestFolder(), 'program');
  writeFileSync(program, `#!/bin/sh\ntouch ${harm}`, { mode: 0o755 });
  git('init', '--quiet');
  write('.gitattributes', '* diff=evil\n');
  const parent = commit('First');
  write('notes', 'text');
  const unsigned = git('cat-file', 'commit', commit('Second'));
  // Takes the place of the first blank line, which ends the headers of a commit. Further lines of
  // a header begin with a space, and the final two newlines bring the blank line back.
  const signature = 'gpgsig -----BEGIN PGP SIGNATURE-----\n \n -----END PGP SIGNATURE-----\n\n';
  const signed = execFileSync('git', ['hash-object', '-t', 'commit', '-w', '--stdin'], {
    cwd: root,
    encoding: 'utf8',
    input: unsigned.replace('\n\n', `\n${signature}`),
  }).trim();
  // Moves the branch to the signed copy and leaves index and files as they are.
  git('reset', '--quiet', '--soft', signed);
  // Set only now, so that the commits above cannot have started the program themselves.
  for (const [key, value] of Object.entries(settings)) git('config', key, value.replace('HARM', program));

  expect((await getWorkspaceGitBranchGraph(root)).commits).toMatchObject([{ parent_ids: [parent] }, {}]);
  expect((await getWorkspaceGitCommitDetail(root, signed)).files).toMatchObject([
    { path: 'notes', additions: 1 },
  ]);
  expect(existsSync(harm)).toBe(false);
  try {
    // The counter-check: the same repository does start the program when git is asked plainly.
    // Without it, a faulty setup would pass the test as well.
    git('log', '--patch', '--ext-diff');
  } catch {
    // The program gives no answer.
  }
  expect(existsSync(harm)).toBe(true);
});
