/*
 * Makes a map scene of a folder tree, either in rings or in rows. Both ways first have a layout
 * place the nodes, then wrap the route functions of that shape into one common form. A shared step
 * turns places and routes into the scene's nodes, its lookup by path and its lines, so it needs to
 * know nothing of rings or rows. The visible bounds come from the places alone, with a padding
 * that depends on the shape.
 */
import type { DataNode } from '../../../core/data-node.ts';
import type { DisclosureTreeInput, RadialRelationshipHierarchyEdge, ScenePoint } from './disclosure-tree.ts';
import { buildLayeredRelationshipSceneLayout, type LayeredRelationshipLayoutNode } from './layered-layout.ts';
import type { MapNode, MapScene, SceneBounds } from './map-scene.ts';
import { buildRadialRelationshipSceneLayout } from './radial-layout.ts';
import {
  NODE_INSET,
  ROOT_INSET,
  routeLayeredBranches,
  routeLayeredHierarchyRelationships,
  routeLayeredReferenceRelationship,
  routeRadialBranches,
  routeRadialHierarchyRelationships,
  routeRadialReferenceRelationship,
} from './relationship-routes.ts';

interface TreePlace extends ScenePoint {
  readonly node: DataNode;
  readonly depth: number;
}

/**
 * The type of a place is left open so that the routes get the layout's own nodes back, with
 * whatever fields they need beyond these.
 */
interface TreeLayout<Place extends TreePlace> {
  readonly nodes: readonly Place[];
  readonly positions: ReadonlyMap<string, Place>;
  readonly hierarchyEdges: readonly RadialRelationshipHierarchyEdge[];
}

/** How lines go from a folder to its entries. */
interface TreeRoutes<Place> {
  readonly routeOne: (source: Place, target: Place) => string;
  readonly routeAll: (source: Place, targets: readonly Place[]) => string;
}

/** The map's folder in the middle, and a ring around it for each level. */
export function createRadialScene(input: DisclosureTreeInput): MapScene {
  const layout = buildRadialRelationshipSceneLayout(input);
  const { center } = layout;
  return {
    ...describeTree(layout, input, {
      // The route function takes a list and names its results. Here one line goes in and only its
      // path is read, so the id may be empty.
      routeOne: (source, target) =>
        routeRadialHierarchyRelationships([{ id: '', center, source, target }])[0]!.path,
      routeAll: (source, targets) => routeRadialBranches(center, source, targets),
    }),
    routeLink: (source, target) => routeRadialReferenceRelationship(source, target, center),
    center,
    bounds: getVisibleBounds(layout.nodes, { x: 118, y: 118 }),
  };
}

/** The map's folder above, and a row below it for each level. */
export function createLayeredScene(input: DisclosureTreeInput): MapScene {
  const layout = buildLayeredRelationshipSceneLayout(input);
  // The routes need to know how far from a node's place a line ends, which the layout does not
  // tell. Depth 0 is the root, which has an inset of its own.
  const withInset = ({ x, y, depth }: LayeredRelationshipLayoutNode) => ({
    x,
    y,
    inset: depth === 0 ? ROOT_INSET : NODE_INSET,
  });
  return {
    ...describeTree(layout, input, {
      routeOne(source, target) {
        const ends = { source: withInset(source), target: withInset(target) };
        return routeLayeredHierarchyRelationships([{ id: '', ...ends }])[0]!.path;
      },
      routeAll: (source, targets) => routeLayeredBranches(withInset(source), targets.map(withInset)),
    }),
    routeLink: routeLayeredReferenceRelationship,
    center: layout.anchor,
    bounds: getVisibleBounds(layout.nodes, { x: 118, y: 88 }),
  };
}

function describeTree<Place extends TreePlace>(
  { nodes: places, positions, hierarchyEdges }: TreeLayout<Place>,
  { expandedFolderPaths }: DisclosureTreeInput,
  { routeOne, routeAll }: TreeRoutes<Place>,
): Pick<MapScene, 'nodes' | 'places' | 'hierarchy' | 'routeBranch' | 'branches'> {
  const nodes = places.map(({ node, depth, x, y }): MapNode => {
    // The root is not marked as open, even when its path is among the expanded ones. Nor is a file
    // whose path is there.
    const isOpen = depth > 0 && node.type === 'folder' && expandedFolderPaths.has(node.path);
    return { node, depth, x, y, isOpen };
  });
  // One path is drawn for each parent with all its children, rather than one for each edge. Both
  // ends of an edge must have a position, as they are looked up without a check.
  const byParent = Map.groupBy(hierarchyEdges, ({ sourceId }) => sourceId);
  const branches = [...byParent].map(([parent, edges]) =>
    routeAll(
      positions.get(parent)!,
      edges.map(({ targetId }) => positions.get(targetId)!),
    ),
  );
  const byPath = new Map(nodes.map((each) => [each.node.path, each]));
  return {
    nodes,
    places: byPath,
    hierarchy: hierarchyEdges,
    // Routes a single edge when asked, from the same positions as the joined branches.
    routeBranch: ({ sourceId, targetId }) => routeOne(positions.get(sourceId)!, positions.get(targetId)!),
    branches: branches.join(' '),
  };
}

const MIN_VISIBLE_SIZE = 240;

/** The room that the nodes take up, given that of one node to each side of its place. */
function getVisibleBounds(
  nodes: readonly ScenePoint[],
  padding: { readonly x: number; readonly y: number },
): SceneBounds {
  // Needs at least one node, or the center would be NaN. The layouts list the root even for an
  // empty folder.
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const { x, y } of nodes) {
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  // A lone node in a radial scene would get 0 + 2 * 118 = 236, so the minimum of 240 holds. With
  // three entries on a ring of 148 the width is 256.34 + 236 = 492.34, and the center's y is (306
  // + 528) / 2 = 417, not the 380 of the root.
  return {
    center: { x: (left + right) / 2, y: (top + bottom) / 2 },
    width: Math.max(MIN_VISIBLE_SIZE, right - left + 2 * padding.x),
    height: Math.max(MIN_VISIBLE_SIZE, bottom - top + 2 * padding.y),
  };
}
