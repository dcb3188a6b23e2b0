import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { MapLine, RelationshipLine, MapScene } from '../layout/map-scene.ts';

/** Lines of one look. They are drawn as one element: thousands of them would take longer than a frame. */
export interface LineBundle {
  readonly key: string;
  readonly strength: number;
  /** They go to the node that somebody drags, or to one in it. */
  readonly isMoving: boolean;
  readonly links: readonly RelationshipLine[];
  readonly path: string;
}

/** The browser draws in squares, and in each of them every bundle that goes through it. */
const MAX_LINKS = 50;

export function bundleLinks(
  links: readonly RelationshipLine[],
  draggedPath: string | null,
): readonly LineBundle[] {
  const bundles = new Map<string, LineBundle & { links: RelationshipLine[] }>();
  for (const [index, link] of links.entries()) {
    const { strength, sourceId, targetId } = link;
    const isMoving = draggedPath !== null && [sourceId, targetId].some((end) => isAtOrIn(end, draggedPath));
    const key = `${strength} ${isMoving} ${Math.floor(index / MAX_LINKS)}`;
    const known = bundles.get(key);
    if (known) known.links.push(link);
    else bundles.set(key, { key, strength, isMoving, links: [link], path: '' });
  }
  return [...bundles.values()].map((bundle) => ({
    ...bundle,
    path: bundle.links.map(({ path }) => path).join(' '),
  }));
}

interface LinkedNodes {
  readonly paths: ReadonlySet<string>;
  readonly links: readonly RelationshipLine[];
  readonly branches: string;
}

/** The lines of a node, and all nodes at their ends. */
export function findLinked(
  path: string | null,
  links: readonly RelationshipLine[],
  { hierarchy, routeBranch }: MapScene,
): LinkedNodes {
  const touches = ({ sourceId, targetId }: MapLine): boolean => sourceId === path || targetId === path;
  const [ownLinks, ownBranches] =
    path === null ? [[], []] : [links.filter(touches), hierarchy.filter(touches)];
  const ends = [...ownLinks, ...ownBranches].flatMap(({ sourceId, targetId }) => [sourceId, targetId]);
  return {
    paths: new Set(path === null ? [] : [path, ...ends]),
    links: ownLinks,
    branches: ownBranches.map(routeBranch).join(' '),
  };
}

export function isAtOrIn(path: string, folderPath: string): boolean {
  return `${normalizeNodePath(path)}/`.startsWith(`${normalizeNodePath(folderPath)}/`);
}
