import { createHash } from 'node:crypto';
import type { CloudAuthStatus, CloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { fieldsOf, isFields, parseFields, usableText } from '#shared/fields.ts';
import type { CloudCredentialRecord } from './credential-store.ts';

/** The session with its keys, which never leave the main process. The names are those of the cloud service. */
export interface CloudRuntimeSession extends CloudCredentialRecord {
  /** Null as long as a stored session has not been renewed. */
  readonly access_token: string | null;
  /** Seconds; 0 when unknown. */
  readonly expires_in: number;
  /** Milliseconds since 1970; 0 when unknown. */
  readonly expires_at: number;
}

/** A session that ends sooner is renewed before it is used. */
const SESSION_REFRESH_SKEW_MS = 60_000;

export function restoreStoredSession(record: CloudCredentialRecord): CloudRuntimeSession {
  return { ...record, access_token: null, expires_in: 0, expires_at: 0 };
}

export function isFreshSession({ access_token, expires_at }: CloudRuntimeSession): boolean {
  return access_token !== null && (expires_at === 0 || Date.now() < expires_at - SESSION_REFRESH_SKEW_MS);
}

/** From the answer to a sign-in or a renewal. The latter may leave out what has not changed. */
export function buildSessionFromAuth(
  answer: unknown,
  apiOrigin: string,
  earlier: CloudCredentialRecord | null = null,
): CloudRuntimeSession {
  if (!isFields(answer)) throw new Error('Cloud auth response is invalid.');
  const user = fieldsOf(answer['user']);

  const accessToken = usableText(answer['access_token']);
  if (accessToken === null) throw new Error('Login succeeded but no access token was returned.');
  const refreshToken = usableText(answer['refresh_token']) ?? earlier?.refresh_token;
  if (!refreshToken) throw new Error('Login succeeded but no refresh token was returned.');
  const emails = [answer['user_email'], user['email'], earlier?.user_email].map(usableText);
  const email = emails.find((text) => text?.includes('@'));
  if (!email) throw new Error('Login succeeded but no account email was returned.');

  const userId =
    usableText(answer['user_id']) ??
    usableText(user['id']) ??
    decodeJwtSubject(accessToken) ??
    earlier?.user_id ??
    createLegacyUserId(apiOrigin, email);
  const given = answer['expires_in'];
  const expiresIn = typeof given === 'number' && Number.isFinite(given) ? Math.max(0, given) : 0;
  return {
    access_token: accessToken,
    refresh_token: refreshToken,
    expires_in: expiresIn,
    expires_at: expiresIn > 0 ? Date.now() + expiresIn * 1000 : 0,
    user_id: userId,
    user_email: email,
    api_origin: apiOrigin,
  };
}

/** What pages may know. */
export function describeSession(
  session: CloudRuntimeSession,
  generation: string,
  status: CloudAuthStatus,
): CloudPublicSession {
  const { expires_in, expires_at, user_id, user_email, api_origin } = session;
  return {
    expires_in,
    expires_at,
    user_id: user_id ?? createLegacyUserId(api_origin, user_email),
    user_email,
    api_base_url: api_origin,
    session_generation: generation,
    status,
  };
}

/** Whose token it is. The service checks its signature, we only want a name for the user. */
function decodeJwtSubject(token: string): string | null {
  const [, claims, signature, ...more] = token.split('.');
  if (!claims || signature === undefined || more.length > 0) return null;
  return usableText(fieldsOf(parseFields(Buffer.from(claims, 'base64url').toString()))['sub']);
}

/** For accounts without an id. */
function createLegacyUserId(apiOrigin: string, email: string): string {
  const digest = createHash('sha256').update(`${apiOrigin}\n${email}`).digest('hex');
  return `legacy:${digest.slice(0, 32)}`;
}
