/*
 * Compares real changes in temporary repositories with the lines and document sides that the diff
 * functions return. The scopes are tried in turn: unstaged, staged, untracked, and what a remote
 * would bring or receive. Most tests write, commit and change files through the helpers on the
 * shared root, then compare a flattened form of the result.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { GitDiffScope } from '#shared/git/git-revision.ts';
import { makeTestFolder } from '../../test-folder.ts';
import { runTestGit } from '../test-git.ts';
import { getWorkspaceGitCommitDetail } from './commit-detail.ts';
import { getWorkspaceGitFileDiff } from './file-diff.ts';

let root: string;
const git = (...args: readonly string[]) => runTestGit(root, args);
/**
 * Without a content the name itself is written, which is enough where only a later change matters.
 */
function write(name: string, content: string | Uint8Array = name): void {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
  writeFileSync(path.join(root, name), content);
}
function commit(message = 'Next'): void {
  git('add', '--all');
  git('commit', '--quiet', '-m', message);
}
const diff = (name: string, scope?: GitDiffScope) => getWorkspaceGitFileDiff(root, name, scope);
/**
 * Gives the path of each file followed by its lines, such as 'add three', without the headers of
 * the hunks.
 */
const texts = async (name: string, scope?: GitDiffScope) =>
  (await diff(name, scope)).files.map(({ path: file, lines }) => [
    file,
    ...lines.flatMap(({ kind, text }) => (kind === 'hunk' ? [] : `${kind} ${text}`)),
  ]);

beforeEach(() => {
  root = makeTestFolder();
  git('init', '--quiet');
});

test('a file shows what has changed since it was staged, and what the next commit takes', async () => {
  // To git a question mark in a path can stand for any character. If the name were taken as a
  // pattern, the noise of the other file would appear too.
  write('What now?.md', 'one\n');
  write('What now!.md', 'other\n');
  commit();
  write('What now!.md', 'noise\n');
  write('What now?.md', 'two\n');
  git('add', '--all');
  // Now the commit holds one, the index two and the folder three, so each scope has its own pair
  // to compare.
  write('What now?.md', 'three\n');
  expect(await texts('What now?.md')).toEqual([['What now?.md', 'remove two', 'add three']]);
  expect(await texts('What now?.md', 'staged')).toEqual([['What now?.md', 'remove one', 'add two']]);
  write('new\n.md', 'all');
  expect(await texts('new\n.md', 'untracked')).toEqual([['new\n.md', 'add all']]);
  expect(await texts('gone')).toEqual([]);
  await expect(diff('../a')).rejects.toThrow('outside');
});

// None of the old texts ends with a line break. Git counts a line as changed when it only gains
// one, but here 'two' stays context when 'three' follows it. In the last case the break is the
// sole change, so the line is shown as removed and added.
test.each([
  ['one\ntwo', 'one\ntwo\nthree', ['context one', 'context two', 'add three']],
  ['one\ntwo', 'one', ['context one', 'remove two']],
  ['one\ntwo', '1\ntwo\nthree', ['remove one', 'add 1', 'context two', 'add three']],
  ['one', 'one\n', ['remove one', 'add one']],
])('the last line of %j is still itself in %j', async (before, after, lines) => {
  write('note.md', before);
  commit();
  write('note.md', after);
  expect(await texts('note.md')).toEqual([['note.md', ...lines]]);
});

test('a renamed file shows only what has changed in it, also from a folder of the project', async () => {
  write('in/old', 'a\nb\nc\nd\ne\nf\ng\nh\n');
  commit();
  git('mv', 'in/old', 'in/new');
  write('in/new', 'a\nb\nc\nd\ne\nf\ng\nh\nend\n');
  git('add', '--all');
  // Asked from inside the folder, both names are relative to it: 'new' and 'old', not 'in/new' and
  // 'in/old'.
  const { files } = await getWorkspaceGitFileDiff(path.join(root, 'in'), 'new', 'staged');
  expect(files).toMatchObject([
    { path: 'new', oldPath: 'old', status: 'renamed', additions: 1, deletions: 0 },
  ]);
});

test('what would come and go is shown line by line', async () => {
  const server = makeTestFolder();
  runTestGit(server, ['init', '--quiet', '--bare']);
  git('remote', 'add', 'origin', server);
  write('a', 'one\n');
  commit();
  await expect(diff('a', 'remote')).rejects.toThrow('Remote branch is not available.');
  write('a', 'theirs\n');
  commit();
  git('push', '--quiet', '--set-upstream', 'origin', 'main');
  // Takes main back by one commit, so that 'theirs' exists on the server alone. The commit of b
  // then exists only here, and the two histories have parted.
  git('reset', '--quiet', '--hard', 'HEAD~1');
  write('b', 'ours\n');
  commit();
  expect(await texts('a', 'remote')).toEqual([['a', 'remove one', 'add theirs']]);
  expect(await texts('b', 'committed')).toEqual([['b', 'add ours']]);
  // Compared tip to tip, b would appear as removed. It is absent because only what the remote has
  // added since the common commit counts.
  expect(await texts('b', 'remote')).toEqual([]);
});

