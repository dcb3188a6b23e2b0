/*
 * Checks untrimmed input of unknown type before it becomes a git remote, and returns the cleaned
 * value or throws a message that says what is wrong.
 */
import { parseCloudRemoteInfo } from '#shared/git/cloud-remotes.ts';

export function normalizeGitRemoteName(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Remote name is required.');
  const name = value.trim();
  // One to 40 letters, digits, underscores, dots or dashes, with no dash in front.
  if (!/^(?!-)[\w.-]{1,40}$/.test(name)) throw new Error('Remote name is invalid.');
  return name;
}

/** The address of a project on the cloud, as git is given it. */
export function normalizeGitRemoteUrl(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Remote URL is required.');
  const url = URL.parse(value.trim());
  if (!url) throw new Error('Remote URL is invalid.');
  if (!/^https?:$/.test(url.protocol)) throw new Error('Remote URL must use http or https.');
  if (url.username || url.password || url.search || url.hash) {
    throw new Error('Remote URL must not contain credentials or query data.');
  }
  // The check sees the normalized address, the very string that is returned.
  if (!isCloudGitAddress(url.href)) throw new Error('Remote URL is not a MarroVek Git endpoint.');
  return url.href;
}

export function isCloudGitAddress(address: string): boolean {
  const info = parseCloudRemoteInfo(address);
  // An access point is a cloud address too, but not one of a project's repository.
  return info !== null && info.kind !== 'access-point';
}
