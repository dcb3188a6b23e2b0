/*
 * Checks the scene layout with small scenes whose numbers are written out and with many generated
 * ones in which only rules are tested. The generated scenes come from a seeded number sequence, go
 * through the layout, and are then turned into boxes that are compared pair by pair. Positions
 * come back without offsets, so the checks add the offsets themselves before they compare
 * anything.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import type { FolderRelationshipEdge } from '../graph/folder-relationship-projection.ts';
import {
  buildFolderRelationshipLayoutZones,
  getExpandedFolderPreferredWidth,
  getFolderRelationshipLayoutOffset,
} from './layout-zones.ts';
import {
  arrangeScene,
  buildFolderRelationshipSceneLayout,
  keepDraggedPlaces,
  type FolderRelationshipSceneLayoutInput,
} from './scene-layout.ts';

const node = (path: string): DataNode => ({
  id: path,
  name: path,
  path,
  type: path.endsWith('.md') ? 'markdown' : 'folder',
});
const names = (count: number, prefix: string, ending = ''): readonly string[] =>
  Array.from({ length: count }, (_, index) => `${prefix}${index}${ending}`);

/** `open` holds the entries of the folders that are open. */
function describe(
  paths: readonly string[],
  open: Readonly<Record<string, readonly string[]>> = {},
  edges: readonly FolderRelationshipEdge[] = [],
): FolderRelationshipSceneLayoutInput {
  // Each edge counts at both of its ends, so a link with a count of 3 adds 3 to its source and 3
  // to its target.
  const relationshipCountByNode = new Map<string, number>();
  for (const { sourceId, targetId, count } of edges) {
    for (const id of [sourceId, targetId]) {
      relationshipCountByNode.set(id, (relationshipCountByNode.get(id) ?? 0) + count);
    }
  }
  return {
    nodes: paths.map(node),
    childrenByFolderPath: new Map(Object.entries(open).map(([path, entries]) => [path, entries.map(node)])),
    expandedFolderPaths: new Set(Object.keys(open)),
    edges,
    relationshipCountByNode,
  };
}
const link = (sourceId: string, targetId: string, count = 1): FolderRelationshipEdge => ({
  sourceId,
  targetId,
  count,
  bidirectional: false,
});

test('files stand in rows below the folders', () => {
  const { width, height, positions } = buildFolderRelationshipSceneLayout(
    describe(['a', 'b', 'c', 'one.md', 'two.md']),
  );
  // Three closed folders need less than the least size, so the scene stays at 1120 by 640. Two
  // files take 2 × 156 = 312, which starts at 560 - 156 = 404; the inset of 22 gives 426. Their
  // row starts at 640 - 112 = 528, and the inset of 18 gives 546.
  expect([width, height]).toEqual([1120, 640]);
  expect([positions.get('one.md'), positions.get('two.md')]).toEqual([
    { x: 426, y: 546 },
    { x: 582, y: 546 },
  ]);
});

test('linked files stand near their folders, or in the middle without any', () => {
  const edges = [link('x.md', 'a', 3), link('x.md', 'c'), link('y.md', 'c'), link('z.md', 'x.md')];
  const input = describe(['a', 'b', 'c', 'n.md', 'y.md', 'x.md', 'z.md'], {}, edges);
  const zones = buildFolderRelationshipLayoutZones(input.nodes, edges, input.relationshipCountByNode);
  expect(zones.map(({ role, nodes }) => [role, nodes.map(({ node: { path } }) => path)])).toEqual([
    ['folders', ['a', 'b', 'c']],
    ['linked', ['x.md', 'z.md', 'y.md']],
    ['unlinked', ['n.md']],
  ]);
  // The counts arrive in falling order, so the expected 3, 5, 1 shows that the highest one is
  // moved to the middle.
  const counts = new Map([
    ['1.md', 5],
    ['2.md', 3],
    ['3.md', 1],
  ]);
  const [files] = buildFolderRelationshipLayoutZones(['1.md', '2.md', '3.md'].map(node), [], counts);
  expect(files!.nodes.map(({ relationshipCount }) => relationshipCount)).toEqual([3, 5, 1]);
  expect([0, 1, 2, 3, 4].map((index) => getFolderRelationshipLayoutOffset(index, 5, 'folders'))).toEqual([
    4, -1, -6, -1, 4,
  ]);
  expect([0, 1, 2, 3, 4, 5].map((index) => getFolderRelationshipLayoutOffset(index, 6, 'linked'))).toEqual([
    0, 7, -2, -6, 3, 6,
  ]);
  // The widths fit steps of 144 for each further column: 162 + 144 = 306 for two entries, and 162
  // + 4 × 144 = 738 for twelve, which is the width of five columns.
  expect([0, 2, 12].map(getExpandedFolderPreferredWidth)).toEqual([162, 306, 738]);
});

