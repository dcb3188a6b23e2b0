/**
 * The first place in a long list from which on the test holds; the end of the list when it never does. Looks at a few
 * items only, so the test must hold for all that follow.
 */
export function findPlace<Item>(items: readonly Item[], test: (item: Item) => boolean): number {
  let [from, to] = [0, items.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (test(items[middle]!)) to = middle;
    else from = middle + 1;
  }
  return from;
}
