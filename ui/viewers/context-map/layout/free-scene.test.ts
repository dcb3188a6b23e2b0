/*
 * Checks the free layout with folders nested two deep: entries have to lie inside the frame of
 * their folder, siblings must not cover each other, and dragging a folder has to take along what
 * is in it.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../../core/data-node.ts';
import { createFreeScene } from './free-scene.ts';

const describe = (path: string): DataNode => ({
  id: path,
  name: path,
  path,
  type: path.endsWith('.md') ? 'markdown' : 'folder',
});

// `beds` mixes two open folders, one of them empty, with 13 files. One file has a link, so linked
// and unlinked files form zones of their own.
test('the entries of open folders stand beside each other in them, and move with them', () => {
  const entries = {
    beds: ['beds/north', 'beds/south', ...Array.from({ length: 13 }, (_, index) => `beds/${index}.md`)],
    'beds/north': ['beds/north/one.md'],
    'beds/south': [],
  };
  const input = {
    nodes: [describe('beds'), describe('top.md')],
    childrenByFolderPath: new Map(
      Object.entries(entries).map(([folder, paths]) => [folder, paths.map(describe)]),
    ),
    expandedFolderPaths: new Set(Object.keys(entries)),
    edges: [{ sourceId: 'beds/3.md', targetId: 'beds/north/one.md', count: 1, bidirectional: false }],
    relationshipCountByNode: new Map([['beds/3.md', 1]]),
  };
  const { nodes, places } = createFreeScene(input);
  // Two at the top, 15 in `beds` and one in `beds/north`.
  expect(nodes).toHaveLength(18);

  const boxes = nodes.map(({ node: { path }, x, y, frame, within }) => {
    // A closed node is placed by its glyph, 56 right of and 26 below its corner, so both are taken
    // off again.
    const { x: left, y: top, width, height } = frame ?? { x: x - 56, y: y - 26, width: 112, height: 78 };
    return { path, within, left, top, right: left + width, bottom: top + height };
  });
  for (const [index, one] of boxes.entries()) {
    if (one.within) {
      const { x, y, width, height } = one.within;
      expect(
        [one.left > x, one.top > y + 40, one.right < x + width, one.bottom < y + height],
        one.path,
      ).toEqual([true, true, true, true]);
    }
    // Siblings share one frame object, so identity is enough; at the top it is undefined for both.
    const beside = boxes.slice(index + 1).filter(({ within }) => within === one.within);
    const covered = beside.filter(
      (other) =>
        one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom,
    );
    expect(
      covered.map(({ path }) => path),
      one.path,
    ).toEqual([]);
  }

  // Only the outer folder gets an offset, yet the file two levels below has to move by exactly as
  // much.
  const moved = createFreeScene({ ...input, manualOffsetsByNode: new Map([['beds', { x: 40, y: 9 }]]) });
  const [from, to] = [places, moved.places].map((each) => each.get('beds/north/one.md')!);
  expect([to!.x - from!.x, to!.y - from!.y]).toEqual([40, 9]);
});
