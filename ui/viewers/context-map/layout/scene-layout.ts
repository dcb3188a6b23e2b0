/*
 * Computes the place of each node in the scene: folders are spread by forces or pushed apart, and
 * files fill rows beneath them. A scene is first laid out without offsets. If a node in it has
 * been dragged, a second pass starts from those places, holds the dragged nodes still and lets the
 * others make room. The places returned never include the offsets, so whoever draws a node has to
 * add its own. The same input without offsets is also the common ground on which offsets are
 * converted when folders open or close.
 */
import type { DataNode } from '../../../core/data-node.ts';
import { roundToHundredths, type ContextMapNodeOffset } from '../document/context-map-document.ts';
import { normalizeNodePath } from '../graph/folder-relationship-graph.ts';
import type { FolderRelationshipProjection } from '../graph/folder-relationship-projection.ts';
import type { ScenePoint } from './disclosure-tree.ts';
import { simulateFolderScene, separateFolders, type SceneNode } from './folder-forces.ts';
import {
  centerHighestRelationshipCount,
  EXPANDED_GROUP_MAX_COLUMNS,
  EXPANDED_GROUP_SIDES,
  getExpandedFolderPreferredWidth,
  RELATIONSHIP_NODE_WIDTH,
} from './layout-zones.ts';

export type NodeOffsets = ReadonlyMap<string, ContextMapNodeOffset>;

/**
 * Offsets alone change nothing in a single pass: they take effect where `previousPositions` also
 * knows the node.
 */
export interface FolderRelationshipSceneLayoutInput extends FolderRelationshipProjection {
  readonly nodes: readonly DataNode[];
  /**
   * Looked up by normalized path, so the keys have to be normalized as well.
   */
  readonly childrenByFolderPath: ReadonlyMap<string, readonly DataNode[]>;
  readonly expandedFolderPaths: ReadonlySet<string>;
  /** Where somebody has dragged them, counted from `previousPositions`. */
  readonly manualOffsetsByNode?: NodeOffsets;
  /** The places without any offset. With them, folders only make room for those that somebody has dragged. */
  readonly previousPositions?: ReadonlyMap<string, ScenePoint>;
}

