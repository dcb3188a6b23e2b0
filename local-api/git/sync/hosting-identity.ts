/*
 * Recognizes the hosting service of a remote by its addresses, and builds the label and link it is
 * shown with. Recognition accepts either address; the identity is built from the fetch address, or
 * the push address when there is none.
 */
import { REPOSITORY_PROVIDERS } from '#shared/projects/project-repository-address.ts';
import type { GitHostingIdentity, GitRemote } from '#shared/git/workspace-git-status.ts';
import { parseCloudRemoteInfo } from '#shared/git/cloud-remotes.ts';

const { host: GITHUB } = REPOSITORY_PROVIDERS.github;
/**
 * The host must stand between separators or at an end, so a longer name that merely contains it
 * does not match.
 */
const GITHUB_HOST = new RegExp(`(?:^|[/:@])${RegExp.escape(GITHUB)}(?:$|[/:])`, 'i');
const GITHUB_SHORT_ADDRESS = new RegExp(`^git@${RegExp.escape(GITHUB)}:([^/]+)/(.+)$`, 'i');

export function isGithubRemote({ fetchUrl, pushUrl }: GitRemote): boolean {
  return [fetchUrl, pushUrl].some((address) => GITHUB_HOST.test(address ?? ''));
}

export function isMarrovekRemote({ fetchUrl, pushUrl }: GitRemote): boolean {
  return [fetchUrl, pushUrl].some((address) => parseCloudRemoteInfo(address) !== null);
}

export function buildGithubHostingIdentity({ name, fetchUrl, pushUrl }: GitRemote): GitHostingIdentity {
  const repository = parseGithubRemoteUrl(fetchUrl ?? pushUrl ?? '');
  // An address that yields no owner and repository leaves the remote's own name, without a link.
  return { provider: 'github', ...(repository ?? { label: name, href: null }) };
}

export function buildMarrovekHostingIdentity(remote: GitRemote | null): GitHostingIdentity {
  const info = parseCloudRemoteInfo(remote?.fetchUrl ?? remote?.pushUrl ?? null);
  const label = info?.displayId ?? remote?.name ?? 'Marrovek Cloud';
  return { provider: 'marrovek-cloud', label, href: null };
}

function parseGithubRemoteUrl(address: string): { label: string; href: string } | null {
  const url = URL.parse(address);
  const isGithub = url?.hostname.toLowerCase() === GITHUB;
  // The short form is no URL and needs its own pattern. In both forms "ada/notes.git" gives the
  // owner "ada" and the label "notes".
  const [owner, repository] =
    GITHUB_SHORT_ADDRESS.exec(address.trim())?.slice(1) ??
    (isGithub ? url.pathname.split('/').filter(Boolean) : []);
  const label = repository?.replace(/\.git$/i, '');
  return owner && label ? { label, href: `https://${GITHUB}/${owner}/${label}` } : null;
}
