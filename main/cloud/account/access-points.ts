import { cloudApiBaseUrlFromRemote } from '#shared/cloud/cloud-address.ts';
import { describeError } from '#shared/describe-error.ts';
import type { RequestCloudApi } from './cloud-api.ts';

/** A key from a git remote, which opens one folder of one project without an account. */
export interface AccessPoint {
  readonly accessKey: string;
  readonly userEmail: string | null;
  /** The services that may know it, the likeliest first. */
  readonly apiBases: readonly string[];
}

export function buildCloudApiBaseCandidates(
  remoteUrl: unknown,
  apiBaseUrl: unknown,
  accept: (value: unknown) => string | null,
): readonly string[] {
  const candidates = [accept(cloudApiBaseUrlFromRemote(remoteUrl)), accept(apiBaseUrl)];
  return [...new Set(candidates.filter((base) => base !== null))];
}

export function fetchCloudAccessPointDirectory(
  request: RequestCloudApi,
  point: AccessPoint,
  path: string,
): Promise<unknown> {
  const query = new URLSearchParams({ path, include_hidden: 'true', include_size: 'true' });
  return askFirst(request, point, `/ap-fs/ls?${query.toString()}`, 'Unable to load Cloud contents');
}

export function fetchCloudAccessPointSemantics(
  request: RequestCloudApi,
  point: AccessPoint,
): Promise<unknown> {
  return askFirst(request, point, '/ap-fs/semantics', 'Unable to resolve Cloud project metadata');
}

async function askFirst(
  request: RequestCloudApi,
  { accessKey, userEmail, apiBases }: AccessPoint,
  apiPath: string,
  failure: string,
): Promise<unknown> {
  if (apiBases.length === 0) throw new Error('Cloud API host is unavailable for this Git remote.');
  const headers = {
    'Content-Type': 'application/json',
    'X-Access-Key': accessKey,
    'X-Marro-Client': 'cli',
    ...(userEmail !== null && { 'X-MarroVek-User': userEmail }),
  };
  const failures: string[] = [];
  for (const apiBase of apiBases) {
    try {
      return await request(apiBase, apiPath, { headers });
    } catch (error) {
      failures.push(`${apiBase}: ${describeError(error)}`);
    }
  }
  throw new Error(`${failure} from the Git remote. Tried ${failures.join(' ; ')}`);
}
