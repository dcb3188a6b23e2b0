import type { DataNode } from '../../core/data-node.ts';
import { getExplorerDisplayName } from './explorer-display-name.ts';

/** Sorting more of them would be noticed. */
const MOST_SORTED = 5_000;
const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Paths in the order in which the explorer has them, folders first. */
export function inExplorerOrder<Item extends { readonly path: string }>(
  items: readonly Item[],
): readonly Item[] {
  if (items.length > MOST_SORTED) return items;
  const places = new Map(items.map((item) => [item, item.path.split('/')]));
  return items.toSorted((one, other) => comparePlaces(places.get(one)!, places.get(other)!));
}

function comparePlaces(one: readonly string[], other: readonly string[]): number {
  const at = one.findIndex((name, index) => name !== other[index]);
  const isFile = (place: readonly string[]) => Number(at === place.length - 1);
  return at < 0 ? 0 : isFile(one) - isFile(other) || byName.compare(one[at]!, other[at] ?? '');
}

/**
 * Folders first, and everything as people count and read it: chapter 2 before chapter 10, and a plan before the copy
 * of the plan. The last one says whether more follow.
 */
export function inReadingOrder(listed: readonly DataNode[]): readonly DataNode[] {
  if (listed.length > MOST_SORTED) return listed;
  const { moreFollow, ...last } = listed.at(-1) ?? ({} as DataNode);
  const entries = (moreFollow ? [...listed.slice(0, -1), last] : listed).map((node) => ({
    node,
    isFile: Number(node.type !== 'folder'),
    shown: getExplorerDisplayName(node).primary,
  }));
  entries.sort(
    (one, other) =>
      one.isFile - other.isFile ||
      byName.compare(one.shown, other.shown) ||
      byName.compare(one.node.name, other.node.name),
  );
  const nodes = entries.map(({ node }) => node);
  return moreFollow ? [...nodes.slice(0, -1), { ...nodes.at(-1)!, moreFollow }] : nodes;
}
