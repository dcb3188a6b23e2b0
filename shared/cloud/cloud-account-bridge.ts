import { inquiry, request, subscription } from '../bridge-member.ts';
import type { Failure } from '../coded-error.ts';
import type { CloudAuthStatus, CloudPublicSession } from './cloud-session.ts';

/** Where the cloud service is. */
export interface CloudConfiguration {
  /** Ends with `/api/v1`. */
  readonly apiBase: string;
  /** Has its pages for the browser. */
  readonly webOrigin: string;
}

export interface CloudAuthState {
  readonly status: CloudAuthStatus;
  readonly session: CloudPublicSession | null;
}

export interface CloudApiCall {
  readonly apiBaseUrl: string;
  /** Begins with one slash. */
  readonly path: string;
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
}

/** A failure says more than a message and a code: callers ask for its status. */
export type CloudApiAnswer =
  | { readonly ok: true; readonly data: unknown }
  | { readonly ok: false; readonly error: CloudApiFailure };

export interface CloudApiFailure extends Failure {
  /** Of HTTP; absent when nobody has answered. */
  readonly status?: number;
}

interface AccessPointCall {
  readonly accessKey: string;
  readonly userEmail?: string | null;
  /** The git remote that the key belongs to: its host is asked first. */
  readonly remoteUrl?: string | null;
  readonly apiBaseUrl?: string | null;
}

/** The user's account with the cloud, and requests in its name. Pages never learn its keys. */
export const cloudAccountBridge = {
  readCloudConfiguration: inquiry<CloudConfiguration>('cloud:read-configuration'),

  readCloudSession: inquiry<CloudPublicSession | null>('cloud-session:read'),
  /** Only a session of this service; without one, whichever is stored. */
  restoreCloudSession: request<{ readonly apiBaseUrl?: string | null }, CloudPublicSession | null>(
    'cloud-session:restore',
  ),
  startCloudOAuth: request<
    { readonly apiBaseUrl: string; readonly provider?: 'google' | 'github' | null },
    { readonly ok: true; readonly pending?: true }
  >('cloud-session:start-oauth'),
  clearCloudSession: inquiry<{ readonly ok: true }>('cloud-session:clear'),
  onCloudSessionChanged: subscription<CloudPublicSession | null>('cloud-session:changed'),
  readCloudAuthState: inquiry<CloudAuthState>('cloud-auth:read-state'),
  onCloudAuthStateChanged: subscription<CloudAuthState>('cloud-auth:state'),
  /** A sign-in that has failed in the browser, or after it. */
  onCloudAuthError: subscription<Failure>('cloud-auth:error'),

  requestCloudApi: request<CloudApiCall, CloudApiAnswer>('cloud:api-request'),
  requestCloudSessionApi: request<CloudApiCall, CloudApiAnswer>('cloud:session-api-request'),
  listCloudAccessPointDirectory: request<AccessPointCall & { readonly path: string }>(
    'cloud:access-point-list-directory',
  ),
  getCloudAccessPointSemantics: request<AccessPointCall>('cloud:access-point-semantics'),
};
