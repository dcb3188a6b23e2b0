/*
 * Checks where the radial and the layered layout put the nodes of small trees. Each tree is
 * written as a record from a folder's path to the paths in it, and a helper makes the layouts'
 * input of it. The empty path stands for the root, so a record needs that key. Coordinates are
 * rounded to two decimals before they are compared, as they come from sines and cosines.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import { buildLayeredRelationshipSceneLayout } from './layered-layout.ts';
import { buildRadialRelationshipSceneLayout } from './radial-layout.ts';

const node = (path: string): DataNode => ({
  id: path,
  name: path,
  path,
  type: path.endsWith('.md') ? 'markdown' : 'folder',
});

/** Folders that have entries are open. */
function describe(folders: Readonly<Record<string, readonly string[]>>) {
  const children = new Map(Object.entries(folders).map(([path, names]) => [path, names.map(node)]));
  return {
    root: node(''),
    rootNodes: children.get('')!,
    childrenByFolderPath: children,
    expandedFolderPaths: new Set(Object.keys(folders)),
  };
}
const names = (count: number, prefix = ''): readonly string[] =>
  Array.from({ length: count }, (_, index) => `${prefix}${index}.md`);
const round = (places: readonly { x: number; y: number }[]) =>
  places.map(({ x, y }) => [Math.round(x * 100) / 100, Math.round(y * 100) / 100]);

// The first place is the root's. Shares of the turn begin at the top and a node stands in the
// middle of its own: of three, the first is at -90 + 60 = -30 degrees, so x is 380 + 148 * 0.866 =
// 508.17 and y is 380 - 74 = 306.
test.each([
  [0, [[380, 380]], []],
  [
    1,
    [
      [380, 380],
      [380, 528],
    ],
    [148],
  ],
  [
    3,
    [
      [380, 380],
      [508.17, 306],
      [380, 528],
      [251.83, 306],
    ],
    [148],
  ],
])('%i entries stand on a ring', (count, places, rings) => {
  const { nodes, ringRadii, width } = buildRadialRelationshipSceneLayout(describe({ '': names(count) }));
  expect(round(nodes)).toEqual(places);
  expect([ringRadii, width]).toEqual([rings, 760]);
});

test('rings grow with their nodes, and a folder has the room of what is in it', () => {
  const full = buildRadialRelationshipSceneLayout(describe({ '': names(40) }));
  // A ring of 841 leaves each of the 40 nodes about 132 of its circumference.
  expect([full.ringRadii, full.width]).toEqual([[841], 1930]);
  const { positions, hierarchyEdges } = buildRadialRelationshipSceneLayout(
    describe({ '': ['a', 'b'], a: names(2, 'a/') }),
  );
  // Folder a counts for its two files and b for one, so a gets two thirds of the turn and stands
  // in the middle of them.
  const quarter = Math.PI / 2;
  expect(positions.get('a')!.angle).toBeCloseTo(-quarter + (2 / 3) * Math.PI);
  // The two thirds of a turn, less a margin at each end, are shared by two.
  const half = ((4 / 3) * Math.PI - 0.12) / 2;
  expect(positions.get('a/0.md')!.angle).toBeCloseTo(-quarter + 0.06 + half / 2);
  expect(hierarchyEdges).toContainEqual({ sourceId: 'a', targetId: 'a/1.md' });
});

test('a parent stands over the middle of its first and its last child', () => {
  const three = buildLayeredRelationshipSceneLayout(describe({ '': names(3) }));
  expect(round(three.nodes)).toEqual([
    [380, 96],
    [232, 248],
    [380, 248],
    [528, 248],
  ]);
  expect([three.width, three.height]).toEqual([760, 560]);
  const uneven = buildLayeredRelationshipSceneLayout(describe({ '': ['0.md', 'b'], b: names(4, 'b/') }));
  const slotOf = (path: string) => (uneven.positions.get(path)!.x - uneven.positions.get('0.md')!.x) / 148;
  // In steps of 148 from 0.md, the four files of b stand at 1 to 4, so b is at 2.5 and the root at
  // (0 + 2.5) / 2 = 1.25.
  expect([slotOf('b'), slotOf('')]).toEqual([2.5, 1.25]);
});