/** Numbers that look random, and are always the same. */
function createDice(seed: number): (below: number) => number {
  let last = seed;
  // The product stays far below 2^53, so the arithmetic is exact and the sequence is the same
  // everywhere. Each call advances `last`; one more draw anywhere changes everything drawn after
  // it. A seed of 0 would stay 0.
  return (below) => (last = (last * 48271) % 2_147_483_647) % below;
}

function createRandomScene(seed: number): FolderRelationshipSceneLayoutInput {
  const dice = createDice(seed);
  // Every ninth seed may have up to 191 folders, the others have at most 25, so that crowded
  // scenes are covered without making each run slow.
  const folders = names(2 + dice(seed % 9 === 0 ? 190 : 24), 'folder ');
  const open = Object.fromEntries(
    names(1 + dice(3), 'folder ').map((path) => [path, names(dice(120), `${path}/`, '.md')]),
  );
  // Both ends are drawn independently, so an edge may join a folder to itself.
  const edges = names(dice(40), '').map(() =>
    link(folders[dice(folders.length)]!, folders[dice(folders.length)]!, 1 + dice(9)),
  );
  return describe([...folders, ...names(dice(30), 'note ', '.md')], open, edges);
}

function findOverlaps(
  input: FolderRelationshipSceneLayoutInput,
  offsets = input.manualOffsetsByNode,
): string[] {
  const { positions } = arrangeScene({ ...input, ...(offsets && { manualOffsetsByNode: offsets }) });
  const boxes = input.nodes.map(({ path }) => {
    const { x, y } = positions.get(path)!;
    // A node without an offset counts as moved by 0, so the same code measures touched and
    // untouched scenes.
    const { x: right = 0, y: down = 0 } = offsets?.get(path) ?? {};
    const count = input.expandedFolderPaths.has(path) ? input.childrenByFolderPath.get(path)!.length : null;
    const width = count === null ? 112 : getExpandedFolderPreferredWidth(count);
    // Worked out here again from the number of entries, apart from the layout's own code. It fits
    // these scenes because the entries are all unlinked files and form one group; 12 entries make
    // 3 rows and 82 + 318 = 400.
    const height = count === null ? 78 : 82 + Math.max(1, Math.ceil(count / 5)) * 106;
    return { path, left: x + right, top: y + down, right: x + right + width, bottom: y + down + height };
  });
  // Each box is compared with later ones alone, so a pair is reported once. The comparisons are
  // strict: boxes that merely touch don't overlap.
  return boxes.flatMap((one, index) =>
    boxes
      .slice(index + 1)
      .filter(
        (other) =>
          one.left < other.right &&
          other.left < one.right &&
          one.top < other.bottom &&
          other.top < one.bottom,
      )
      .map((other) => `${one.path} and ${other.path}`),
  );
}

test('nothing lies under an open folder', () => {
  // The seed stands on both sides so that a failure names the scene that caused it.
  for (let seed = 1; seed <= 180; seed += 1)
    expect([seed, findOverlaps(createRandomScene(seed))]).toEqual([seed, []]);
});

test('nodes that somebody has dragged stay there while folders open, and others make room', () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const after = createRandomScene(seed);
    // The same nodes with every folder closed, so that the only difference between both scenes is
    // what is open.
    const before = { ...after, expandedFolderPaths: new Set<string>() };
    const offsets = new Map([
      ['folder 1', { x: 300, y: -80 }],
      ['note 0.md', { x: 20, y: 60 }],
    ]);
    const kept = keepDraggedPlaces(before, after, offsets);
    // Runs over `kept` and not `offsets`, since a scene may have been drawn without any notes and
    // then has no entry for that file.
    for (const [path, offset] of kept) {
      const from = arrangeScene({ ...before, manualOffsetsByNode: offsets }).positions.get(path)!;
      const to = arrangeScene({ ...after, manualOffsetsByNode: kept }).positions.get(path)!;
      // Place and offset together are where the node is seen. One decimal leaves room for the
      // rounding to hundredths.
      expect(to.x + offset.x).toBeCloseTo(from.x + offsets.get(path)!.x, 1);
      expect(to.y + offset.y).toBeCloseTo(from.y + offsets.get(path)!.y, 1);
    }
    const dragged = new Set(kept.keys());
    const isOpen = (path: string): boolean => after.expandedFolderPaths.has(path);
    // Two dragged nodes may overlap, as both stay where they were put. Pairs without an open
    // folder are left out too, because files don't make room for a closed folder that was dragged.
    const hidden = findOverlaps(after, kept).filter((pair) => {
      const paths = pair.split(' and ');
      return paths.some(isOpen) && !paths.every((path) => dragged.has(path));
    });
    expect([seed, hidden]).toEqual([seed, []]);
  }
});
