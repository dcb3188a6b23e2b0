/*
 * Checks how the remotes of a folder and the service's answer together become one status. The
 * first table varies the remotes under a fixed answer; the second keeps one remote and varies the
 * failure, with and without a project found earlier.
 */
import { expect, test } from 'vitest';
import { setCloudAddresses } from '#shared/cloud/cloud-address.ts';
import { NO_ANSWER } from '../answers/cloud-answers.ts';
import type { CloudRepositoryContext } from '../answers/cloud-records.ts';
import { CLOUD_API } from '../../fixtures/cloud-samples.ts';
import { deriveCloudProjectContext, findCloudPlace } from './cloud-project-context.ts';

// Remotes are recognized by these addresses, so they are set before any test runs.
setCloudAddresses([CLOUD_API]);
const remote = (name: string, fetchUrl: string, pushUrl = fetchUrl) => ({ name, fetchUrl, pushUrl });
const project = remote('marrovek', 'http://localhost:4870/git/p1.git');
const scope = remote('marrovek', 'http://localhost:4870/git/p1/scopes/s1.git');
const found: CloudRepositoryContext = {
  projectId: 'p1',
  capabilities: [],
  target: { kind: 'project_root', project_id: 'p1' },
  scopePath: '',
};

test.each([
  ['of another server', [remote('origin', 'https://git.example.test/git/notes.git')], 'local-only'],
  ['by an access point', [remote('ap', 'http://localhost:4870/git/ap/secret-key.git')], 'local-only'],
  [
    'that fetches here and pushes elsewhere',
    [{ ...project, pushUrl: 'https://a.test/b.git' }],
    'locator-conflict',
  ],
  ['of two projects', [project, remote('old', 'http://localhost:4870/git/p2.git')], 'locator-conflict'],
  ['of another server on this computer', [remote('marrovek', 'http://localhost:1/git/p1.git')], 'local-only'],
  ['of a project', [project], 'resolved'],
  ['of an area, answered with the whole', [scope], 'response-mismatch'],
])('a remote %s', (_, remotes, expected) => {
  // Each row gets the same answer, the whole project `p1`. It matters only to rows whose remotes
  // lead to one place, which is why the area `s1` ends as a mismatch.
  const answer = { ...NO_ANSWER, value: found };
  expect(deriveCloudProjectContext(findCloudPlace(remotes), CLOUD_API, answer).status).toBe(expected);
});

test.each([
  [{ message: 'fetch failed' }, 'temporarily-unavailable', 'resolved'],
  [{ message: 'Busy.', status: 503 }, 'temporarily-unavailable', 'resolved'],
  [{ message: 'No.', status: 403 }, 'not-authorized', 'not-authorized'],
  [{ message: 'Gone.', status: 404 }, 'not-found', 'not-found'],
  [{ message: 'What?', status: 400 }, 'unresolvable', 'unresolvable'],
  [{ message: 'Another account.', code: 'SESSION_CHANGED' }, 'resolving', 'resolved'],
])('%j at first is %s, and later %s', (failure, atFirst, later) => {
  const place = findCloudPlace([project]);
  const statusWith = (value: CloudRepositoryContext | null) =>
    deriveCloudProjectContext(place, CLOUD_API, { ...NO_ANSWER, value, failure }).status;
  // Status 503 gives `temporarily-unavailable` without a value but `resolved` with one, whereas
  // 403 hides even a project that was found.
  expect([statusWith(null), statusWith(found)]).toEqual([atFirst, later]);
});
