import type { CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import type { CloudAccountState } from './cloud-account-store.ts';

/** What a page of the cloud can do for the user now. */
export type CloudSessionView =
  | { readonly status: 'restoring' | 'signed-out' }
  | {
      readonly status:
        | 'signed-in'
        | 'refreshing'
        | 'offline-authenticated'
        | 'signing-out'
        | 'signing-in'
        /** The account is with another service than the project. */
        | 'wrong-host';
      readonly session: CloudPublicSession;
    };

/** For the pages of this service, which is null until it is known. */
export function deriveCloudSessionViewState(
  { session, status, isRestoring }: Pick<CloudAccountState, 'session' | 'status' | 'isRestoring'>,
  apiBaseUrl: string | null,
): CloudSessionView {
  if (apiBaseUrl === null || session?.api_base_url !== apiBaseUrl) {
    if (isRestoring) return { status: 'restoring' };
    return session ? { status: 'wrong-host', session } : { status: 'signed-out' };
  }
  switch (status) {
    case 'refreshing':
    case 'offline-authenticated':
    case 'signing-out':
    case 'signing-in':
      return { status, session };
    case 'authenticated':
    case 'restoring':
    case 'signed-out':
      return { status: 'signed-in', session };
  }
}
