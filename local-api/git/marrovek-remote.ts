import type { MarrovekGitLocator } from '#shared/projects/workspace-record.ts';
import { readGitRemotes } from './git-remotes.ts';

/** A repository on the product's cloud. Its host is a matter of deployment, so the path alone tells it. */
type MarrovekRemoteInfo = {
  readonly host: string;
  readonly origin: string;
  /** Names it to the user without giving away a key. */
  readonly displayId: string;
} & (
  | { readonly kind: 'access-point'; readonly accessKey: string }
  | { readonly kind: 'scope'; readonly projectId: string; readonly scopeId: string }
  | { readonly kind: 'project'; readonly projectId: string }
);

const ACCESS_POINT = /^\/git\/ap\/([^/]+)\.git$/;
const PROJECT = /^\/git\/([a-z\d][\w-]{0,199})(?:\/scopes\/([a-z\d][\w-]{0,199}))?\.git$/i;

export function parseMarrovekRemoteInfo(address: string | null): MarrovekRemoteInfo | null {
  const url = URL.parse(address ?? '');
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  if (url.username || url.password || url.search || url.hash) return null;
  const { host, origin, pathname } = url;

  const [, accessKey] = ACCESS_POINT.exec(pathname) ?? [];
  if (accessKey) return { kind: 'access-point', host, origin, displayId: maskSecret(accessKey), accessKey };
  const [, projectId, scopeId] = PROJECT.exec(pathname) ?? [];
  if (!projectId) return null;
  return scopeId
    ? { kind: 'scope', host, origin, displayId: `${projectId}/${scopeId}`, projectId, scopeId }
    : { kind: 'project', host, origin, displayId: projectId, projectId };
}

/** Enough of a secret to recognise it. */
function maskSecret(value: string): string {
  return value.length <= 8 ? '****' : `${value.slice(0, 4)}...${value.slice(-4)}`;
}

/** The one cloud project to which the folder's remotes lead; null when there is none, or more than one. */
export async function readWorkspaceMarrovekRemote(rootPath: string): Promise<MarrovekGitLocator | null> {
  const remotes = await readGitRemotes(rootPath);
  const projects = new Map<string, MarrovekGitLocator>();
  for (const address of remotes.flatMap(({ fetchUrl, pushUrl }) => [fetchUrl, pushUrl])) {
    const info = parseMarrovekRemoteInfo(address);
    if (!info || info.kind === 'access-point') continue;
    const { origin, projectId } = info;
    const scopeId = info.kind === 'scope' ? info.scopeId : null;
    projects.set(JSON.stringify([origin, projectId, scopeId]), { origin, projectId, scopeId });
  }
  const [project, ...others] = projects.values();
  return project && others.length === 0 ? project : null;
}
