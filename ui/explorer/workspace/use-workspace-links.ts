import { useMemo } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import { normalizeDataResourcePath } from '../../core/data-resource-path.ts';
import type { WorkspaceTree } from './workspace-tree.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { ViewerEnvironment } from '../../viewers/viewer-contract.ts';
import { createDocumentNavigationPort } from '../../documents/links/document-navigation.ts';

interface WorkspaceLinksOptions {
  readonly tree: Pick<WorkspaceTree, 'loadLinkedPathNode' | 'loadFolder'>;
  readonly requestActiveNodeChange: (node: DataNode) => Promise<boolean>;
  readonly onOpenExternalUrl: ((href: string) => void | Promise<void>) | undefined;
}

type WorkspaceLinks = Pick<ViewerEnvironment, 'documentNavigation' | 'markdownEnvironment'>;

/** What viewers need to follow the links in their documents. */
export function useWorkspaceLinks(options: WorkspaceLinksOptions): WorkspaceLinks {
  /** Opens the first of them that exists. */
  const openMarkdownLinkCandidates = useStableEventCallback(async (paths: readonly string[]) => {
    const { tree, requestActiveNodeChange } = options;
    for (const path of new Set(paths.map(normalizeDataResourcePath))) {
      const node = path === null ? null : await tree.loadLinkedPathNode(path);
      if (!node) continue;
      const isAccepted = await requestActiveNodeChange(node);
      if (isAccepted && node.type === 'folder') await tree.loadFolder(node.path);
      return;
    }
  });
  const openAddress = useStableEventCallback(async (href: string) => options.onOpenExternalUrl?.(href));
  const canOpenAddresses = options.onOpenExternalUrl !== undefined;
  return useMemo(() => {
    const external = canOpenAddresses ? { openExternalUrl: openAddress } : {};
    return {
      // Links between documents wait for the graph that reads them.
      documentNavigation: createDocumentNavigationPort({
        openWorkspaceCandidates: openMarkdownLinkCandidates,
        ...external,
      }),
      markdownEnvironment: {
        linkGraph: null,
        linkCommands: {
          openWikiLink: ({ exists, path, candidatePaths = [] }) =>
            void openMarkdownLinkCandidates(exists && path !== null ? [path] : candidatePaths),
          openPath: (path) => void openMarkdownLinkCandidates([path]),
          ...external,
        },
        assetUrlResolver: null,
        assetResolverRevision: 1,
      },
    };
  }, [canOpenAddresses, openMarkdownLinkCandidates, openAddress]);
}