/** Places are those of the upper left corners, without the offsets. */
export interface RelationshipSceneLayout {
  readonly width: number;
  readonly height: number;
  readonly positions: ReadonlyMap<string, ScenePoint>;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

export const RELATIONSHIP_NODE_HEIGHT = 78;
const RELATIONSHIP_SCENE_MIN_WIDTH = 1120;
const RELATIONSHIP_SCENE_MIN_HEIGHT = 640;
/**
 * Counts twice in the area that is reserved for a folder, once for each side, and is also the gap
 * handed to the simulation.
 */
const RELATIONSHIP_FOLDER_GAP = 72;
/** Dragged nodes may stand close to others. */
const DRAGGED_NODE_GAP = 12;

/**
 * An open folder without entries still gets one row: 82 + 106 = 188.
 */
const GROUP_FRAME_HEIGHT = 82;
const GROUP_ROW_HEIGHT = 106;
const NESTED_GROUP_GAP = 30;

const RAIL_CELL = { width: 156, height: 112 };
/**
 * From the corner of a cell to the corner of the node in it.
 */
const RAIL_INSET = { x: 22, y: 18 };
const RAIL_PADDING = 52;
/** Free at both sides of the files together. */
const RAIL_SIDES = 96;

const NO_OFFSETS: NodeOffsets = new Map();

/**
 * The scene as somebody has arranged it. It follows from its input alone, so that all nodes are found where they were when
 * the map is opened again.
 */
export function arrangeScene(input: FolderRelationshipSceneLayoutInput): RelationshipSceneLayout {
  // These are the places from which the offsets count, so the offsets must not take part here.
  const untouched = buildFolderRelationshipSceneLayout({ ...input, manualOffsetsByNode: NO_OFFSETS });
  // Offsets of nodes that aren't in the scene don't cause a second pass.
  const isTouched = input.nodes.some(({ path }) => input.manualOffsetsByNode?.has(path));
  return isTouched
    ? buildFolderRelationshipSceneLayout({ ...input, previousPositions: untouched.positions })
    : untouched;
}

/**
 * Offsets count from a place that is another one once other folders are open. These are the offsets with which the nodes
 * that somebody has dragged stay where they are.
 */
export function keepDraggedPlaces(
  before: FolderRelationshipSceneLayoutInput,
  after: FolderRelationshipSceneLayoutInput,
  offsets: NodeOffsets,
): NodeOffsets {
  // A node that is dragged in `before` has to be among the nodes of `after` too, or reading its
  // new place below throws.
  const dragged = before.nodes.filter(({ path }) => offsets.has(path));
  if (dragged.length === 0) return NO_OFFSETS;
  const [from, to] = [before, after].map(
    (input) => buildFolderRelationshipSceneLayout({ ...input, manualOffsetsByNode: NO_OFFSETS }).positions,
  );
  return new Map(
    dragged.map(({ path }) => {
      const offset = offsets.get(path)!;
      // What is seen is place plus offset, and that sum is kept. A node placed at 400 with an
      // offset of 300 is seen at 700; if its place becomes 450, its offset becomes 250.
      const keep = (axis: 'x' | 'y'): number =>
        roundToHundredths(offset[axis] + from!.get(path)![axis] - to!.get(path)![axis]);
      return [path, { x: keep('x'), y: keep('y') }];
    }),
  );
}

/** Folders are drawn to those that they are linked with; files stand in rows below them. */
export function buildFolderRelationshipSceneLayout(
  input: FolderRelationshipSceneLayoutInput,
): RelationshipSceneLayout {
  const { nodes, manualOffsetsByNode = NO_OFFSETS, previousPositions } = input;
  const expanded = new Set([...input.expandedFolderPaths].map(normalizeNodePath));
  const folders = nodes.filter(({ type }) => type === 'folder');
  const files = nodes.filter(({ type }) => type !== 'folder');
  const sizes = folders.map((folder) => getSceneNodeSize(folder, input, expanded));

  const margins = 2 * RELATIONSHIP_FOLDER_GAP;
  // The margins are part of each folder's share, so many small folders claim more room than one
  // large folder of the same total size.
  const area = sizes.reduce((sum, size) => sum + (size.width + margins) * (size.height + margins), 0) || 1;
  // Width and height below belong together: their product is about 1.18 times the area. An area of
  // 1,000,000 gives a width of 1700 and a height of 695 for the folders.
  const width = Math.max(RELATIONSHIP_SCENE_MIN_WIDTH, Math.ceil(Math.sqrt(area) * 1.7));
  // An estimate made before the files are placed. `placeRootFiles` counts its own columns, and its
  // result can still make the scene higher.
  const reservedRows = Math.ceil(files.length / Math.max(1, Math.floor(width / RAIL_CELL.width)));
  const railHeight = files.length === 0 ? 0 : RAIL_PADDING + reservedRows * RAIL_CELL.height;
  // With one row of files, 52 + 112 = 164 is set aside, which leaves the folders at least 476 of
  // the 640.
  const folderAreaHeight = Math.max(
    RELATIONSHIP_SCENE_MIN_HEIGHT - railHeight,
    Math.ceil((area / width) * 1.18),
  );
  const height = Math.max(RELATIONSHIP_SCENE_MIN_HEIGHT, folderAreaHeight + railHeight);

  const scene = folders.map((folder, index): SceneNode => {
    const size = sizes[index]!;
    const offset = manualOffsetsByNode.get(folder.path);
    const previous = previousPositions?.get(folder.path);
    // A folder is held still only if it was dragged and its earlier place is known. The non-null
    // assertion on `previousPositions` further down relies on this.
    const isPinned = previous !== undefined && offset !== undefined;
    if (previous) {
      // Places are corners, but the forces work with centres, hence half the size. It is added
      // here and taken off again when the places are written.
      const x = previous.x + (offset?.x ?? 0) + size.width / 2;
      const y = previous.y + (offset?.y ?? 0) + size.height / 2;
      return { id: folder.path, ...size, x, y, vx: 0, vy: 0, isPinned };
    }
    // Without earlier places, folders start on an ellipse, at the top and then clockwise: four of
    // them stand at the top, right, bottom and left. The start depends on the order of the nodes
    // and not on chance, so equal input starts equally.
    const angle = -Math.PI / 2 + (index * 2 * Math.PI) / folders.length;
    const x = width / 2 + Math.cos(angle) * Math.max(120, width * 0.31);
    const y = folderAreaHeight / 2 + Math.sin(angle) * Math.max(100, folderAreaHeight * 0.27);
    return { id: folder.path, ...size, x, y, vx: 0, vy: 0, isPinned };
  });
  if (previousPositions) {
    // Dragged files take part as fixed obstacles, so that folders move out of their way. They stay
    // out of `scene`, as their places are set with those of the other files.
    const draggedFiles = files.flatMap((file): readonly SceneNode[] => {
      const offset = manualOffsetsByNode.get(file.path);
      const previous = previousPositions.get(file.path);
      if (!offset || !previous) return [];
      const x = previous.x + offset.x + RELATIONSHIP_NODE_WIDTH / 2;
      const y = previous.y + offset.y + RELATIONSHIP_NODE_HEIGHT / 2;
      const size = { width: RELATIONSHIP_NODE_WIDTH, height: RELATIONSHIP_NODE_HEIGHT };
      return [{ id: file.path, ...size, x, y, vx: 0, vy: 0, isPinned: true }];
    });
    // The new array holds the same node objects as `scene`, and their coordinates are read from
    // there afterwards.
    separateFolders([...scene, ...draggedFiles], DRAGGED_NODE_GAP);
  } else {
    // The simulation gets the height for folders alone, without the part that is set aside for
    // files.
    const folderArea = { width, height: folderAreaHeight };
    simulateFolderScene(scene, folderArea, weighFolderPairs(nodes, input.edges), RELATIONSHIP_FOLDER_GAP);
  }

  const positions = new Map<string, ScenePoint>();
  for (const { id, x, y, width: ownWidth, height: ownHeight, isPinned } of scene) {
    const corner = { x: roundToHundredths(x - ownWidth / 2), y: roundToHundredths(y - ownHeight / 2) };
    // A pinned node was moved by its offset above. Its earlier place is returned instead, or the
    // offset would count twice.
    positions.set(id, isPinned ? previousPositions!.get(id)! : corner);
  }
  // The folders that files have to avoid. A closed folder that was dragged is left out, so that
  // dropping it among the files doesn't push all rows down; an open one still does.
  const groups = scene.filter(({ id, isPinned }) => !isPinned || expanded.has(normalizeNodePath(id)));
  const railEnd = placeRootFiles(files, input, { width, height }, groups, positions);
  // Pinned folders have their offset in `x`, so a folder dragged far to the right widens the
  // scene.
  const right = scene.reduce((most, node) => Math.max(most, node.x + node.width / 2), 0);
  return {
    width: Math.max(width, Math.ceil(right)),
    height: Math.max(height, Math.ceil(railEnd)),
    positions,
  };
}

function getSceneNodeSize(
  node: DataNode,
  input: FolderRelationshipSceneLayoutInput,
  expanded: ReadonlySet<string>,
): Size {
  const key = normalizeNodePath(node.path);
  if (node.type !== 'folder' || !expanded.has(key)) {
    return { width: RELATIONSHIP_NODE_WIDTH, height: RELATIONSHIP_NODE_HEIGHT };
  }
  const children = input.childrenByFolderPath.get(key) ?? [];
  const isOpen = ({ type, path }: DataNode): boolean =>
    type === 'folder' && expanded.has(normalizeNodePath(path));
  // Open folders inside this one are measured in the same way, down to the deepest, and stacked
  // with their full height.
  const nested = children.filter(isOpen).map((child) => getSceneNodeSize(child, input, expanded));
  const counts = { folders: 0, linked: 0, unlinked: 0 };
  for (const child of children) {
    // Its height is already in `nested`; counting it here would reserve a cell for it as well.
    if (isOpen(child)) continue;
    const isLinked = (input.relationshipCountByNode.get(child.path) ?? 0) > 0;
    counts[child.type === 'folder' ? 'folders' : isLinked ? 'linked' : 'unlinked'] += 1;
  }
  // Each group starts a row of its own. Two closed folders and one linked file take two rows,
  // though there are only three entries: 82 + 2 × 106 = 294.
  const rows = Object.values(counts).reduce(
    (sum, count) => sum + Math.ceil(count / EXPANDED_GROUP_MAX_COLUMNS),
    0,
  );
  const nestedHeight = nested.reduce((sum, { height }) => sum + height + NESTED_GROUP_GAP, 0);
  return {
    width: getExpandedFolderWidth(node, input),
    height: GROUP_FRAME_HEIGHT + Math.max(1, rows) * GROUP_ROW_HEIGHT + nestedHeight,
  };
}

/** An open folder also has room for the open ones in it. */
export function getExpandedFolderWidth(
  folder: DataNode,
  tree: Pick<FolderRelationshipSceneLayoutInput, 'childrenByFolderPath' | 'expandedFolderPaths'>,
): number {
  const children = tree.childrenByFolderPath.get(normalizeNodePath(folder.path)) ?? [];
  // Open folders inside stand below one another, so the widest decides and the widths aren't added
  // up. Each level adds its sides once more.
  return children
    .filter(({ type, path }) => type === 'folder' && tree.expandedFolderPaths.has(path))
    .reduce(
      (most, child) => Math.max(most, getExpandedFolderWidth(child, tree) + EXPANDED_GROUP_SIDES),
      getExpandedFolderPreferredWidth(children.length),
    );
}

/** How many links there are between two folders, by the places of both among them. */
function weighFolderPairs(
  nodes: readonly DataNode[],
  edges: FolderRelationshipProjection['edges'],
): ReadonlyMap<string, number> {
  // The same filter in the same order as for the scene's folders, so that a place here means the
  // same folder there.
  const folders = nodes.filter(({ type }) => type === 'folder').map(({ path }) => normalizeNodePath(path));
  const places = new Map(folders.map((path, index) => [path, index]));
  /** The folder on the top level that holds the node, if there is one. */
  function findOwner(id: string): number | undefined {
    const path = normalizeNodePath(id);
    // Tries the path itself and then each parent, the longest first: `a/b/c.md`, `a/b`, `a`.
    // Cutting at slashes keeps `ab` from being taken for something in `a`.
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      const owner = places.get(path.slice(0, end));
      if (owner !== undefined) return owner;
    }
    return undefined;
  }
  const weights = new Map<string, number>();
  for (const { sourceId, targetId, count } of edges) {
    const [one, other] = [findOwner(sourceId), findOwner(targetId)];
    // Links within one folder pull nothing together, and files outside all folders have no owner.
    if (one === undefined || other === undefined || one === other) continue;
    // The smaller place comes first, so both directions share one entry: 2 links one way and 3 the
    // other way weigh 5.
    const pair = `${Math.min(one, other)} ${Math.max(one, other)}`;
    weights.set(pair, (weights.get(pair) ?? 0) + count);
  }
  return weights;
}

