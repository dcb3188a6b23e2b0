/** So many items are kept; more than can be seen at once. */
const MOST_KEPT = 5000;

/** A list whose items are made when somebody asks for them. It may have millions, of which few are ever looked at. */
export function createListOnDemand<Item>(length: number, create: (index: number) => Item): readonly Item[] {
  const kept = new Map<number, Item>();
  function get(index: number): Item {
    const known = kept.get(index);
    if (known !== undefined) return known;
    if (kept.size === MOST_KEPT) kept.clear();
    const item = create(index);
    kept.set(index, item);
    return item;
  }
  const readIndex = (key: string | symbol): number => {
    const index = typeof key === 'string' ? Number(key) : NaN;
    return Number.isInteger(index) && index >= 0 && index < length ? index : -1;
  };
  const items: Item[] = [];
  items.length = length;
  return new Proxy(items, {
    get(list, key) {
      const index = readIndex(key);
      return index < 0 ? Reflect.get(list, key) : get(index);
    },
    has: (list, key) => readIndex(key) >= 0 || Reflect.has(list, key),
  });
}
