/*
 * Checks the split tree operations, the minimum sizes and ratio bounds, and the choice of a drop
 * edge. Small builders make trees of panes, and `show` turns a result into one line, so that ids,
 * directions, ratios and nesting are compared together. Several tests share one constant tree,
 * which works because operations return new trees; `toBe` tells whether a part was reused or
 * rebuilt.
 */
import { expect, test } from 'vitest';
import { closestWorkbenchSplitDropEdge } from './split-drop-geometry.ts';
import { workbenchSplitNodeMinimumSize, workbenchSplitRatioBounds } from './split-tree-constraints.ts';
import {
  collectWorkbenchSplitLeaves,
  createWorkbenchSplit,
  extractWorkbenchSplitLeaf,
  insertWorkbenchSplitLeafAtEdge,
  isWorkbenchSplit,
  mapWorkbenchSplitLeaves,
  moveWorkbenchSplitLeafToEdge,
  nextWorkbenchSplitNumericId,
  replaceWorkbenchSplitNode,
  updateWorkbenchSplitRatio,
  type WorkbenchSplitLeaf,
  type WorkbenchSplitNode,
} from './split-tree-model.ts';

type Node = WorkbenchSplitNode<WorkbenchSplitLeaf<'pane'>>;

const pane = (id: string): WorkbenchSplitLeaf<'pane'> => ({ kind: 'pane', id });
const beside = (id: string, ratio: number, first: Node, second: Node) =>
  createWorkbenchSplit({ id, direction: 'horizontal', ratio, first, second });
const above = (id: string, ratio: number, first: Node, second: Node) =>
  createWorkbenchSplit({ id, direction: 'vertical', ratio, first, second });

const size = (width: number) => ({ width, height: 0 });

/** "s(a |0.3 b)" is a left of b, "s(a /0.3 b)" is a above b. */
function show(node: Node): string {
  if (!isWorkbenchSplit(node)) return node.id;
  const divider = node.direction === 'horizontal' ? '|' : '/';
  return `${node.id}(${show(node.first)} ${divider}${node.ratio} ${show(node.second)})`;
}

/**
 * Here b and c are direct siblings while a shares no split with either alone, so moves can take
 * both the shared-split path and the extract-and-insert path.
 */
const tree = beside('s1', 0.3, pane('a'), above('s2', 0.7, pane('b'), pane('c')));

// Direct siblings keep `s2`, and its 0.7 too unless the direction turns, which resets it to 0.5.
// Otherwise the source comes out first: without a, `s1` gives way to `s2`, and then c's place
// becomes `new(c /0.5 a)`.
test.each([
  // source, target, direction, placement, result
  ['b', 'c', 'vertical', 'first', null],
  ['c', 'b', 'vertical', 'first', 's1(a |0.3 s2(c /0.7 b))'],
  ['b', 'c', 'horizontal', 'second', 's1(a |0.3 s2(c |0.5 b))'],
  ['a', 'c', 'vertical', 'second', 's2(b /0.7 new(c /0.5 a))'],
  ['b', 'a', 'horizontal', 'first', 's1(new(b |0.5 a) |0.3 c)'],
  ['a', 'a', 'vertical', 'first', null],
  ['a', 'unknown', 'vertical', 'first', null],
  ['unknown', 'a', 'vertical', 'first', null],
] as const)('moving %s to %s, %s %s, gives %s', (source, target, direction, placement, result) => {
  const { root, moved } = moveWorkbenchSplitLeafToEdge(tree, source, target, direction, placement, 'new');
  expect(moved).toBe(result !== null);
  if (result === null) expect(root).toBe(tree);
  else expect(show(root)).toBe(result);
});

test('takes out a leaf and leaves the rest as it was', () => {
  const { root, leaf } = extractWorkbenchSplitLeaf(tree, 'a');
  expect(leaf).toBe(tree.first);
  expect(root).toBe(tree.second);
  // `s2` names a split, and only leaves can be taken out.
  expect(extractWorkbenchSplitLeaf(tree, 's2')).toEqual({ root: tree, leaf: null });
  expect(extractWorkbenchSplitLeaf(pane('a'), 'a').root).toBeNull();
});

