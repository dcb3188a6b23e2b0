import { isRootedFilesystemPath, looksLikeResourceUri } from '#shared/files/path-shapes.ts';
import { moveAlong } from '#shared/files/relative-paths.ts';

/** A path inside one folder: names joined by "/", in the one form in which such paths are compared. */
export type CanonicalResourcePath = string & { readonly kind: 'resource-path' };

/** "." and ".." inside the path stay as they are. */
export function canonicalizeResourcePath(path: string): CanonicalResourcePath {
  if (looksLikeResourceUri(path)) {
    throw new TypeError('Resource URI-like values cannot be canonicalized as provider-relative paths.');
  }
  if (isRootedFilesystemPath(path)) {
    throw new TypeError('Host filesystem paths cannot be used as provider-relative resource paths.');
  }
  const canonical = path
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '')
    .replace(/\/{2,}/g, '/')
    .replace(/\/$/, '');
  if (canonical === '') throw new TypeError('Resource path must not be empty.');
  return canonical as CanonicalResourcePath;
}

/** Where the candidate lies after `previousResource`, which may hold it, has become `nextResource`. */
export function rebaseResourcePath(
  candidate: string,
  previousResource: string,
  nextResource: string,
): CanonicalResourcePath {
  return moveAlong(
    canonicalizeResourcePath(candidate),
    canonicalizeResourcePath(previousResource),
    canonicalizeResourcePath(nextResource),
  ) as CanonicalResourcePath;
}
