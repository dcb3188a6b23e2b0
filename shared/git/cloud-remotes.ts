import { isCloudRepository } from '../cloud/cloud-address.ts';
import type { MarrovekGitLocator } from '../projects/workspace-record.ts';
import type { GitRemote } from './workspace-git-status.ts';

/** The local remote that leads to the project on the cloud. */
export const CLOUD_REMOTE_NAME = 'marrovek';

/** A repository on the product's cloud. */
export type CloudRemoteInfo = {
  readonly host: string;
  readonly origin: string;
  /** Names it to the user without giving away a key. */
  readonly displayId: string;
} & (
  | { readonly kind: 'access-point'; readonly accessKey: string }
  | { readonly kind: 'scope'; readonly projectId: string; readonly scopeId: string }
  | { readonly kind: 'project'; readonly projectId: string }
);

export type CloudRemoteClassification =
  | { readonly status: 'none' }
  /** Remotes lead to different places, or one of them fetches from there and pushes elsewhere. */
  | { readonly status: 'conflict'; readonly remotes: readonly string[] }
  | {
      readonly status: 'unique';
      readonly remote: GitRemote;
      readonly rawUrl: string;
      readonly info: CloudRemoteInfo;
    };

const ACCESS_POINT = /^\/git\/ap\/([^/]+)\.git$/;
const PROJECT = /^\/git\/([a-z\d][\w-]{0,199})(?:\/scopes\/([a-z\d][\w-]{0,199}))?\.git$/i;

export function parseCloudRemoteInfo(address: string | null): CloudRemoteInfo | null {
  const url = URL.parse(address ?? '');
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  if (url.username || url.password || url.search || url.hash || !isCloudRepository(url.origin)) return null;
  const { host, origin, pathname } = url;

  const [, accessKey] = ACCESS_POINT.exec(pathname) ?? [];
  if (accessKey) return { kind: 'access-point', host, origin, displayId: maskSecret(accessKey), accessKey };
  const [, projectId, scopeId] = PROJECT.exec(pathname) ?? [];
  if (!projectId) return null;
  return scopeId
    ? { kind: 'scope', host, origin, displayId: `${projectId}/${scopeId}`, projectId, scopeId }
    : { kind: 'project', host, origin, displayId: projectId, projectId };
}

/** Whether a repository belongs to one project on the cloud. `accept` says which places count. */
export function classifyCloudGitRemotes(
  remotes: readonly GitRemote[],
  accept: (info: CloudRemoteInfo) => boolean,
): CloudRemoteClassification {
  const candidates = remotes.flatMap((remote) => {
    const addresses = [remote.fetchUrl, remote.pushUrl].map((rawUrl) => ({
      remote,
      rawUrl: rawUrl ?? '',
      info: parseCloudRemoteInfo(rawUrl),
    }));
    return addresses.some(({ info }) => info && accept(info)) ? addresses : [];
  });
  const [first] = candidates;
  if (!first) return { status: 'none' };
  const { remote, rawUrl, info } = first;
  const isOnePlace = candidates.every((each) => JSON.stringify(each.info) === JSON.stringify(info));
  if (info && isOnePlace) return { status: 'unique', remote, rawUrl, info };
  return { status: 'conflict', remotes: [...new Set(candidates.map((each) => each.remote.name))] };
}

/** The one cloud project to which a folder's remotes lead; null when there is none, or more than one. */
export function findCloudProject(remotes: readonly GitRemote[]): MarrovekGitLocator | null {
  const found = classifyCloudGitRemotes(remotes, ({ kind }) => kind !== 'access-point');
  if (found.status !== 'unique' || found.info.kind === 'access-point') return null;
  const { origin, projectId } = found.info;
  return { origin, projectId, scopeId: found.info.kind === 'scope' ? found.info.scopeId : null };
}

/** As it may be seen: whoever knows the key of an access point gets in. */
export function hideAccessKey(address: string): string {
  const info = parseCloudRemoteInfo(address);
  return info?.kind === 'access-point' ? address.replace(info.accessKey, info.displayId) : address;
}

/** Enough of a secret to recognise it. */
export function maskSecret(value: string): string {
  return value.length <= 8 ? '****' : `${value.slice(0, 4)}...${value.slice(-4)}`;
}
