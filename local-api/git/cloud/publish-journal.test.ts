/*
 * Runs the two journals and the push attempts against real files and a real git repository, each
 * in a folder of its own. The journal tests put a record in place, read it back and move it on by
 * updates, each of which is given the record that the last successful step answered. The last test
 * builds a history in which a branch and a tag share a name.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../test-folder.ts';
import type { GitRepository } from '../repository-identity.ts';
import { runTestGit } from '../test-git.ts';
import { cloudGitConnectJournal, type CloudGitConnectRecord } from './connect-journal.ts';
import { cloudPublishJournal } from './publish-journal.ts';
import { archiveAttempt, createPushAttempt, resolveSourceBranchCommit } from './push-attempts.ts';

/** As an early release has left it. */
const OLD = {
  version: 1,
  kind: 'marrovek-cloud-publish',
  phase: 'remote-configured',
  operation_id: 'B5A1E6F0-7C1D-4E5A-9B0C-1D2E3F4A5B6C',
  revision: 4,
  api_base_url: 'https://cloud.example/api/v1',
  api_origin: 'https://cloud.example',
  user_id: 'u1',
  organization_id: 'o1',
  project_name: 'Garden',
  repository_fingerprint: 'f',
  expected_branch: 'work',
  expected_head_commit_id: 'a'.repeat(40),
  project_id: 'p1',
  secret_stored: 'true',
  created_at: '2025-01-01T01:00:00+01:00',
  updated_at: '2025-01-02',
};

/**
 * The file must be in place before the first read. The repository has nothing but its gitDir,
 * hence the cast.
 */
function leave(record: object): GitRepository {
  const gitDir = makeTestFolder();
  mkdirSync(path.join(gitDir, 'marrovek'));
  writeFileSync(path.join(gitDir, 'marrovek/pending-cloud-publish.v1.json'), JSON.stringify(record));
  return { gitDir } as GitRepository;
}

test('an operation that an early release has begun goes on, and only forward', async () => {
  const repository = leave(OLD);
  const record = await cloudPublishJournal.read(repository);
  // The old phase comes back as the checkpoint, and the expected branch and commit as the source
  // branch and the attempt. The text 'true' is not the boolean, so secret_stored is false; one
  // o'clock at +01:00 is midnight in UTC.
  expect(record).toMatchObject({
    version: 2,
    operation_id: OLD.operation_id.toLowerCase(),
    checkpoint: 'remote-configured',
    project_state: 'empty',
    push_state: 'idle',
    secret_stored: false,
    selected_source_branch: 'work',
    attempt: { state: 'preparing', commit_oid: OLD.expected_head_commit_id, completed_at: null },
    created_at: '2025-01-01T00:00:00.000Z',
  });
  const accepted = await cloudPublishJournal.update(repository, record!, { checkpoint: 'push-accepted' });
  expect(await cloudPublishJournal.read(repository)).toEqual(accepted);
  // Once the push is accepted, the record can't turn to cleanup any more.
  const back = cloudPublishJournal.update(repository, accepted, { checkpoint: 'cleanup-requested' });
  await expect(back).rejects.toThrow('not monotonic');
});

// Each case spoils one field of OLD. The second column is the name in the message, which is the
// new one: a bad phase is reported as checkpoint, a bad head commit as commit_oid. The spoiled
// UUID differs from the good one only in its version digit, 1 for 4. The snapshot lacks its
// scope_url as well, on which normalizeCredentialConfigSnapshot fails before it looks at the
// helper.
test.each([
  [{ phase: 'lost' }, 'checkpoint'],
  [{ operation_id: 'b5a1e6f0-7c1d-1e5a-9b0c-1d2e3f4a5b6c' }, 'operation_id'],
  [{ expected_head_commit_id: 'HEAD' }, 'commit_oid'],
  [{ credential_config_snapshot: { version: 1, helper: '!sh' } }, 'credential_config_snapshot'],
  [{ last_error: { code: 'OTHER' } }, 'code'],
])('a record with %j is damaged in %s', async (damage, field) => {
  const reading = cloudPublishJournal.read(leave({ ...OLD, ...damage }));
  await expect(reading).rejects.toMatchObject({
    code: 'JOURNAL_CORRUPT',
    message: `Cloud initialization journal field '${field}' is invalid.`,
  });
});

test('a repository on its way to an existing project can be given up until it has arrived', async () => {
  const repository = leave({});
  const { version: _, kind: __, phase: ___, ...common } = OLD;
  const begun = { ...common, version: 1, kind: 'configure-existing-remote', phase: 'prepared', revision: 0 };
  await cloudGitConnectJournal.create(repository, begun as unknown as CloudGitConnectRecord);
  const record = (await cloudGitConnectJournal.read(repository))!;
  const skipping = cloudGitConnectJournal.update(repository, record, { phase: 'completed' });
  await expect(skipping).rejects.toThrow('not monotonic');
  // The refused step has left the stored record as it was, so the same `record` still serves for
  // this update.
  const givenUp = await cloudGitConnectJournal.update(repository, record, { phase: 'compensation-pending' });
  await cloudGitConnectJournal.clear(repository, givenUp);
  expect(await cloudGitConnectJournal.read(repository)).toBeNull();
});

test('what is pushed is the commit of a branch, never that of a tag with its name', async () => {
  const root = makeTestFolder();
  const git = (...args: readonly string[]) => runTestGit(root, args);
  git('init', '--quiet', '--initial-branch=notes/may');
  git('commit', '--quiet', '--allow-empty', '--message', 'One');
  // The tag stays on the first commit while the branch moves on to the second. Git looks among
  // tags before branches, so the bare name would give the first one.
  git('tag', 'notes/may');
  git('tag', 'june');
  git('commit', '--quiet', '--allow-empty', '--message', 'Two');
  const commit = await resolveSourceBranchCommit(root, 'notes/may');
  expect(commit).toBe(git('rev-parse', 'HEAD'));
  // Only a tag is called june, and a tag doesn't count as a source.
  await expect(resolveSourceBranchCommit(root, 'june')).rejects.toMatchObject({ code: 'SOURCE_MISSING' });
  const ended = archiveAttempt(createPushAttempt(1, commit), 'uncertain');
  expect(ended).toMatchObject({ commit_oid: commit, state: 'uncertain', completed_at: ended.updated_at });
});
