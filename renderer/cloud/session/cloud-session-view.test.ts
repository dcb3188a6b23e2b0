/*
 * Checks which view of a cloud page follows from the service of a session, the account status and
 * the restoring flag. Each row is one case, compared by the resulting status alone.
 */
import { expect, test } from 'vitest';
import type { CloudAuthStatus, CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { deriveCloudSessionViewState } from './cloud-session-view.ts';

const HERE = 'http://localhost:4400/api/v1';

test.each<[service: string | null, status: CloudAuthStatus, isRestoring: boolean, expected: string]>([
  [null, 'signing-in', false, 'signed-out'],
  [null, 'restoring', true, 'restoring'],
  [HERE, 'refreshing', true, 'refreshing'],
  [HERE, 'authenticated', false, 'signed-in'],
  ['http://localhost:1/api/v1', 'authenticated', true, 'restoring'],
  ['http://localhost:1/api/v1', 'refreshing', false, 'wrong-host'],
])('an account of %s that is %s (restoring: %s) is %s', (service, status, isRestoring, expected) => {
  // The function under test reads only the service of a session, so the other fields can be left
  // out.
  const session = service === null ? null : ({ api_base_url: service } as CloudPublicSession);
  const view = deriveCloudSessionViewState({ session, status, isRestoring }, HERE);
  expect(view.status).toBe(expected);
});
