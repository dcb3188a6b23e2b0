import { useState } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { LinkableFolders } from '../../viewers/markdown/links/link-targets.ts';
import { listLoadedNodes } from './loaded-nodes.ts';

/** What the documents of a workspace may link to. */
export interface LinkableDocuments {
  readonly documents: readonly DataNode[];
  readonly folders: LinkableFolders;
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
  const folders = new Map<string, boolean>();
  for (const node of listLoadedNodes(nodes)) {
    if (node.type !== 'folder') documents.push(node);
    else folders.set(node.path, node.children ? !node.children.at(-1)?.moreFollow : false);
  }
  return { documents, folders };
}

function isSame(one: Found, other: Found): boolean {
  return (
    one.documents.length === other.documents.length &&
    one.documents.every(({ path }, index) => path === other.documents[index]!.path) &&
    one.folders.size === other.folders.size &&
    one.folders.entries().every(([path, isListed]) => other.folders.get(path) === isListed)
  );
}
