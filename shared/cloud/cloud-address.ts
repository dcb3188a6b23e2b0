import { usableText } from '../fields.ts';

/**
 * The domain of the cloud service, which also covers all below it. Whoever publishes the application names it here, and
 * the two addresses in `public/desktop-cloud.json`. Without a domain only a service on this computer can be used.
 */
const CLOUD_DOMAIN: string | null = null;

const LOCAL_HOSTS = ['localhost', '127.0.0.1'];
const CLOUD_ARGUMENT = '--marrovek-cloud-address=';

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

/** Of the cloud of this application: its service and its repositories. Null in a process that was not told. */
let cloudOrigins: readonly string[] | null = null;

/** Whoever runs the service may have its repositories on any host, as long as nobody on the way can read along. */
export function setCloudAddresses(addresses: readonly string[]): void {
  cloudOrigins = addresses
    .map((address) => URL.parse(address)?.origin ?? '')
    .filter((origin) => origin.startsWith('https:') || normalizeCloudApiBaseUrl(origin) !== null);
}

/** Another process learns them by its arguments. */
export function listCloudArguments(): readonly string[] {
  return (cloudOrigins ?? []).map((origin) => CLOUD_ARGUMENT + origin);
}

export function readCloudArguments(given: readonly string[]): readonly string[] {
  return given.flatMap((each) => (each.startsWith(CLOUD_ARGUMENT) ? each.slice(CLOUD_ARGUMENT.length) : []));
}

/**
 * Whether a repository there is one of the cloud, and of the service that is named. Any server may have addresses of the same
 * form: only the host tells whose it is. Below the domain, each is as good as another; on this computer, anybody may listen
 * beside the service.
 */
export function isCloudRepository(
  address: string,
  apiBase: string | null = null,
  domain = CLOUD_DOMAIN,
): boolean {
  const origin = URL.parse(address)?.origin;
  if (!origin) return false;
  if (cloudOrigins?.includes(origin)) return true;
  if (normalizeCloudApiBaseUrl(origin, domain) === null) return false;
  if (isLocalCloudAddress(origin)) return cloudOrigins === null;
  return apiBase === null || !isLocalCloudAddress(apiBase);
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
