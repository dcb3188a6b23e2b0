import { connectionError } from './connection-error.ts';

const MAX_URL_LENGTH = 2_048;
const SPACE_OR_CONTROL = /[\s\u0000-\u001F]/u; // oxlint-disable-line no-control-regex
/** Such as `/v1`, `/v1beta/openai` or `/api/paas/v4`. */
const HAS_VERSION = /\/v\d/iu;
/** What services print is often the address of one of their operations. */
const OPERATION = /\/(?:chat\/completions|completions|responses|models)$/u;

/** Whether a host, as `URL` gives it, is this machine. */
export function isLoopbackHost(host: string): boolean {
  return host === 'localhost' || host === '[::1]' || /^127(?:\.\d{1,3}){3}$/u.test(host);
}

/** The one way in which the address of a model server is written. A key travels only encrypted, or inside this machine. */
export function normalizeModelBaseUrl(value: unknown): string {
  const url =
    typeof value === 'string' && !SPACE_OR_CONTROL.test(value) ? URL.parse(withScheme(value)) : null;
  const isPlain = url && !url.username && !url.password && !url.search && !url.hash;
  if (!isPlain || !/^https?:$/u.test(url.protocol)) throw connectionError('INVALID_URL');
  if (url.protocol === 'http:' && !isLoopbackHost(url.hostname)) throw connectionError('HTTPS_REQUIRED');
  if (url.hostname === 'localhost') url.hostname = '127.0.0.1'; // no look-up of a name decides where a key goes
  const path = url.pathname.replace(/\/+$/u, '').replace(OPERATION, '');
  const normalized = url.origin + path + (HAS_VERSION.test(path) ? '' : '/v1');
  if (normalized.length > MAX_URL_LENGTH) throw connectionError('INVALID_URL');
  return normalized;
}

/** Also of an address as somebody types it. */
export function isLocalAddress(address: string): boolean {
  const url = URL.parse(address.includes('://') ? address : `http://${address}`);
  return url !== null && isLoopbackHost(url.hostname);
}

function withScheme(address: string): string {
  if (address === '' || address.includes('://')) return address;
  return `${isLocalAddress(address) ? 'http' : 'https'}://${address}`;
}
