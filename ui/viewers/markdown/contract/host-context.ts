import { Facet } from '@codemirror/state';
import {
  EMPTY_MARKDOWN_LINK_COMMANDS,
  type MarkdownAssetUrlResolver,
  type MarkdownLinkCommands,
  type MarkdownLinkGraph,
} from '../../markdown-workspace.ts';

/*
 * What the host of an editor knows of the workspace around its document. Decorations and widgets read it from the state
 * of the editor; of each value the last provider counts.
 */

export const markdownLinkGraphFacet = lastOr<MarkdownLinkGraph | null>(null);
export const markdownLinkCommandsFacet = lastOr<MarkdownLinkCommands>(EMPTY_MARKDOWN_LINK_COMMANDS);
export const markdownDocumentPathFacet = lastOr('');
export const markdownAssetUrlResolverFacet = lastOr<MarkdownAssetUrlResolver | null>(null);

function lastOr<Value>(otherwise: Value): Facet<Value, Value> {
  return Facet.define<Value, Value>({
    combine: (values) => (values.length > 0 ? values.at(-1)! : otherwise),
  });
}
