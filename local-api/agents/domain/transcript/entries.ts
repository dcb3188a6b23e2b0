/** The list with the entry in the place of the one with its id, or behind all others. Newer entries are found faster. */
export function putEntry<Entry extends { readonly id: string }>(
  list: readonly Entry[],
  entry: Entry,
): readonly Entry[] {
  const place = list.findLastIndex(({ id }) => id === entry.id);
  return place < 0 ? [...list, entry] : list.with(place, entry);
}

export function findEntry<Entry extends { readonly id: string }>(
  list: readonly Entry[],
  id: string,
): Entry | undefined {
  return list.findLast((entry) => entry.id === id);
}

/** The old list when nothing in it has changed, so that nobody compares, checks or sends it again. */
export function keepList<Entry>(old: readonly Entry[], next: readonly Entry[]): readonly Entry[] {
  const isSame = next.length === old.length && next.every((entry, index) => entry === old[index]);
  return isSame ? old : next;
}

export function mapEntries<Entry>(list: readonly Entry[], change: (entry: Entry) => Entry): readonly Entry[] {
  return keepList(list, list.map(change));
}

export function filterEntries<Entry>(
  list: readonly Entry[],
  keeps: (entry: Entry) => boolean,
): readonly Entry[] {
  return keepList(list, list.filter(keeps));
}
