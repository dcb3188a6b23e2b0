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

/** Angles are in radians: 0 points right, and growing ones turn clockwise. */
export interface RadialRelationshipLayoutNode extends ScenePoint {
  readonly node: DataNode;
  readonly depth: number;
  readonly parentPath: string | null;
  readonly angle: number;
  readonly radius: number;
}

/** The root in the middle, and a ring for each depth. Lengths are pixels at zoom 1, and places those of the centres. */
export interface RadialRelationshipSceneLayout {
  readonly width: number;
  readonly height: number;
  readonly center: ScenePoint;
  /** Beginning with that of depth 1. */
  readonly ringRadii: readonly number[];
  readonly nodes: readonly RadialRelationshipLayoutNode[];
  readonly positions: ReadonlyMap<string, RadialRelationshipLayoutNode>;
  readonly hierarchyEdges: readonly RadialRelationshipHierarchyEdge[];
}

/** At least. */
export const RADIAL_RELATIONSHIP_RING_GAP = 148;
/** The room of a node on its ring. */
const RADIAL_RELATIONSHIP_NODE_ARC_LENGTH = 132;
const RADIAL_RELATIONSHIP_SCENE_PADDING = 124;
const RADIAL_RELATIONSHIP_SCENE_MIN_SIZE = 760;

const TOP = -Math.PI / 2;

interface WeighedNode extends DisclosureTreeNode {
  /** How many leaves can be seen below it. */
  readonly weight: number;
  readonly children: readonly WeighedNode[];
}

export function buildRadialRelationshipSceneLayout(
  input: DisclosureTreeInput,
): RadialRelationshipSceneLayout {
  const tree = weigh(createDisclosureTree(input));
  const entries = flattenTree(tree);
  const ringRadii = measureRings(entries);
  const outerRadius = ringRadii.at(-1) ?? 0;
  const side = Math.max(
    RADIAL_RELATIONSHIP_SCENE_MIN_SIZE,
    Math.ceil((outerRadius + RADIAL_RELATIONSHIP_SCENE_PADDING) * 2),
  );
  const center = { x: side / 2, y: side / 2 };
  const angles = new Map<WeighedNode, number>([[tree, TOP]]);
  assignRadialChildSectors(tree, TOP, TOP + 2 * Math.PI, angles);
  const nodes = entries.map((entry): RadialRelationshipLayoutNode => {
    const { node, depth, parentPath } = entry;
    const angle = angles.get(entry)!;
    const radius = depth === 0 ? 0 : ringRadii[depth - 1]!;
    const x = center.x + Math.cos(angle) * radius;
    const y = center.y + Math.sin(angle) * radius;
    return { node, depth, parentPath, angle, radius, x, y };
  });
  return {
    width: side,
    height: side,
    center,
    ringRadii,
    nodes,
    positions: new Map(nodes.map((each) => [each.node.path, each])),
    hierarchyEdges: listHierarchyEdges(nodes),
  };
}

function weigh(entry: DisclosureTreeNode): WeighedNode {
  const children = entry.children.map(weigh);
  const weight = children.reduce((sum, child) => sum + child.weight, 0) || 1;
  return { ...entry, children, weight };
}

/** Every ring has room for its nodes, and lies outside the one before. */
function measureRings(entries: readonly WeighedNode[]): readonly number[] {
  const counts: number[] = [];
  for (const { depth } of entries) if (depth > 0) counts[depth - 1] = (counts[depth - 1] ?? 0) + 1;
  let radius = 0;
  return counts.map((count) => {
    const needed = (count * RADIAL_RELATIONSHIP_NODE_ARC_LENGTH) / (2 * Math.PI);
    radius = Math.ceil(Math.max(radius + RADIAL_RELATIONSHIP_RING_GAP, needed));
    return radius;
  });
}

/** Every subtree has a sector of its own, so that no line to a parent crosses another branch. */
function assignRadialChildSectors(
  { children, weight }: WeighedNode,
  start: number,
  end: number,
  angles: Map<WeighedNode, number>,
): void {
  let cursor = start;
  for (const child of children) {
    const span = ((end - start) * child.weight) / weight;
    const margin = Math.min(0.06, 0.08 * span);
    angles.set(child, cursor + span / 2);
    assignRadialChildSectors(child, cursor + margin, cursor + span - margin, angles);
    cursor += span;
  }
}