/** Below every folder that would cover them. Returns where their last row ends. */
function placeRootFiles(
  files: readonly DataNode[],
  { relationshipCountByNode, manualOffsetsByNode, previousPositions }: FolderRelationshipSceneLayoutInput,
  scene: Size,
  folders: readonly SceneNode[],
  positions: Map<string, ScenePoint>,
): number {
  const ranked = centerHighestRelationshipCount(
    files.map((node, originalIndex) => ({
      node,
      originalIndex,
      relationshipCount: relationshipCountByNode.get(node.path) ?? 0,
    })),
  );
  // At least one column, or the divisions below would fail. A width of 1120 leaves 1024, which
  // holds 6.
  const columns = Math.max(1, Math.floor((scene.width - RAIL_SIDES) / RAIL_CELL.width));
  const height = Math.ceil(files.length / columns) * RAIL_CELL.height;
  const width = Math.min(columns, files.length) * RAIL_CELL.width;
  const left = scene.width / 2 - width / 2;
  // On a second pass the rows start where the highest one was, so dragging a node doesn't lift
  // them. Without earlier files the least value stays infinite, even after the subtraction, and
  // the rows start from the bottom of the scene.
  const previousTops = files.flatMap(({ path }) => previousPositions?.get(path)?.y ?? []);
  let top = previousTops.reduce((least, y) => Math.min(least, y), Infinity) - RAIL_INSET.y;
  if (top === Infinity) top = scene.height - height;
  // From top to bottom, since `top` only grows: each folder is compared with rows that the folders
  // before it have already moved.
  for (const folder of folders.toSorted((one, other) => one.y - other.y)) {
    const isBeside = folder.x + folder.width / 2 < left || folder.x - folder.width / 2 > left + width;
    const bottom = folder.y + folder.height / 2;
    // A dragged folder that lies wholly below the rows doesn't cover them, so they needn't jump
    // beneath it.
    const isBelow = folder.isPinned && folder.y - folder.height / 2 > top + height;
    if (files.length > 0 && !isBeside && !isBelow) top = Math.max(top, Math.ceil(bottom));
  }
  for (const [index, { node }] of ranked.entries()) {
    // A dragged file keeps its earlier place, to which its offset still applies. Its cell in the
    // rows stays empty, so the files after it don't move up.
    const previous = manualOffsetsByNode?.has(node.path) ? previousPositions?.get(node.path) : undefined;
    const x = left + (index % columns) * RAIL_CELL.width + RAIL_INSET.x;
    const y = top + Math.floor(index / columns) * RAIL_CELL.height + RAIL_INSET.y;
    positions.set(node.path, previous ?? { x, y });
  }
  // Without files this is the height of the scene, which then stays as it is.
  return top + height;
}
