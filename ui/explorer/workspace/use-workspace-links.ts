/*
 * Builds the two objects through which viewers follow links: a navigation port for documents and
 * an environment for Markdown. Both open their targets through openMarkdownLinkCandidates, which
 * finds a path in the tree and asks for it to become active. A wiki link that finds nothing there
 * is searched for by name in the storage, and a name that does not exist goes back into the link
 * graph through noteMissing. The graph is made anew when the linkable documents or the backlink
 * index change, while the commands that open links do not depend on it.
 */
import { useMemo, useRef } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { normalizeDataResourcePath } from '../../core/data-resource-path.ts';
import { acquireFileResource } from '../../documents/inputs/file-resource-pool.ts';
import {
  createDocumentNavigationPort,
  type DocumentNavigationPort,
} from '../../documents/links/document-navigation.ts';
import type { DocumentReferenceSyntax } from '../../documents/links/document-references.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type {
  MarkdownAssetUrlResolver,
  MarkdownWikiLinkResolvedTarget,
  MarkdownWorkspaceEnvironment,
} from '../../viewers/markdown-workspace.ts';
import { resolveMarkdownAssetPath } from '../../viewers/markdown/links/asset-path.ts';
import { createMarkdownLinkGraph } from '../../viewers/markdown/links/link-graph.ts';
import { findMarkdownLinkTokens, findWikiLinkTokens } from '../../viewers/markdown/links/link-syntax.ts';
import { findDocumentByName } from './find-document-by-name.ts';
import { useBacklinks } from './use-backlinks.ts';
import { useLinkableDocuments } from './use-linkable-documents.ts';
import type { WorkspaceTree } from './workspace-tree.ts';

interface WorkspaceLinksOptions {
  readonly tree: Pick<WorkspaceTree, 'loadLinkedPathNode' | 'loadFolder'>;
  readonly nodes: readonly DataNode[];
  readonly dataPort: DataPort;
  readonly requestActiveNodeChange: (node: DataNode) => Promise<boolean>;
  readonly onOpenExternalUrl: ((href: string) => void | Promise<void>) | undefined;
}

interface WorkspaceLinks {
  readonly documentNavigation: DocumentNavigationPort;
  readonly markdownEnvironment: MarkdownWorkspaceEnvironment;
}

/**
 * Text with several links gives the first one, text without any gives null.
 */
const markdown = {
  findWikiLink: (text: string) => findWikiLinkTokens(text)[0] ?? null,
  findMarkdownLink: (text: string) => findMarkdownLinkTokens(text)[0] ?? null,
};

/** What viewers need to follow the links in their documents, and to show the pictures that those name. */
export function useWorkspaceLinks(options: WorkspaceLinksOptions): WorkspaceLinks {
  const { nodes, dataPort } = options;
  const { linkable, noteMissing } = useLinkableDocuments(nodes);
  const { documents, folders, missingNames, revision } = linkable;
  const { index, ask } = useBacklinks(dataPort, documents);
  const linkGraph = useMemo(() => {
    const graph = createMarkdownLinkGraph(documents, index, { revision, folders, missingNames });
    // Reading backlinks also calls ask, which the other methods of the graph do not do here.
    const getBacklinks = (path: string) => {
      ask();
      return graph.getBacklinks(path);
    };
    return { ...graph, getBacklinks };
  }, [documents, index, revision, folders, missingNames, ask]);

  /** Opens the first of them that exists; false when there is none. */
  const openMarkdownLinkCandidates = useStableEventCallback(async (paths: readonly string[]) => {
    const { tree, requestActiveNodeChange } = options;
    // Duplicates are removed after normalizing, so two spellings of one path are looked up once.
    // Paths that cannot be normalized are null and are passed over.
    for (const path of new Set(paths.map(normalizeDataResourcePath))) {
      const node = path === null ? null : await tree.loadLinkedPathNode(path);
      if (!node) continue;
      // A refusal still ends in true, because the target exists. With false, openLinkedDocument
      // would go on to search for it by name.
      const isAccepted = await requestActiveNodeChange(node);
      if (isAccepted && node.type === 'folder') await tree.loadFolder(node.path);
      return true;
    }
    return false;
  });
  const latestLink = useRef<object>(null);
  const openLinkedDocument = useStableEventCallback(async (target: MarkdownWikiLinkResolvedTarget) => {
    // The search by name may take long. If another wiki link is followed meanwhile, the older one
    // no longer opens its document, but a name that was not found is still noted.
    latestLink.current = target;
    if (await openMarkdownLinkCandidates(target.candidatePaths)) return true;
    const path = await findDocumentByName(dataPort, target.unreadFolders, target.name);
    if (path === null) noteMissing(target.name);
    else if (latestLink.current === target) await openMarkdownLinkCandidates([path]);
    // Tells whether the document exists, not whether it was opened.
    return path !== null;
  });
  const openAddress = useStableEventCallback(async (href: string) => options.onOpenExternalUrl?.(href));
  const canOpenAddresses = options.onOpenExternalUrl !== undefined;
  // Without a handler the command is left out altogether. Only its presence is a dependency, so a
  // host that passes a new function on each render does not cause a new port.
  const external = useMemo(
    () => (canOpenAddresses ? { openExternalUrl: openAddress } : {}),
    [canOpenAddresses, openAddress],
  );
  const linkCommands = useMemo(
    (): MarkdownWorkspaceEnvironment['linkCommands'] => ({
      openWikiLink: openLinkedDocument,
      openPath: (path) => void openMarkdownLinkCandidates([path]),
      ...external,
    }),
    [external, openLinkedDocument, openMarkdownLinkCandidates],
  );
  /** Looks in the latest graph, so that the port stays the same for viewers that only open links. */
  const resolveWorkspaceReference = useStableEventCallback(
    (source: string, target: string, syntax: DocumentReferenceSyntax) =>
      syntax === 'wiki-link'
        ? linkGraph.resolveWikiLink(source, target)
        : linkGraph.resolveMarkdownLink(source, target),
  );
  const documentNavigation = useMemo(
    () =>
      createDocumentNavigationPort({
        markdown,
        resolveWorkspaceReference,
        openWorkspaceCandidates: async (paths) => {
          await openMarkdownLinkCandidates(paths);
        },
        ...external,
      }),
    [resolveWorkspaceReference, external, openMarkdownLinkCandidates],
  );
  // Tied to the storage alone, so pictures keep their resolver while the tree changes.
  const assetUrlResolver = useMadeFor([dataPort], () => createAssetResolver(dataPort));
  const markdownEnvironment = useMemo(
    () => ({ linkGraph, linkCommands, assetUrlResolver }),
    [linkGraph, linkCommands, assetUrlResolver],
  );
  return { documentNavigation, markdownEnvironment };
}

/** A picture that changes gets another address, of which its viewer hears. */
function createAssetResolver(port: DataPort): MarkdownAssetUrlResolver | null {
  // Null tells that this storage has no addresses for files at all. For a single picture, a path
  // that cannot be resolved or a request that fails also gives null in place of a rejection.
  if (!port.getFileUrl) return null;
  return async (sourcePath, href, signal) => {
    const path = resolveMarkdownAssetPath(sourcePath, href);
    if (path === null) return null;
    return acquireFileResource(port, path, { purpose: 'markdown-asset' }, signal).catch(() => null);
  };
}
