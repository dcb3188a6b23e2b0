import { isDataResourceUri, resolveDataResourcePath } from '../../../core/data-resource-path.ts';
import { parseResourceUri } from '../../../core/resource-uri.ts';
import { readMarkdownLinkTarget } from './link-targets.ts';

/**
 * The file that a document means by the address of a picture or a film. Null for one outside its folder of the window.
 * What a link was found to lead to is taken as it is.
 */
export function resolveMarkdownAssetPath(sourcePath: string, reference: string): string | null {
  if (isInSameWindow(sourcePath, reference)) return reference;
  const link = readMarkdownLinkTarget(reference);
  return link && resolveDataResourcePath(sourcePath, link.targetPath);
}

function isInSameWindow(source: string, reference: string): boolean {
  if (!isDataResourceUri(source) || !isDataResourceUri(reference)) return false;
  const [one, other] = [parseResourceUri(source), parseResourceUri(reference)];
  return one.scheme === other.scheme && one.authority === other.authority;
}
