/*
 * Lays the disclosed tree out in rows, with the root on top. Leaves are numbered from left to
 * right, which settles the width of the scene, while the greatest depth settles its height. Slots
 * have to be assigned before any place is computed, because a parent's slot follows from those of
 * its children.
 */
import type { DataNode } from '../../../core/data-node.ts';
import {
  createDisclosureTree,
  flattenTree,
  listHierarchyEdges,
  type DisclosureTreeInput,
  type DisclosureTreeNode,
  type RadialRelationshipHierarchyEdge,
  type ScenePoint,
} from './disclosure-tree.ts';

export interface LayeredRelationshipLayoutNode extends ScenePoint {
  readonly node: DataNode;
  readonly depth: number;
  readonly parentPath: string | null;
}

/** The root above, and a row for each depth. Lengths are pixels at zoom 1, and places those of the centres. */
export interface LayeredRelationshipSceneLayout {
  readonly width: number;
  readonly height: number;
  /** The place of the root. */
  readonly anchor: ScenePoint;
  readonly nodes: readonly LayeredRelationshipLayoutNode[];
  readonly positions: ReadonlyMap<string, LayeredRelationshipLayoutNode>;
  readonly hierarchyEdges: readonly RadialRelationshipHierarchyEdge[];
}

const LAYERED_RELATIONSHIP_HORIZONTAL_GAP = 148;
const LAYERED_RELATIONSHIP_VERTICAL_GAP = 152;
const LAYERED_RELATIONSHIP_HORIZONTAL_PADDING = 124;
const LAYERED_RELATIONSHIP_TOP_PADDING = 96;
const LAYERED_RELATIONSHIP_BOTTOM_PADDING = 112;
const LAYERED_RELATIONSHIP_SCENE_MIN_WIDTH = 760;
const LAYERED_RELATIONSHIP_SCENE_MIN_HEIGHT = 560;

export function buildLayeredRelationshipSceneLayout(
  input: DisclosureTreeInput,
): LayeredRelationshipSceneLayout {
  const tree = createDisclosureTree(input);
  // Keyed by the tree's own objects, which `flattenTree` hands on without copying.
  const slots = new Map<DisclosureTreeNode, number>();
  // Counting starts at 0, so the next free slot is also the number of leaves, at least 1.
  const leafCount = assignHorizontalSlots(tree, 0, slots);
  const entries = flattenTree(tree);
  const maxDepth = entries.reduce((deepest, { depth }) => Math.max(deepest, depth), 0);

  // From the centre of the first leaf to that of the last: 0 for a single leaf.
  const contentWidth = (leafCount - 1) * LAYERED_RELATIONSHIP_HORIZONTAL_GAP;
  const width = Math.max(
    LAYERED_RELATIONSHIP_SCENE_MIN_WIDTH,
    contentWidth + 2 * LAYERED_RELATIONSHIP_HORIZONTAL_PADDING,
  );
  const contentHeight = maxDepth * LAYERED_RELATIONSHIP_VERTICAL_GAP;
  const height = Math.max(
    LAYERED_RELATIONSHIP_SCENE_MIN_HEIGHT,
    LAYERED_RELATIONSHIP_TOP_PADDING + contentHeight + LAYERED_RELATIONSHIP_BOTTOM_PADDING,
  );
  const nodes = entries.map((entry): LayeredRelationshipLayoutNode => {
    const { node, depth, parentPath } = entry;
    // Content narrower than the scene is centred. Three leaves span 296 in a width of 760, so they
    // stand at 232, 380 and 528.
    const x = (width - contentWidth) / 2 + slots.get(entry)! * LAYERED_RELATIONSHIP_HORIZONTAL_GAP;
    // Rows are counted from the top, so spare height stays below them.
    const y = LAYERED_RELATIONSHIP_TOP_PADDING + depth * LAYERED_RELATIONSHIP_VERTICAL_GAP;
    return { node, depth, parentPath, x, y };
  });
  // The root comes first in the flattened list, which is never empty.
  const [{ x, y }] = nodes as [LayeredRelationshipLayoutNode];
  return {
    width,
    height,
    anchor: { x, y },
    nodes,
    positions: new Map(nodes.map((each) => [each.node.path, each])),
    hierarchyEdges: listHierarchyEdges(nodes),
  };
}

/** Every leaf takes the next slot, and a parent stands over the middle of its children. Returns the next free slot. */
function assignHorizontalSlots(
  entry: DisclosureTreeNode,
  freeSlot: number,
  slots: Map<DisclosureTreeNode, number>,
): number {
  const { children } = entry;
  if (children.length === 0) {
    slots.set(entry, freeSlot);
    return freeSlot + 1;
  }
  const next = children.reduce((free, child) => assignHorizontalSlots(child, free, slots), freeSlot);
  // Halfway between the first and the last child, so slots can be fractions. If a folder has
  // leaves at 0 and 1, it stands at 0.5; with a further leaf at 2 beside it, their parent stands
  // at 1.25.
  slots.set(entry, (slots.get(children[0]!)! + slots.get(children.at(-1)!)!) / 2);
  return next;
}