test('whatever a file is, it opens', async () => {
  const library = makeTestFolder();
  runTestGit(library, ['init', '--quiet']);
  runTestGit(library, ['commit', '--quiet', '--allow-empty', '-m', 'First']);
  git('submodule', '--quiet', 'add', library, 'library');
  write('conflict', 'base\n');
  write('long');
  commit();
  // Moves the submodule past the commit that the project has recorded, which git shows as two
  // lines about the subproject.
  git('-C', 'library', 'commit', '--quiet', '--allow-empty', '-m', 'Second');
  expect(await texts('library')).toEqual([
    ['library', expect.stringMatching(/^remove Subproject/), expect.stringMatching(/^add Subproject/)],
  ]);

  git('switch', '--quiet', '-c', 'other');
  write('conflict', 'theirs\n');
  commit();
  git('switch', '--quiet', 'main');
  write('conflict', 'ours\n');
  commit();
  // The conflict makes git fail, and that is the state the next check needs.
  expect(() => git('merge', 'other')).toThrow();
  // The file is compared with our own version: 'ours' is context, while the marks and the other
  // side are additions.
  expect(await texts('conflict')).toEqual([
    ['conflict', 'add <<<<<<< HEAD', 'context ours', 'add =======', 'add theirs', 'add >>>>>>> other'],
  ]);

  // About 9 MB of text, of which 900 lines are kept.
  write('long', 'text\n'.repeat(1_800_000));
  const [long] = (await diff('long')).files;
  expect(long).toMatchObject({ path: 'long', truncated: true });
  expect(long?.lines).toHaveLength(900);
  // Every line is counted although 900 are shown: 175,000 less 900 leaves 174,100 omitted.
  write('new', 'x\n'.repeat(175_000));
  expect((await diff('new', 'untracked')).files[0]).toMatchObject({
    additions: 175_000,
    omittedLines: 174_100,
  });
});

test('of a very long line the beginning is shown, and that there is more', async () => {
  const line = 'x'.repeat(700_000);
  write('code.js', `one\n${line}`);
  const check = async (scope: GitDiffScope) => {
    const [file] = (await diff('code.js', scope)).files;
    // No line is missing, so omittedLines stays 0; truncated tells of the cut within the long
    // line.
    expect(file).toMatchObject({ additions: 2, truncated: true, omittedLines: 0 });
    const [first, long] = file!.lines.filter(({ kind }) => kind === 'add');
    expect(first?.text).toBe('one');
    expect(long?.text).toMatch(/^x{1000,20000}…$/);
  };
  await check('untracked');
  // There is no commit yet, so the staged file is compared with nothing and must give the same
  // result as the untracked one.
  git('add', '--all');
  await check('staged');
});

test('a document that is compared as a whole comes with both sides, or with the reason why not', async () => {
  // Reduces each side to one text: the bytes of a resource, the reason why there is none, or the
  // content. Latin-1 maps every byte to one character, so binary bytes can be compared.
  const sides = async (scope: GitDiffScope) => {
    const file = (await diff('a.docx', scope)).files.at(-1); // a link in its place is a file of its own
    const { before, after } = file!.revisionPair!;
    return [before, after].map((side) => {
      if (side.kind === 'resource') return side.bytes.toString('latin1');
      return 'reason' in side ? side.reason : side.content;
    });
  };
  write('a.docx', 'one\0');
  expect(await sides('untracked')).toEqual(['untracked-before', 'one\0']);
  git('add', '--all');
  expect(await sides('staged')).toEqual(['added-before', 'one\0']);
  commit();
  write('a.docx', 'two\0');
  expect(await sides('unstaged')).toEqual(['one\0', 'two\0']);
  git('add', '--all');
  write('a.docx', 'three\0');
  expect(await sides('staged')).toEqual(['one\0', 'two\0']);
  expect(await sides('unstaged')).toEqual(['two\0', 'three\0']);
  const identity = async () => (await diff('a.docx')).files[0]?.revisionPair?.selectionIdentity;
  // The identity stays the same while the file does, and changes with its content.
  const known = await identity();
  expect(await identity()).toBe(known);
  write('a.docx', 'other');
  expect(await identity()).not.toBe(known);
  rmSync(path.join(root, 'a.docx'));
  expect(await sides('unstaged')).toEqual(['two\0', 'deleted-after']);
  // The side names the link as the reason; what the link points to does not appear.
  symlinkSync('/etc/passwd', path.join(root, 'a.docx'));
  expect((await sides('unstaged')).at(-1)).toBe('symlink');
  rmSync(path.join(root, 'a.docx'));
  // 26 MiB is over the limit for one side. The other side still comes with its bytes.
  write('a.docx', new Uint8Array(26 * 2 ** 20));
  expect(await sides('unstaged')).toEqual(['two\0', 'size-limit']);
});

test('a partial clone fetches what is shown, where that is allowed', async () => {
  write('a', 'one\n');
  commit();
  write('a', 'two\n');
  commit();
  // The repository acts as the server here. It has to permit clones without file contents, and
  // later requests for single objects.
  for (const key of ['allowFilter', 'allowAnySHA1InWant']) git('config', `uploadpack.${key}`, 'true');
  const clone = makeTestFolder();
  // The checkout fetches the current content 'two', but 'one' stays on the server. The patch of
  // the last commit needs both, so it fails until fetching is allowed.
  runTestGit(clone, ['clone', '--quiet', '--filter=blob:none', `file://${root}`, '.']);
  const id = git('rev-parse', 'HEAD');
  await expect(getWorkspaceGitCommitDetail(clone, id)).rejects.toThrow('not allowed');
  expect((await getWorkspaceGitCommitDetail(clone, id, true)).files).toMatchObject([
    { path: 'a', additions: 1 },
  ]);
});
