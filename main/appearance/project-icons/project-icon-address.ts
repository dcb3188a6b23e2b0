/**
 * Builds and takes apart the addresses of project icons. Both directions put the id through the
 * same check, so nothing but 64 lowercase hexadecimal digits gets into an address or out of one.
 */
export const PROJECT_ICON_PROTOCOL = 'marrovek-asset';
const CONTENT_HASH_PATTERN = /^[0-9a-f]{64}$/;
const ADDRESS = /^marrovek-asset:\/\/project-icon\/([^/?#]+)\.png$/;

export function requireAssetId(value: unknown): string {
  if (typeof value === 'string' && CONTENT_HASH_PATTERN.test(value)) return value;
  throw new TypeError('Project icon asset id is invalid.');
}

export function buildProjectIconAssetUrl(assetId: string): string {
  return `${PROJECT_ICON_PROTOCOL}://project-icon/${requireAssetId(assetId)}.png`;
}

/** Throws unless the address is one that this module builds. */
export function parseProjectIconAssetUrl(address: string): string {
  // Without a match the value is undefined, which requireAssetId refuses.
  return requireAssetId(ADDRESS.exec(address)?.[1]);
}
