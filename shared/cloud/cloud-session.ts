import { fieldsOf, usableText } from '../fields.ts';

const CLOUD_AUTH_STATUSES = [
  'signed-out',
  'restoring',
  'signing-in',
  'authenticated',
  'refreshing',
  'offline-authenticated',
  'signing-out',
] as const;
export type CloudAuthStatus = (typeof CLOUD_AUTH_STATUSES)[number];

/** What pages know of the account that is signed in; never its keys. The names are those of the cloud service. */
export interface CloudPublicSession {
  /** Seconds; 0 when unknown. */
  readonly expires_in: number;
  /** Milliseconds since 1970; 0 when unknown. */
  readonly expires_at: number;
  readonly user_id: string;
  readonly user_email: string;
  /** The service that the session belongs to. */
  readonly api_base_url: string | null;
  /** Another one after each sign-in, sign-out and change of the account. */
  readonly session_generation: string;
  readonly status: CloudAuthStatus;
}

/** Null for anything that does not say whose session it is. */
export function parseCloudPublicSession(value: unknown): CloudPublicSession | null {
  const session = fieldsOf(value);
  const email = usableText(session['user_email']);
  const userId = usableText(session['user_id']);
  const generation = usableText(session['session_generation']);
  if (!email?.includes('@') || userId === null || generation === null) return null;
  return Object.freeze({
    expires_in: numberOf(session['expires_in']),
    expires_at: numberOf(session['expires_at']),
    user_id: userId,
    user_email: email,
    api_base_url: usableText(session['api_base_url']),
    session_generation: generation,
    status: CLOUD_AUTH_STATUSES.find((status) => status === session['status']) ?? 'authenticated',
  });
}

function numberOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
