/*
 * Derives from the loaded tree what links may point to, and hands out the same object until
 * document paths or folder states differ. Names that were searched for in vain are kept beside it
 * until then, and each replacement raises the revision.
 */
import { useState } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { LinkableFolders } from '../../viewers/markdown/links/link-targets.ts';
import { listLoadedNodes } from './loaded-nodes.ts';

/** What the documents of a workspace may link to. */
export interface LinkableDocuments {
  readonly documents: readonly DataNode[];
  readonly folders: LinkableFolders;
  /** Somebody has looked for them everywhere, since the documents have last changed. */
  readonly missingNames: ReadonlySet<string>;
  /** Grows with every change. */
  readonly revision: number;
}

/** Stays the same until a document comes, goes or gets another name. */
export function useLinkableDocuments(nodes: readonly DataNode[]): {
  readonly linkable: LinkableDocuments;
  readonly noteMissing: (name: string) => void;
} {
  const [known, setKnown] = useState(() => ({ nodes, linkable: describe(collectLinkable(nodes), 1) }));
  const [noteMissing] = useState(
    () => (name: string) =>
      setKnown(({ nodes: sameNodes, linkable: { missingNames, revision, ...found } }) => {
        // Lower case, so that spellings which differ only in case count as one name.
        const names = new Set([...missingNames, name.toLowerCase()]);
        return { nodes: sameNodes, linkable: describe(found, revision + 1, names) };
      }),
  );
  if (known.nodes === nodes) return { linkable: known.linkable, noteMissing };
  const found = collectLinkable(nodes);
  const { linkable: before } = known;
  // The missing names are left out on purpose: a document that has just come may bear one of them.
  const linkable = isSame(found, before) ? before : describe(found, before.revision + 1);
  setKnown({ nodes, linkable });
  return { linkable, noteMissing };
}

type Found = Pick<LinkableDocuments, 'documents' | 'folders'>;

function describe(found: Found, revision: number, missingNames: ReadonlySet<string> = new Set()) {
  return { ...found, revision, missingNames };
}

function collectLinkable(nodes: readonly DataNode[]): Found {
  const documents: DataNode[] = [];
  const folders = new Map<string, boolean>();
  for (const node of listLoadedNodes(nodes)) {
    // The flag tells whether a folder is listed to its end. Children not loaded give false, a last
    // child with moreFollow gives false, and a loaded but empty folder gives true.
    if (node.type !== 'folder') documents.push(node);
    else folders.set(node.path, node.children ? !node.children.at(-1)?.moreFollow : false);
  }
  return { documents, folders };
}

function isSame(one: Found, other: Found): boolean {
  // The order of documents counts, that of folders does not. Equal sizes are checked first, since
  // the loop alone would miss additional entries in the other one.
  return (
    one.documents.length === other.documents.length &&
    one.documents.every(({ path }, index) => path === other.documents[index]!.path) &&
    one.folders.size === other.folders.size &&
    one.folders.entries().every(([path, isListed]) => other.folders.get(path) === isListed)
  );
}
