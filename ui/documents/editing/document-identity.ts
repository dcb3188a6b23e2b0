import { isDataResourceUri } from '../../core/data-resource-path.ts';
import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import {
  canonicalizeResourcePath,
  isAtOrBelow,
  type CanonicalResourcePath,
} from '../../core/resource-path.ts';
import { canonicalizeResourceUri, type ResourceUri } from '../../core/resource-uri.ts';

/** The one spelling under which a document is known. */
export type CanonicalDocumentResourcePath = CanonicalResourcePath | ResourceUri;

/** Which document a path means: the same path in another storage is another document. */
export interface DocumentIdentity {
  readonly storageIdentity: DocumentStorageIdentity;
  readonly resourcePath: CanonicalDocumentResourcePath;
}

export function createDocumentIdentity(
  storage: { readonly storageIdentity: DocumentStorageIdentity },
  resourcePath: string,
): DocumentIdentity {
  const storageIdentity = storage.storageIdentity.trim();
  if (storageIdentity === '') throw new TypeError('Document storage identity must not be empty.');
  return Object.freeze({ storageIdentity, resourcePath: canonicalizeDocumentResourcePath(resourcePath) });
}

export function canonicalizeDocumentResourcePath(path: string): CanonicalDocumentResourcePath {
  return isDataResourceUri(path) ? canonicalizeResourceUri(path) : canonicalizeResourcePath(path);
}

/** Equal for equal documents, so that a map can be keyed by it. */
export function getDocumentIdentityKey({ storageIdentity, resourcePath }: DocumentIdentity): string {
  return JSON.stringify([storageIdentity, resourcePath]);
}

/** Whether the document is the resource or lies below it; both paths are canonical. No resource means all of them. */
export function isDocumentUnder(path: string, resource: string | null | undefined): boolean {
  return resource === null || resource === undefined || isAtOrBelow(path, resource);
}
