import { isDataResourceUri } from '../core/data-resource-path.ts';
import { canonicalizeResourcePath, type CanonicalResourcePath } from '../core/resource-path.ts';
import { canonicalizeResourceUri, type ResourceUri } from '../core/resource-uri.ts';

/** The one spelling under which a document is known in its storage. */
export function canonicalizeDocumentResourcePath(path: string): CanonicalResourcePath | ResourceUri {
  return isDataResourceUri(path) ? canonicalizeResourceUri(path) : canonicalizeResourcePath(path);
}

/** Without a resource it is the empty path, and everything lies below that. */
export function canonicalizeFolder(resource: string | null | undefined): string {
  return resource ? canonicalizeDocumentResourcePath(resource) : '';
}
