import { useState } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import { listLoadedNodes } from './loaded-nodes.ts';

/** What the documents of a workspace may link to. */
export interface LinkableDocuments {
  readonly documents: readonly DataNode[];
  /** Folders whose entries are not known, or not all of them. */
  readonly unlistedFolders: ReadonlySet<string>;
  /** Grows with every change. */
  readonly revision: number;
}

/** Stays the same until a document comes, goes or gets another name. */
export function useLinkableDocuments(nodes: readonly DataNode[]): LinkableDocuments {
  const [known, setKnown] = useState(() => ({ nodes, linkable: { ...collectLinkable(nodes), revision: 1 } }));
  if (known.nodes === nodes) return known.linkable;
  const found = collectLinkable(nodes);
  const { linkable: before } = known;
  const linkable = isSame(found, before) ? before : { ...found, revision: before.revision + 1 };
  setKnown({ nodes, linkable });
  return linkable;
}

type Found = Omit<LinkableDocuments, 'revision'>;

function collectLinkable(nodes: readonly DataNode[]): Found {
  const documents: DataNode[] = [];
  const unlistedFolders = new Set<string>();
  for (const node of listLoadedNodes(nodes)) {
    if (node.type !== 'folder') documents.push(node);
    else if (!node.children || node.children.at(-1)?.moreFollow) unlistedFolders.add(node.path);
  }
  return { documents, unlistedFolders };
}

function isSame(one: Found, other: Found): boolean {
  return (
    one.documents.length === other.documents.length &&
    one.documents.every(({ path }, index) => path === other.documents[index]!.path) &&
    one.unlistedFolders.symmetricDifference(other.unlistedFolders).size === 0
  );
}
