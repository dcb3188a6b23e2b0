/*
 * A rectangle cut into two again and again, with a tile in every piece that is left:
 *
 *     split horizontal          +-------+-------+
 *       first   tile a          |       |   b   |
 *       second  split vertical  |   a   +-------+
 *         first   tile b        |       |   c   |
 *         second  tile c        +-------+-------+
 *
 * Trees never change. An operation returns a new one that shares every untouched part, and the very same root when
 * it changes nothing. Ids, of leaves and splits together, are unique within a tree; callers see to that.
 */

/** "horizontal" puts the first child left of the second, "vertical" above it. */
export type WorkbenchSplitDirection = 'horizontal' | 'vertical';
export type WorkbenchSplitPlacement = 'first' | 'second';

/** A tile: what it holds is the caller's. */
export type WorkbenchSplitLeaf<Kind extends string = string, Payload extends object = object> = {
  readonly kind: Kind;
  readonly id: string;
} & Readonly<Payload>;

export interface WorkbenchSplit<Leaf extends WorkbenchSplitLeaf = WorkbenchSplitLeaf> {
  readonly kind: 'split';
  readonly id: string;
  readonly direction: WorkbenchSplitDirection;
  /** The share of the first child, from 0 to 1, of the length that the divider leaves. */
  readonly ratio: number;
  readonly first: WorkbenchSplitNode<Leaf>;
  readonly second: WorkbenchSplitNode<Leaf>;
}

export type WorkbenchSplitNode<Leaf extends WorkbenchSplitLeaf = WorkbenchSplitLeaf> =
  | Leaf
  | WorkbenchSplit<Leaf>;

export interface ExtractWorkbenchSplitLeafResult<Leaf extends WorkbenchSplitLeaf> {
  /** What is left; null when the leaf was all there was. */
  readonly root: WorkbenchSplitNode<Leaf> | null;
  readonly leaf: Leaf | null;
}

export interface MoveWorkbenchSplitLeafResult<Leaf extends WorkbenchSplitLeaf> {
  readonly root: WorkbenchSplitNode<Leaf>;
  readonly moved: boolean;
}

const EVEN_RATIO = 0.5;

export function createWorkbenchSplit<Leaf extends WorkbenchSplitLeaf>(
  fields: Omit<WorkbenchSplit<Leaf>, 'kind'>,
): WorkbenchSplit<Leaf> {
  return Object.freeze({ ...fields, kind: 'split' });
}

export function isWorkbenchSplit<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
): node is WorkbenchSplit<Leaf> {
  return node.kind === 'split' && 'first' in node && 'second' in node;
}

/** Calls `visit` for every node, a split before its children and the first child before the second. */
export function visitWorkbenchSplitNodes<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  visit: (node: WorkbenchSplitNode<Leaf>) => void,
): void {
  visit(node);
  if (!isWorkbenchSplit(node)) return;
  visitWorkbenchSplitNodes(node.first, visit);
  visitWorkbenchSplitNodes(node.second, visit);
}

/** From left to right and from top to bottom. */
export function collectWorkbenchSplitLeaves<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
): readonly Leaf[] {
  const leaves: Leaf[] = [];
  visitWorkbenchSplitNodes(node, (each) => {
    if (!isWorkbenchSplit(each)) leaves.push(each);
  });
  return Object.freeze(leaves);
}

export function findWorkbenchSplitLeaf<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  leafId: string,
): Leaf | null {
  return collectWorkbenchSplitLeaves(node).find((leaf) => leaf.id === leafId) ?? null;
}

/** The split whose two children are exactly these leaves, in either order. */
export function findDirectSiblingWorkbenchSplit<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  leafId: string,
  otherLeafId: string,
): WorkbenchSplit<Leaf> | null {
  const holdsBoth = ({ first, second }: WorkbenchSplit<Leaf>): boolean =>
    !isWorkbenchSplit(first) &&
    !isWorkbenchSplit(second) &&
    [leafId, otherLeafId].every((id) => id === first.id || id === second.id);
  return collectSplits(node).find(holdsBoth) ?? null;
}

/** Puts the replacement where the node of that id stands, be it a leaf, a split or the root. */
export function replaceWorkbenchSplitNode<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  nodeId: string,
  replacement: WorkbenchSplitNode<Leaf>,
): WorkbenchSplitNode<Leaf> {
  if (node.id === nodeId) return replacement;
  if (!isWorkbenchSplit(node)) return node;
  return withChildren(
    node,
    replaceWorkbenchSplitNode(node.first, nodeId, replacement),
    replaceWorkbenchSplitNode(node.second, nodeId, replacement),
  );
}

/** Maps the children before their split, which `map` sees with its new children. */
export function mapWorkbenchSplitNodes<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  map: (node: WorkbenchSplitNode<Leaf>) => WorkbenchSplitNode<Leaf>,
): WorkbenchSplitNode<Leaf> {
  if (!isWorkbenchSplit(node)) return map(node);
  return map(
    withChildren(node, mapWorkbenchSplitNodes(node.first, map), mapWorkbenchSplitNodes(node.second, map)),
  );
}

export function mapWorkbenchSplitLeaves<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  map: (leaf: Leaf) => Leaf,
): WorkbenchSplitNode<Leaf> {
  return mapWorkbenchSplitNodes(node, (each) => (isWorkbenchSplit(each) ? each : map(each)));
}