test('an operation that changes nothing returns the same tree, another one shares what it leaves alone', () => {
  expect(updateWorkbenchSplitRatio(tree, 's2', 0.7)).toBe(tree);
  expect(updateWorkbenchSplitRatio(tree, 'a', 0.1)).toBe(tree);
  expect(mapWorkbenchSplitLeaves(tree, (leaf) => leaf)).toBe(tree);
  expect(replaceWorkbenchSplitNode(tree, 'unknown', pane('d'))).toBe(tree);
  // Refused because c is already in the tree; the next call is refused because its target is a
  // split.
  expect(insertWorkbenchSplitLeafAtEdge(tree, 'a', pane('c'), 'vertical', 'first', 'new')).toBe(tree);
  expect(insertWorkbenchSplitLeafAtEdge(tree, 's2', pane('d'), 'vertical', 'first', 'new')).toBe(tree);

  const resized = updateWorkbenchSplitRatio(tree, 's1', 0.4);
  expect(show(resized)).toBe('s1(a |0.4 s2(b /0.7 c))');
  expect(isWorkbenchSplit(resized) && resized.second).toBe(tree.second);
  expect(collectWorkbenchSplitLeaves(resized).map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

test('numbers new ids after the highest, whatever else the ids hold', () => {
  const panes = beside(
    'pane-split',
    0.5,
    pane('pane-1'),
    above('pane-2.5', 0.5, pane('pane-3'), pane('tab-9')),
  );
  // `split` gives NaN and 2.5 is no integer, so both are passed over, and `tab-9` lacks the
  // prefix. That leaves 3 as the highest.
  expect(nextWorkbenchSplitNumericId(panes, 'pane-')).toBe(4);
  expect(nextWorkbenchSplitNumericId(panes, 'group-')).toBe(1);
});

test('minimum sizes add up along the axis, with a divider in every split', () => {
  const minimum = workbenchSplitNodeMinimumSize(
    tree,
    ({ id }) => ({ width: id === 'b' ? 300 : 200, height: 100 }),
    1,
  );
  // Width is 200 for a, 1 for the divider and 300 for the wider of b and c. Height is b above c,
  // 100 + 1 + 100, which exceeds a's 100.
  expect(minimum).toEqual({ width: 501, height: 201 });
});

// The divider takes 1 of the total: 200 / 599 gives 0.334 and 1 - 150 / 599 gives 0.75. In 299 the
// minimums do not fit, so both bounds meet at 200 / 350, or 0.571.
test.each([
  [600, 200, 150, 0.334, 0.75],
  [300, 200, 150, 0.571, 0.571], // too little room for both
  [600, 0, 0, 0.01, 0.99],
  [0, 0, 0, 0.01, 0.99],
])('in %j, minimums of %j and %j allow ratios from %j to %j', (total, first, second, minimum, maximum) => {
  expect(workbenchSplitRatioBounds('horizontal', total, 1, size(first), size(second))).toEqual({
    minimum,
    maximum,
  });
});

// Distance counts as a share of the tile's side, not in pixels: at 300, 25 right and top are both
// a quarter away, and right wins the tie. At 299, 20 top is nearer, 0.2 against 0.2525.
test.each([
  [200, 50, 'left'], // the centre
  [300, 25, 'right'], // on a diagonal
  [299, 20, 'top'],
  [200, 90, 'bottom'],
  [450, 50, 'right'], // outside
])('the edge next to %j, %j is %s', (x, y, edge) => {
  const tile = { left: 0, right: 400, top: 0, bottom: 100, width: 400, height: 100 };
  expect(closestWorkbenchSplitDropEdge(tile, x, y)).toBe(edge);
});
