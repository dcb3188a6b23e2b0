import type { CloudApiCall, CloudApiFailure } from '#shared/cloud/cloud-account-bridge.ts';
import {
  formatCloudApiHost,
  REPOSITORY_TARGET_CONTRACT_HEADER,
  REPOSITORY_TARGET_CONTRACT_VERSION,
} from '#shared/cloud/cloud-address.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import type { CloudAccountState } from './cloud-account-store.ts';

/**
 * Asks the cloud in the name of the user, and answers its data. A failure has the status and the code of its answer,
 * as far as there was one.
 *
 * @public for the pages of the cloud
 */
export async function requestDesktopCloudSessionApi(
  desktop: Pick<DesktopWith<'cloud-account'>, 'requestCloudSessionApi'>,
  { session, apiBase }: Pick<CloudAccountState, 'session' | 'apiBase'>,
  path: string,
  { headers, ...options }: Omit<CloudApiCall, 'apiBaseUrl' | 'path'> = {},
): Promise<unknown> {
  if (apiBase === null || session?.api_base_url !== apiBase) {
    const message = `Sign in to ${formatCloudApiHost(apiBase)} to load this Cloud workspace.`;
    throw failWith({ message, code: 'SIGNED_OUT', status: 401 });
  }
  const all = new Headers(headers);
  all.set(REPOSITORY_TARGET_CONTRACT_HEADER, REPOSITORY_TARGET_CONTRACT_VERSION);
  const answer = await desktop.requestCloudSessionApi({
    ...options,
    apiBaseUrl: apiBase,
    path: path.startsWith('/') ? path : `/${path}`,
    headers: Object.fromEntries(all),
  });
  if (!answer.ok) throw failWith(answer.error);
  return answer.data;
}

function failWith({ message, ...more }: CloudApiFailure): Error {
  return Object.assign(new Error(message), more);
}
