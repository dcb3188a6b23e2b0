import { expect, test, vi } from 'vitest';
import type { CloudApiAnswer, CloudApiCall } from '#shared/cloud/cloud-account-bridge.ts';
import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { requestDesktopCloudSessionApi } from './cloud-requests.ts';

const apiBase = 'http://localhost:4400/api/v1';
const session = { api_base_url: apiBase } as CloudPublicSession;

test('the cloud learns which contract the page knows, and the page what was wrong', async () => {
  const requestCloudSessionApi = vi
    .fn<(call: CloudApiCall) => Promise<CloudApiAnswer>>()
    .mockResolvedValueOnce({ ok: true, data: ['Garden'] })
    .mockResolvedValueOnce({ ok: false, error: { message: 'Gone.', status: 404, code: 'not_found' } });
  const ask = (account: { session: CloudPublicSession | null; apiBase: string }) =>
    requestDesktopCloudSessionApi({ requestCloudSessionApi }, account, 'projects/', {
      headers: { 'x-marrovek-repository-contract': '1' },
    });

  expect(await ask({ session, apiBase })).toEqual(['Garden']);
  expect(requestCloudSessionApi).toHaveBeenCalledWith({
    apiBaseUrl: apiBase,
    path: '/projects/',
    headers: { 'x-marrovek-repository-contract': '2' },
  });
  await expect(ask({ session, apiBase })).rejects.toMatchObject({ status: 404, code: 'not_found' });

  const signIn = { message: 'Sign in to localhost:4500 to load this Cloud workspace.', status: 401 };
  await expect(ask({ session, apiBase: 'http://localhost:4500' })).rejects.toMatchObject(signIn);
  expect(requestCloudSessionApi).toHaveBeenCalledTimes(2);
});
