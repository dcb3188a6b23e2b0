/*
 * Sorts the entries of a folder into up to three zones, from top to bottom: folders, linked files
 * and unlinked files. Linked files are ordered by the folders they have links with, or, where
 * there are no folders, with the most linked one in the middle. The scene then asks for a small
 * vertical offset for each entry by its zone. The sizes at the end are shared, so that the width
 * of an open folder and the columns in it agree.
 */
import type { DataNode } from '../../../core/data-node.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';

export type RelationshipLayoutRole = 'folders' | 'linked' | 'unlinked';

export interface RelationshipLayoutEntry {
  readonly node: DataNode;
  readonly originalIndex: number;
  readonly relationshipCount: number;
}

/** Entries of one folder that stand together. */
export interface RelationshipLayoutZone {
  readonly role: RelationshipLayoutRole;
  readonly nodes: readonly RelationshipLayoutEntry[];
}

/** Files that are linked stand nearest to the folders that they are linked with. */
export function buildFolderRelationshipLayoutZones(
  nodes: readonly DataNode[],
  edges: readonly FolderRelationshipEdge[],
  relationshipCountByNode: ReadonlyMap<string, number>,
): readonly RelationshipLayoutZone[] {
  // The original index settles ties, so equal counts keep the order of the input.
  const entries = nodes.map((node, originalIndex) => ({
    node,
    originalIndex,
    relationshipCount: relationshipCountByNode.get(node.path) ?? 0,
  }));
  const folders = entries.filter(({ node }) => node.type === 'folder');
  const files = entries.filter(({ node }) => node.type !== 'folder');
  const linked = files.filter(({ relationshipCount }) => relationshipCount > 0);
  const zones: readonly RelationshipLayoutZone[] = [
    { role: 'folders', nodes: folders },
    {
      role: 'linked',
      nodes:
        folders.length === 0
          ? centerHighestRelationshipCount(linked)
          : orderByFolders(linked, folders, edges),
    },
    { role: 'unlinked', nodes: files.filter(({ relationshipCount }) => relationshipCount === 0) },
  ];
  return zones.filter(({ nodes: members }) => members.length > 0);
}

function orderByFolders(
  files: readonly RelationshipLayoutEntry[],
  folders: readonly RelationshipLayoutEntry[],
  edges: readonly FolderRelationshipEdge[],
): readonly RelationshipLayoutEntry[] {
  const places = new Map(folders.map(({ node }, place) => [node.path, place]));
  const sums = new Map<string, { weight: number; sum: number }>();
  // A link counts only if its other end is a folder of this group; links between files are passed
  // over.
  function add(file: string, folder: string, count: number): void {
    const place = places.get(folder);
    if (place === undefined) return;
    const { weight, sum } = sums.get(file) ?? { weight: 0, sum: 0 };
    sums.set(file, { weight: weight + count, sum: sum + place * count });
  }
  // The folder may be at either end, so both directions are tried.
  for (const { sourceId, targetId, count } of edges) {
    add(sourceId, targetId, count);
    add(targetId, sourceId, count);
  }
  // Files whose links all lead elsewhere go to the middle of the row.
  const middle = (folders.length - 1) / 2;
  const getAffinity = ({ node }: RelationshipLayoutEntry): number => {
    const own = sums.get(node.path);
    // The mean place of the linked folders, weighted by links: 3 links to folder 0 and 1 to folder
    // 2 give (0 * 3 + 2 * 1) / 4 = 0.5.
    return own ? own.sum / own.weight : middle;
  };
  return files.toSorted(
    (one, other) =>
      getAffinity(one) - getAffinity(other) ||
      other.relationshipCount - one.relationshipCount ||
      one.originalIndex - other.originalIndex,
  );
}

/** The most linked one in the middle, the others beside it by turns. */
export function centerHighestRelationshipCount(
  entries: readonly RelationshipLayoutEntry[],
): readonly RelationshipLayoutEntry[] {
  const ranked = entries.toSorted(
    (one, other) =>
      other.relationshipCount - one.relationshipCount || one.originalIndex - other.originalIndex,
  );
  const middle = Math.floor((entries.length - 1) / 2);
  // Of two places equally far from the middle, the left one comes first: five entries give 2, 1,
  // 3, 0, 4. Counts of 9, 7, 5, 3 and 1 thus end up as 3, 7, 9, 5, 1.
  const byDistance = [...entries.keys()].toSorted(
    (one, other) => Math.abs(one - middle) - Math.abs(other - middle) || one - other,
  );
  const placed: RelationshipLayoutEntry[] = [];
  // Filled out of order, but each place occurs once, so no hole remains.
  for (const [rank, place] of byDistance.entries()) placed[place] = ranked[rank]!;
  return placed;
}

/** Keeps a row from looking like a table. */
export function getFolderRelationshipLayoutOffset(
  index: number,
  size: number,
  role: RelationshipLayoutRole,
): number {
  if (size <= 1 || role === 'unlinked') return 0;
  // Adding 0 turns a rounded -0 into 0. The first offsets are 0, 7 and -2.
  if (role === 'linked') return Math.round(Math.sin(index * 1.7) * 7) + 0;
  const middle = (size - 1) / 2;
  // A shallow arc with its middle highest: five folders get 4, -1, -6, -1 and 4.
  return Math.round((Math.abs(index - middle) / Math.max(1, middle)) * 10 - 6) + 0;
}

export const RELATIONSHIP_NODE_WIDTH = 112;
export const EXPANDED_GROUP_MAX_COLUMNS = 5;
/** At the sides of an open folder, its border included. */
export const EXPANDED_GROUP_SIDES = 50;
export const EXPANDED_GROUP_HORIZONTAL_GAP = 32;

export function getExpandedFolderPreferredWidth(childCount: number): number {
  // An empty folder is still one column wide, 162, and from five children on the width stays at
  // 738.
  const columns = Math.min(EXPANDED_GROUP_MAX_COLUMNS, Math.max(1, Math.floor(childCount)));
  return (
    EXPANDED_GROUP_SIDES + columns * RELATIONSHIP_NODE_WIDTH + (columns - 1) * EXPANDED_GROUP_HORIZONTAL_GAP
  );
}
