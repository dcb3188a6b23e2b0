import { usableText } from '../fields.ts';

/**
 * The domain of the cloud service, which also covers all below it. Whoever publishes the application names it here, and
 * the two addresses in `public/desktop-cloud.json`. Without a domain only a service on this computer can be used.
 */
const CLOUD_DOMAIN: string | null = null;

const LOCAL_HOSTS = ['localhost', '127.0.0.1'];

/** Services answer differently by what their callers know of repositories. */
export const REPOSITORY_TARGET_CONTRACT_HEADER = 'X-MarroVek-Repository-Contract';
export const REPOSITORY_TARGET_CONTRACT_VERSION = '2';

/** The address in its one form, without an end slash; null for any that is not the cloud's. */
export function normalizeCloudApiBaseUrl(value: unknown, domain = CLOUD_DOMAIN): string | null {
  const url = URL.parse(usableText(value) ?? '');
  if (!url || url.username || url.password) return null;
  const isLocal = LOCAL_HOSTS.includes(url.hostname);
  const isCloud = domain !== null && `.${url.hostname}`.endsWith(`.${domain}`);
  const isSafe = url.protocol === 'https:' ? isLocal || isCloud : url.protocol === 'http:' && isLocal;
  if (!isSafe) return null;
  url.search = '';
  url.hash = '';
  return url.href.replace(/\/+$/, '');
}

export function isLocalCloudAddress(address: string): boolean {
  return LOCAL_HOSTS.includes(new URL(address).hostname);
}

/** Null until the settings of the cloud have been read. */
let localOrigins: readonly (string | undefined)[] | null = null;

/** These addresses are the cloud's. Any other on this computer is somebody's own server. */
export function setCloudAddresses(addresses: readonly string[]): void {
  localOrigins = addresses.map((address) => URL.parse(address)?.origin);
}

/** The cloud service of this application, as far as it is known. */
interface CloudService {
  readonly apiBase: string | null;
  /** Another host with its repositories. */
  readonly gitOrigin?: string | undefined;
}

/**
 * Whether a repository there is one of the cloud, and of this service. Any server may have addresses of the same form: only
 * the host tells whose it is. Below the domain, each is as good as another; on this computer, anybody may listen beside the
 * service.
 */
export function isCloudRepository(
  address: string,
  { apiBase, gitOrigin }: CloudService = { apiBase: null },
  domain = CLOUD_DOMAIN,
): boolean {
  const origin = URL.parse(address)?.origin;
  if (normalizeCloudApiBaseUrl(origin, domain) === null) return false;
  if (apiBase === null) return !isLocalCloudAddress(address) || (localOrigins?.includes(origin) ?? true);
  if ([new URL(apiBase).origin, gitOrigin].includes(origin)) return true;
  return ![apiBase, address].some(isLocalCloudAddress);
}

/** Where the service behind a repository's remote would answer. */
export function cloudApiBaseUrlFromRemote(remoteUrl: unknown, domain = CLOUD_DOMAIN): string | null {
  const url = URL.parse(usableText(remoteUrl) ?? '');
  return url && normalizeCloudApiBaseUrl(`${url.origin}/api/v1`, domain);
}

/** As people read it. */
export function formatCloudApiHost(apiBase: unknown): string {
  return URL.parse(normalizeCloudApiBaseUrl(apiBase) ?? '')?.host ?? 'Cloud';
}
