/*
 * Builds the scene in which folders open in place as frames around their entries. The corners of
 * the top nodes come from `arrangeScene`; from there `place` goes down into open folders, while
 * `arrangeEntries` gives each one its size and the corners of its entries relative to its own.
 * Sizes are thus found from the inside out, and places from the outside in. Since frames show what
 * belongs to a folder, there are no hierarchy lines, and links run straight between glyphs.
 */
import type { DataNode } from '../../../core/data-node.ts';
import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { ScenePoint } from './disclosure-tree.ts';
import {
  buildFolderRelationshipLayoutZones,
  EXPANDED_GROUP_HORIZONTAL_GAP,
  EXPANDED_GROUP_SIDES,
  getFolderRelationshipLayoutOffset,
  RELATIONSHIP_NODE_WIDTH,
} from './layout-zones.ts';
import type { MapNode, MapScene, SceneFrame } from './map-scene.ts';
import { routeStraightRelationships } from './relationship-routes.ts';
import {
  arrangeScene,
  getExpandedFolderWidth,
  RELATIONSHIP_NODE_HEIGHT,
  type FolderRelationshipSceneLayoutInput,
} from './scene-layout.ts';

const GLYPH_SIZE = 24;
/** From the corner of a closed node to the middle of its glyph. */
export const GLYPH_IN_CARD: ScenePoint = { x: RELATIONSHIP_NODE_WIDTH / 2, y: 26 };
/** The same for an open folder. */
const GLYPH_IN_FRAME: ScenePoint = { x: 26, y: 22 };

/**
 * Row offsets raise or lower an entry by at most 7, so the first row begins no higher than 42 and
 * two rows keep at least 14 of their gap.
 */
const FRAME_TOP = 49;
const FRAME_BOTTOM = 25;
const ROW_GAP = 28;

/** The layout that somebody can arrange: folders open where they stand, and all nodes can be dragged. */
export function createFreeScene(input: FolderRelationshipSceneLayoutInput): MapScene {
  const { positions } = arrangeScene(input);
  const nodes: MapNode[] = [];
  // The offset goes into the corner before the frame and the entries are derived from it, so all
  // that lies in a folder moves along. The folder is added before its entries, as `MapScene`
  // requires.
  function place(node: DataNode, corner: ScenePoint, depth: number, within?: SceneFrame): void {
    const offset = input.manualOffsetsByNode?.get(node.path);
    const x = corner.x + (offset?.x ?? 0);
    const y = corner.y + (offset?.y ?? 0);
    const at = (glyph: ScenePoint) => ({ node, depth, within, x: x + glyph.x, y: y + glyph.y });
    if (!isOpen(node, input)) {
      nodes.push({ ...at(GLYPH_IN_CARD), isOpen: false });
      return;
    }
    const { entries, width, height } = arrangeEntries(node, input);
    const frame = { x, y, width, height };
    nodes.push({ ...at(GLYPH_IN_FRAME), isOpen: true, frame });
    for (const entry of entries) place(entry.node, { x: x + entry.x, y: y + entry.y }, depth + 1, frame);
  }
  for (const node of input.nodes) place(node, positions.get(node.path)!, 1);
  return {
    nodes,
    places: new Map(nodes.map((each) => [each.node.path, each])),
    hierarchy: [],
    routeBranch: () => '',
    branches: '',
    // Only the path of the single route is used, so the ids can stay empty.
    routeLink: (source, target) => {
      const ends = { source: toRelationshipRouteRect(source), target: toRelationshipRouteRect(target) };
      return routeStraightRelationships([{ id: '', sourceId: '', targetId: '', ...ends }])[0]!.path;
    },
    center: null,
    bounds: null,
  };
}

const isOpen = (
  { type, path }: DataNode,
  { expandedFolderPaths }: Pick<FolderRelationshipSceneLayoutInput, 'expandedFolderPaths'>,
): boolean => type === 'folder' && expandedFolderPaths.has(path);

const toRelationshipRouteRect = ({ x, y }: ScenePoint) => ({
  left: x - GLYPH_SIZE / 2,
  top: y - GLYPH_SIZE / 2,
  width: GLYPH_SIZE,
  height: GLYPH_SIZE,
});

interface ArrangedEntries {
  /** Their corners, counted from that of the folder. */
  readonly entries: readonly (ScenePoint & { readonly node: DataNode })[];
  readonly width: number;
  readonly height: number;
}

/** Rows of closed ones, zone by zone, and each open one in a row of its own. */
function arrangeEntries(folder: DataNode, input: FolderRelationshipSceneLayoutInput): ArrangedEntries {
  const children = input.childrenByFolderPath.get(normalizeNodePath(folder.path)) ?? [];
  const width = getExpandedFolderWidth(folder, input);
  const column = RELATIONSHIP_NODE_WIDTH + EXPANDED_GROUP_HORIZONTAL_GAP;
  // Turns the width formula around: n columns take 50 + 112n + 32(n - 1), so a width of 450 gives
  // (450 - 50 + 32) / 144 = 3.
  const columns = Math.floor((width - EXPANDED_GROUP_SIDES + EXPANDED_GROUP_HORIZONTAL_GAP) / column);
  const entries: (ScenePoint & { readonly node: DataNode })[] = [];
  let top = FRAME_TOP;
  for (const { role, nodes } of buildFolderRelationshipLayoutZones(
    children,
    input.edges,
    input.relationshipCountByNode,
  )) {
    const closed = nodes.filter(({ node }) => !isOpen(node, input));
    for (const [index, { node }] of closed.entries()) {
      const place = index % columns;
      // The last row may be shorter and is centred by its own count. With 13 entries in 5 columns,
      // index 11 has place 1, and its row holds 13 - 11 + 1 = 3.
      const inRow = Math.min(columns, closed.length - index + place);
      const left = (width - inRow * column + EXPANDED_GROUP_HORIZONTAL_GAP) / 2;
      const y = top + getFolderRelationshipLayoutOffset(index, closed.length, role);
      entries.push({ node, x: left + place * column, y });
      // Only the end of a row moves `top`, and without the offset, so offsets don't add up from
      // row to row.
      if (place === inRow - 1) top += RELATIONSHIP_NODE_HEIGHT + ROW_GAP;
    }
    for (const { node } of nodes) {
      if (!isOpen(node, input)) continue;
      // Only the size is needed here; `place` arranges the same folder again when it gets there.
      const inner = arrangeEntries(node, input);
      entries.push({ node, x: (width - inner.width) / 2, y: top });
      top += inner.height + ROW_GAP;
    }
  }
  // `top` ends with one gap too many, which is taken off below. An empty folder gets the height of
  // one row.
  const least = FRAME_TOP + RELATIONSHIP_NODE_HEIGHT + ROW_GAP;
  return { entries, width, height: Math.max(least, top) - ROW_GAP + FRAME_BOTTOM };
}
