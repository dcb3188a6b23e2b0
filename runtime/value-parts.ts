/** Where something stood in a value: the keys on the way to it. */
export type Place = readonly (string | number)[];
export interface Part<T> {
  readonly place: Place;
  readonly part: T;
}

/**
 * Takes out what cannot travel with the rest of a value, and says where it belongs. The value itself stays as
 * it is; only the lists and records around a part are copied.
 */
export function splitValue<T>(
  value: unknown,
  isPart: (value: unknown) => value is T,
): { rest: unknown; parts: Part<T>[] } {
  const parts: Part<T>[] = [];
  const place: (string | number)[] = [];

  function strip(item: unknown): unknown {
    if (isPart(item)) {
      parts.push({ place: [...place], part: item });
      return null;
    }
    if (Array.isArray(item)) return stripMembers<unknown[]>(item, item.keys(), (list) => [...list]);
    if (isRecord(item)) return stripMembers(item, Object.keys(item), (record) => ({ ...record }));
    return item;
  }

  function stripMembers<Holder extends object>(
    holder: Holder,
    keys: Iterable<string | number>,
    copyOf: (holder: Holder) => Holder,
  ): Holder {
    let copy: Holder | null = null;
    for (const key of keys) {
      const member: unknown = Reflect.get(holder, key);
      place.push(key);
      const rest = strip(member);
      place.pop();
      if (Object.is(rest, member)) continue;
      copy ??= copyOf(holder);
      Reflect.set(copy, key, rest);
    }
    return copy ?? holder;
  }

  return { rest: strip(value), parts };
}

/** Puts the parts back; `rest` is changed in place. */
export function joinValue(rest: unknown, parts: readonly Part<unknown>[]): unknown {
  let whole = rest;
  for (const { place, part } of parts) {
    const key = place.at(-1);
    if (key === undefined) {
      whole = part;
      continue;
    }
    let holder = whole;
    for (const step of place.slice(0, -1)) holder = ownMember(holder, step);
    ownMember(holder, key); // a place that never existed must not reach a prototype
    Reflect.set(holder as object, key, part);
  }
  return whole;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function ownMember(holder: unknown, key: string | number): unknown {
  if (typeof holder !== 'object' || holder === null || !Object.hasOwn(holder, key)) {
    throw new TypeError('A part of a message has no place in it.');
  }
  return Reflect.get(holder, key);
}
