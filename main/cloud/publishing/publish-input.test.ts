import { expect, test } from 'vitest';
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { setCloudAddresses } from '#shared/cloud/cloud-address.ts';
import { validateCanonicalCloudGitRemoteUrl } from './publish-api.ts';
import { describePublishFailure, mapCloudMutationError } from './publish-failure.ts';
import { normalizeStartRequest } from './publish-requests.ts';

const request = {
  rootPath: '/garden',
  apiBaseUrl: 'http://127.0.0.1:4400/api/v1/',
  userId: 'ada',
  organizationId: 'o1',
  projectName: ' Garden ',
  sourceBranch: 'work/spring',
};

test('a branch that git would take for something else is refused, and so is a foreign service', () => {
  expect(normalizeStartRequest({ ...request, action: 'destroy' })).toMatchObject({
    apiBaseUrl: 'http://127.0.0.1:4400/api/v1',
    projectName: 'Garden',
    operationId: null,
    action: 'initialize',
  });
  const names = ['--force', 'refs/heads/x', 'HEAD', 'a..b', 'a b', 'a\nb', 'x:main', 'x^', 'x@{1}', 'x/', ''];
  for (const sourceBranch of names) {
    const refused = expect.objectContaining({ code: 'BRANCH_REQUIRED' });
    expect(() => normalizeStartRequest({ ...request, sourceBranch }), sourceBranch).toThrow(refused);
  }
  expect(() => normalizeStartRequest({ ...request, apiBaseUrl: 'https://elsewhere.example/api/v1' })).toThrow(
    'origin is invalid',
  );
});

test('a credential goes to the own project at the own service alone', () => {
  const project = { project_id: 'p1', api_base_url: 'http://127.0.0.1:4400/api/v1' };
  const own = 'http://127.0.0.1:4400/git/p1.git';
  setCloudAddresses([own]);
  expect(validateCanonicalCloudGitRemoteUrl(own, project)).toBe(own);
  for (const url of [
    'http://127.0.0.1:4401/git/p1.git',
    'https://elsewhere.example/git/p1.git',
    'http://127.0.0.1:4400/git/p2.git',
    'http://ada:key@127.0.0.1:4400/git/p1.git',
    `${own}?to=elsewhere`,
    'ssh://127.0.0.1/git/p1.git',
  ]) {
    expect(() => validateCanonicalCloudGitRemoteUrl(url, project), url).toThrow(/^Cloud returned a/);
  }
});

test.each([
  [{ status: 401 }, 'SESSION_REQUIRED', true],
  [{ code: 'SIGNED_OUT' }, 'SESSION_REQUIRED', true],
  [{ status: 404 }, 'PROJECT_UNAVAILABLE', false],
  [{ status: 409, code: 'organization_required' }, 'ORGANIZATION_REQUIRED', false],
  [{ status: 503, code: 'service_upgrade_required' }, 'SERVICE_UPGRADE_REQUIRED', true],
  [{ status: 422 }, 'PUSH_FAILED', false],
  [{ status: 500 }, 'PUSH_FAILED', true],
  [{ code: 'CLOUD_UNREACHABLE' }, 'PUSH_FAILED', true],
])('what the service answers with %o means %s', (details, code, retryable) => {
  const error = mapCloudMutationError('PUSH_FAILED', 'No.', Object.assign(new Error('Refused'), details));
  expect(describePublishFailure(error)).toMatchObject({ code, retryable });
});

const answered = (status: number) =>
  Object.assign(new Error(`Request failed (${status}): Your plan allows three projects.`), { status });
const refusedPush = Object.assign(new Error('Command failed'), {
  stderr:
    'Writing objects: 100% (3/3), done.\nremote: The storage is full.\n ! [remote rejected] main -> main',
});
const refusedByHook = Object.assign(new Error('Command failed'), {
  stdout: `${'ok\n'.repeat(500)}2 of 14 tests fail.\n`,
  stderr: "Mend them first.\nerror: failed to push some refs to 'http://127.0.0.1/git/p1.git'\n",
});
const brokenPush = Object.assign(new Error('Command failed'), {
  stderr: 'fatal: the remote end hung up unexpectedly\nerror: failed to push some refs\n',
});

test.each([
  [answered(402), 'Your plan allows three projects.'],
  [answered(500), undefined],
  [refusedPush, 'The storage is full.'],
  [refusedByHook, expect.stringMatching(/2 of 14 tests fail.\s+Mend them first.$/)],
  [brokenPush, undefined],
  [new Error('fatal: unable to access: Could not resolve host'), undefined],
])('whoever can’t publish hears why the service or a hook refuses: %s', (cause, refusal) => {
  const failure = createPublishError('PUSH_FAILED', 'No.', true, cause);
  expect(describePublishFailure(failure).refusal).toEqual(refusal);
});