/** Does not limit the ratio: that is up to the caller. */
export function updateWorkbenchSplitRatio<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  splitId: string,
  ratio: number,
): WorkbenchSplitNode<Leaf> {
  return mapWorkbenchSplitNodes(node, (each) =>
    isWorkbenchSplit(each) && each.id === splitId && each.ratio !== ratio
      ? createWorkbenchSplit({ ...each, ratio })
      : each,
  );
}

/** Takes a leaf out; the other child of its split takes the place of both. */
export function extractWorkbenchSplitLeaf<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  leafId: string,
): ExtractWorkbenchSplitLeafResult<Leaf> {
  if (!isWorkbenchSplit(node)) {
    return node.id === leafId ? { root: null, leaf: node } : { root: node, leaf: null };
  }
  const { first, second } = node;
  const inFirst = extractWorkbenchSplitLeaf(first, leafId);
  if (inFirst.leaf) {
    return { root: inFirst.root ? withChildren(node, inFirst.root, second) : second, leaf: inFirst.leaf };
  }
  const inSecond = extractWorkbenchSplitLeaf(second, leafId);
  return { root: inSecond.root ? withChildren(node, first, inSecond.root) : first, leaf: inSecond.leaf };
}

/** Halves the target's place and puts the new leaf into one half. A leaf that is there already stays where it is. */
export function insertWorkbenchSplitLeafAtEdge<Leaf extends WorkbenchSplitLeaf>(
  root: WorkbenchSplitNode<Leaf>,
  targetLeafId: string,
  source: Leaf,
  direction: WorkbenchSplitDirection,
  placement: WorkbenchSplitPlacement,
  splitId: string,
): WorkbenchSplitNode<Leaf> {
  const target = findWorkbenchSplitLeaf(root, targetLeafId);
  if (!target || findWorkbenchSplitLeaf(root, source.id)) return root;
  const split = createWorkbenchSplit({
    id: splitId,
    direction,
    ratio: EVEN_RATIO,
    ...inOrder(source, target, placement),
  });
  return replaceWorkbenchSplitNode(root, targetLeafId, split);
}

/** Two leaves that share a split keep it, and with it its ratio as long as the direction stays. */
export function moveWorkbenchSplitLeafToEdge<Leaf extends WorkbenchSplitLeaf>(
  root: WorkbenchSplitNode<Leaf>,
  sourceLeafId: string,
  targetLeafId: string,
  direction: WorkbenchSplitDirection,
  placement: WorkbenchSplitPlacement,
  splitId: string,
): MoveWorkbenchSplitLeafResult<Leaf> {
  const unmoved = { root, moved: false };
  const source = findWorkbenchSplitLeaf(root, sourceLeafId);
  const target = findWorkbenchSplitLeaf(root, targetLeafId);
  if (!source || !target || source === target) return unmoved;

  const shared = findDirectSiblingWorkbenchSplit(root, sourceLeafId, targetLeafId);
  if (shared) {
    const children = inOrder(source, target, placement);
    if (shared.direction === direction && shared.first === children.first) return unmoved;
    const ratio = shared.direction === direction ? shared.ratio : EVEN_RATIO;
    const split = createWorkbenchSplit({ id: shared.id, direction, ratio, ...children });
    return { root: replaceWorkbenchSplitNode(root, shared.id, split), moved: true };
  }

  const { root: rest } = extractWorkbenchSplitLeaf(root, sourceLeafId);
  if (!rest) return unmoved;
  const next = insertWorkbenchSplitLeafAtEdge(rest, targetLeafId, source, direction, placement, splitId);
  return next === rest ? unmoved : { root: next, moved: true }; // never lose the leaf
}

/** One more than the highest number behind `prefix` in any id; gaps stay. */
export function nextWorkbenchSplitNumericId<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
  prefix: string,
): number {
  let highest = 0;
  visitWorkbenchSplitNodes(node, ({ id }) => {
    const number = id.startsWith(prefix) ? Number(id.slice(prefix.length)) : 0;
    if (Number.isSafeInteger(number)) highest = Math.max(highest, number);
  });
  return highest + 1;
}

function collectSplits<Leaf extends WorkbenchSplitLeaf>(
  node: WorkbenchSplitNode<Leaf>,
): readonly WorkbenchSplit<Leaf>[] {
  const splits: WorkbenchSplit<Leaf>[] = [];
  visitWorkbenchSplitNodes(node, (each) => {
    if (isWorkbenchSplit(each)) splits.push(each);
  });
  return splits;
}

function withChildren<Leaf extends WorkbenchSplitLeaf>(
  split: WorkbenchSplit<Leaf>,
  first: WorkbenchSplitNode<Leaf>,
  second: WorkbenchSplitNode<Leaf>,
): WorkbenchSplit<Leaf> {
  const isSame = first === split.first && second === split.second;
  return isSame ? split : createWorkbenchSplit({ ...split, first, second });
}

function inOrder<Leaf>(
  source: Leaf,
  target: Leaf,
  placement: WorkbenchSplitPlacement,
): { first: Leaf; second: Leaf } {
  return placement === 'first' ? { first: source, second: target } : { first: target, second: source };
}
