import { expect, test } from 'vitest';
import { hideCredentials } from './hide-credentials.ts';
import { getGitErrorOutput, GitFailure } from './git-failure.ts';
import {
  assertSafeCommitId,
  normalizeGitHeadCommitId,
  normalizeOneShotGitIdentity,
  parseGitAheadBehindCounts,
  parseNumstatCount,
  stripGitPrefix,
} from './git-texts.ts';
import {
  buildGithubHostingIdentity,
  buildMarrovekHostingIdentity,
  isGithubRemote,
  isMarrovekRemote,
} from './sync/hosting-identity.ts';

const ID = 'AbCdEf0123'.repeat(4);

test.each<[(value: string) => unknown, string, unknown]>([
  [normalizeGitHeadCommitId, ` ${ID}\n`, ID],
  [normalizeGitHeadCommitId, `${ID}0`, ''],
  [normalizeGitHeadCommitId, '(initial)', ''],
  [normalizeOneShotGitIdentity, ' Ada ', 'Ada'],
  [normalizeOneShotGitIdentity, 'Ada\nBob', null],
  [normalizeOneShotGitIdentity, 'a'.repeat(255), null],
  [parseGitAheadBehindCounts, '3\t5\n', { ahead: 3, behind: 5 }],
  [parseGitAheadBehindCounts, '', { ahead: 0, behind: 0 }],
  [parseNumstatCount, '12', 12],
  [parseNumstatCount, '0', 0],
  [parseNumstatCount, '-', null],
  [stripGitPrefix, 'b/a/x', 'a/x'],
  [stripGitPrefix, 'src/x', 'src/x'],
])('%o reads "%s" as %j', (read, text, expected) => {
  expect(read(text)).toEqual(expected);
});

test('only an object id is taken for a commit', () => {
  expect(() => assertSafeCommitId('abcd')).not.toThrow();
  for (const value of ['abc', 'HEAD', `${ID}~1`, '-n', 'abcd ', undefined]) {
    expect(() => assertSafeCommitId(value), String(value)).toThrow('Commit id must be a Git object id.');
  }
});

test.each([
  ['git@github.com:ada/notes.git', 'notes', 'https://github.com/ada/notes'],
  ['ssh://git@GitHub.com/ada/notes.git', 'notes', 'https://github.com/ada/notes'],
  ['https://github.com/ada', 'origin', null],
  ['https://mygithub.com/ada/notes', null, null],
  ['https://github.com@example.org/ada/notes', null, null],
])('the remote "%s" is shown as %j on GitHub', (fetchUrl, label, href) => {
  const remote = { name: 'origin', fetchUrl, pushUrl: null };
  expect(isGithubRemote(remote)).toBe(label !== null);
  if (label) expect(buildGithubHostingIdentity(remote)).toEqual({ provider: 'github', label, href });
});

test('a key of the cloud is masked wherever it is shown', () => {
  const cloud = 'http://localhost:4870/git/ap/0123456789.git';
  const remote = { name: 'origin', fetchUrl: cloud, pushUrl: null };
  expect(isMarrovekRemote(remote)).toBe(true);
  expect(buildMarrovekHostingIdentity(remote).label).toBe('0123...6789');
  const short = { ...remote, fetchUrl: cloud.replace('89', '') };
  expect(buildMarrovekHostingIdentity(short).label).toBe('****');
  const other = { ...remote, fetchUrl: 'https://example.org/notes.git', pushUrl: cloud };
  expect(isMarrovekRemote(other)).toBe(true);
  expect(buildMarrovekHostingIdentity(other).label).toBe('origin');
});

test('a failure speaks in the words of git, and says when git was too slow', () => {
  const run = { code: 1, killed: false, stdout: 'out', stderr: '', gitArgs: ['push'], gitTimeoutMs: 60_000 };
  expect(getGitErrorOutput(new GitFailure('', run))).toBe('out');
  expect(getGitErrorOutput(new GitFailure('', { ...run, killed: true }))).toMatch(
    /^out\n.* timed out after 60s\./,
  );
  const stderr = '\u001B[31mlint failed\u001B[0m\n';
  expect(getGitErrorOutput(new GitFailure('', { ...run, stderr }))).toBe('lint failed');
  const refused = "error: failed to push some refs to 'origin'";
  expect(getGitErrorOutput(new GitFailure('', { ...run, stderr: refused }))).toBe(`out\n${refused}`);
  expect(getGitErrorOutput('gone')).toBe('gone');
});

test.each([
  ["access 'https://t0ken@github.com/ada/notes'", "access 'https://***@github.com/ada/notes'"],
  ['http://ada:s3:cret@[::1]:80/x y', 'http://***@[::1]:80/x y'],
  ['ssh://git@github.com/ada and git@github.com:ada', null],
  ['ssh://ada:s3cret@example.org/x', 'ssh://ada:***@example.org/x'],
  ['to https://cloud.example/git/ap/0123456789.git', 'to https://cloud.example/git/ap/0123...6789.git'],
  ['https://example.org/a@b', null],
])('what git says of %j gives no secret away', (said, shown) => {
  expect(hideCredentials(said)).toBe(shown ?? said);
});
