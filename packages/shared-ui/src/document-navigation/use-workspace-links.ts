/*
 * Builds the handlers through which viewers follow links. Links within the workspace become a list
 * of candidate paths that are looked up in turn, while web addresses go to the host's callback if
 * there is one. Both routes use stable callbacks, so the memoized result is rebuilt only when
 * their identity or the presence of that callback changes.
 */
import { useMemo } from 'react';
import type { DataNode } from '../core/data-node.ts';
import { useStableEventCallback } from '../scrolling/use-stable-event-callback.ts';
import type { ViewerEnvironment } from '../viewers/viewer-contract.ts';
import { createDocumentNavigationPort } from './document-navigation.ts';

interface WorkspaceLinksOptions {
  /** Looks for the entry in storage too. */
  readonly reveal: (path: string) => Promise<DataNode | null>;
  readonly navigate: (node: DataNode) => Promise<boolean>;
  readonly onOpenExternalUrl: ((href: string) => void | Promise<void>) | undefined;
}

type WorkspaceLinks = Pick<ViewerEnvironment, 'documentNavigation' | 'markdownEnvironment'>;

/** What viewers need to follow the links in their documents. */
export function useWorkspaceLinks(options: WorkspaceLinksOptions): WorkspaceLinks {
  const openCandidates = useStableEventCallback(async (paths: readonly string[]) => {
    // The order of the paths is their priority. For `['a.md', 'b.md']` with only `b.md` found, the
    // first lookup gives null and the second is opened. If none is found, nothing happens.
    for (const path of paths) {
      const node = await options.reveal(path);
      if (!node) continue;
      // The first entry found ends the search, even if `navigate` resolves to false.
      await options.navigate(node);
      return;
    }
  });
  const openAddress = useStableEventCallback(async (href: string) => options.onOpenExternalUrl?.(href));
  const canOpenAddresses = options.onOpenExternalUrl !== undefined;
  return useMemo(() => {
    // Without a host callback the key is absent from both objects, not merely a function that does
    // nothing.
    const external = canOpenAddresses ? { openExternalUrl: openAddress } : {};
    return {
      // Links between documents wait for the graph that reads them.
      documentNavigation: createDocumentNavigationPort({
        openWorkspaceCandidates: openCandidates,
        ...external,
      }),
      markdownEnvironment: {
        linkGraph: null,
        linkCommands: {
          // A link known to exist opens its own path and ignores the candidates. Otherwise the
          // candidates are tried, and an empty list opens nothing.
          openWikiLink: ({ exists, path, candidatePaths = [] }) =>
            void openCandidates(exists && path !== null ? [path] : candidatePaths),
          openPath: (path) => void openCandidates([path]),
          ...external,
        },
        assetUrlResolver: null,
        assetResolverRevision: 1,
      },
    };
  }, [canOpenAddresses, openCandidates, openAddress]);
}
