import { normalizeDataResourcePath } from '../../../core/data-resource-path.ts';
import type { MarkdownBacklink, MarkdownLinkGraph } from '../../markdown-workspace.ts';
import {
  createLinkTargets,
  readMarkdownLinkTarget,
  readWikiLinkTarget,
  type LinkableDocument,
  type LinkableFolders,
  type ResolveLinkTarget,
} from './link-targets.ts';

/** Which documents link to which. Plain data, so that a worker can make it. */
export interface MarkdownLinkGraphIndexSnapshot {
  readonly indexedDocumentCount: number;
  /** Of so many documents some link is missing here, since there were too many. */
  readonly truncatedDocumentCount?: number;
  /** By the path that is linked to. */
  readonly backlinks: readonly (readonly [string, readonly MarkdownBacklink[]])[];
}

export const EMPTY_MARKDOWN_LINK_GRAPH_INDEX: MarkdownLinkGraphIndexSnapshot = Object.freeze({
  indexedDocumentCount: 0,
  backlinks: [],
});

export interface MarkdownLinkGraphOptions {
  readonly revision: number;
  readonly folders?: LinkableFolders;
  /** In lower case: somebody has looked for them everywhere. */
  readonly missingNames?: ReadonlySet<string>;
}

/** Answers where links lead. Nothing is looked through before the first question. */
export function createMarkdownLinkGraph(
  documents: readonly LinkableDocument[],
  { indexedDocumentCount, truncatedDocumentCount = 0, backlinks }: MarkdownLinkGraphIndexSnapshot,
  { revision, folders, missingNames }: MarkdownLinkGraphOptions,
): Required<MarkdownLinkGraph> {
  let resolveTarget: ResolveLinkTarget | null = null;
  const resolve: ResolveLinkTarget = (sourcePath, target) => {
    resolveTarget ??= createLinkTargets(documents, folders, missingNames);
    return resolveTarget(sourcePath, target);
  };
  const byTarget = new Map(backlinks);

  return Object.freeze({
    revision,
    documentCount: documents.length,
    indexedDocumentCount,
    truncatedDocumentCount,
    resolveWikiLink: (sourcePath, target) => resolve(sourcePath, readWikiLinkTarget(target)),
    resolveMarkdownLink(sourcePath, href) {
      const target = readMarkdownLinkTarget(href);
      return target && resolve(sourcePath, target);
    },
    getBacklinks: (path) => byTarget.get(normalizeDataResourcePath(path) ?? '') ?? [],
  });
}
