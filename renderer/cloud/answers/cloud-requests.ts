import type { CloudApiFailure } from '#shared/cloud/cloud-account-bridge.ts';
import {
  formatCloudApiHost,
  REPOSITORY_TARGET_CONTRACT_HEADER,
  REPOSITORY_TARGET_CONTRACT_VERSION,
} from '#shared/cloud/cloud-address.ts';
import { failureOf } from '#shared/coded-error.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import type { CloudAccountState } from '../session/cloud-account-store.ts';

interface CloudCall {
  readonly method?: 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. */
  readonly body?: object;
}

/** Asks the cloud in the name of the user, and answers its data. It fails with a `CloudFailure`. */
export type RequestCloud = (path: string, call?: CloudCall) => Promise<unknown>;

/** Its status is that of HTTP; without one, nobody has answered. */
export type CloudFailure = CloudApiFailure;

export function cloudFailureOf(error: unknown): CloudFailure {
  const { status }: Partial<CloudFailure> = Object(error);
  return { ...failureOf(error), ...(typeof status === 'number' && { status }) };
}

/** Nobody has answered, or the service was busy: the same question may go well later. */
export function mayPass({ status, code }: CloudFailure): boolean {
  if (status === undefined) return code !== 'CLOUD_ANSWER_UNREADABLE';
  return status === 408 || status === 429 || status >= 500;
}

export async function requestDesktopCloudSessionApi(
  desktop: Pick<DesktopWith<'cloud-account'>, 'requestCloudSessionApi'>,
  { session, apiBase }: Pick<CloudAccountState, 'session' | 'apiBase'>,
  path: string,
  { headers, body, ...options }: CloudCall = {},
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
    ...(body && { body: JSON.stringify(body) }),
  });
  if (!answer.ok) throw failWith(answer.error);
  return answer.data;
}

function failWith({ message, ...more }: CloudApiFailure): Error {
  return Object.assign(new Error(message), more);
}
