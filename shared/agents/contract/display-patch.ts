import { isFields, type Fields } from '../../fields.ts';
import {
  DISPLAY_COLLECTIONS,
  DISPLAY_COLLECTION_KEYS,
  DISPLAY_VALUE_KEYS,
  type AgentDisplayCollectionKey,
  type AgentDisplayValueKey,
  type AgentProjection,
} from './display.ts';
import { assertDisplaySize, measureSafeJson, textValue } from './display-measure.ts';
import { boundedArray, checkDisplayEntry, checkDisplayValue, idValue } from './display-schema.ts';
import { assertRecord, checkFields, contractError, nonNegativeInteger } from './validation.ts';

/*
 * The difference between a display and the next one. A page that has the first makes the second of it; text that only
 * grows travels as what was added.
 */

export interface AgentDisplayPatch {
  readonly schemaVersion: 1;
  readonly values: Partial<Pick<AgentProjection, AgentDisplayValueKey>>;
  readonly collections: { readonly [Name in AgentDisplayCollectionKey]?: AgentCollectionDelta };
}

export interface AgentCollectionDelta {
  readonly remove: readonly string[];
  /** Whole entries: new ones, and ones that take the place of their like. */
  readonly upsert: readonly Fields[];
  readonly update: readonly AgentEntryUpdate[];
  /** All identities, when their order has changed. */
  readonly order?: readonly string[];
}

export interface AgentEntryUpdate {
  readonly id: string;
  readonly changes: Fields;
  /** What follows the old text, which must be `offset` long. */
  readonly append: Readonly<Record<string, { readonly offset: number; readonly text: string }>>;
  readonly unset: readonly string[];
}

const APPENDABLE = ['text', 'output', 'label'];
/** Shorter texts travel whole. */
const MIN_APPEND_LENGTH = 128;

export function createAgentDisplayPatch(previous: AgentProjection, next: AgentProjection): AgentDisplayPatch {
  const values = DISPLAY_VALUE_KEYS.filter((key) => !isEqual(previous[key], next[key]));
  const collections = DISPLAY_COLLECTIONS.flatMap((name) => {
    const delta = previous[name] === next[name] ? null : compareCollection(name, previous, next);
    return delta ? [[name, delta] as const] : [];
  });
  return {
    schemaVersion: 1,
    values: Object.fromEntries(values.map((key) => [key, next[key]])),
    collections: Object.fromEntries(collections),
  };
}

function compareCollection(
  name: AgentDisplayCollectionKey,
  previous: AgentProjection,
  next: AgentProjection,
): AgentCollectionDelta | null {
  const key = DISPLAY_COLLECTION_KEYS[name];
  const old = entriesByIdentity(name, previous[name]);
  const current = entriesByIdentity(name, next[name]);
  const remove = [...old.keys()].filter((id) => !current.has(id));
  const upsert: Fields[] = [];
  const update: AgentEntryUpdate[] = [];
  for (const [id, entry] of current) {
    const before = old.get(id);
    if (!before) upsert.push(entry);
    else if (!isEqual(before, entry)) update.push(compareEntry(id, key, before, entry));
  }
  if (remove.length + upsert.length + update.length === 0) return null;
  const order = [...current.keys()];
  const isMoved = old.size !== current.size || [...old.keys()].some((id, index) => id !== order[index]);
  return { remove, upsert, update, ...(isMoved && { order }) };
}

function compareEntry(id: string, key: string, before: Fields, entry: Fields): AgentEntryUpdate {
  const changes: Record<string, unknown> = {};
  const append: Record<string, { offset: number; text: string }> = {};
  for (const [name, value] of Object.entries(entry)) {
    const old = before[name];
    // A field without a value would not arrive, and the page would keep the old one.
    if (name === key || value === undefined || isEqual(old, value)) continue;
    const added = APPENDABLE.includes(name) ? textAdded(old, value) : null;
    if (added) append[name] = added;
    else changes[name] = value;
  }
  const unset = Object.keys(before).filter((name) => before[name] !== undefined && entry[name] === undefined);
  return { id, changes, append, unset };
}

function textAdded(old: unknown, text: unknown): { offset: number; text: string } | null {
  if (typeof old !== 'string' || typeof text !== 'string') return null;
  if (old.length <= MIN_APPEND_LENGTH || !text.startsWith(old)) return null;
  return { offset: old.length, text: text.slice(old.length) };
}

/** Checks a patch and returns it as it is. What comes of it is checked as a display. */
export function assertAgentDisplayPatch(value: unknown): AgentDisplayPatch {
  const patch = assertRecord(value, 'Agent display patch');
  if (patch['schemaVersion'] !== 1) throw contractError('Agent display patch.schemaVersion', 'must equal 1');
  for (const [key, field] of Object.entries(assertRecord(patch['values'], 'display patch values'))) {
    const known = DISPLAY_VALUE_KEYS.find((each) => each === key);
    if (!known) throw contractError(key, 'is not a display value');
    checkDisplayValue(known, field);
  }
  for (const [name, delta] of Object.entries(assertRecord(patch['collections'], 'display collections'))) {
    if (!isCollection(name)) throw contractError(name, 'is not a display collection');
    checkDelta(name, assertRecord(delta, name));
  }
  assertDisplaySize(measureSafeJson(value));
  return value as AgentDisplayPatch;
}

function checkDelta(name: AgentDisplayCollectionKey, delta: Fields): void {
  const key = DISPLAY_COLLECTION_KEYS[name];
  boundedArray(delta['remove'], name).forEach(idValue);
  boundedArray(delta['upsert'], name).forEach((entry) => checkDisplayEntry(name, entry));
  for (const each of boundedArray(delta['update'], name)) {
    const update = assertRecord(each, name);
    idValue(update['id']);
    if (Object.hasOwn(assertRecord(update['changes'], name), key)) {
      throw contractError(name, 'cannot change an identity');
    }
    const unset = boundedArray(update['unset'], name).map(idValue);
    if (unset.includes(key)) throw contractError(name, 'cannot remove an identity');
    for (const [field, added] of Object.entries(assertRecord(update['append'], name))) {
      if (!APPENDABLE.includes(field)) throw contractError(field, 'is not an appendable display field');
      checkFields(added, field, {
        offset: (offset) => nonNegativeInteger(offset, field),
        text: (text) => textValue(text, field),
      });
    }
  }
  if (delta['order'] !== undefined) boundedArray(delta['order'], name).forEach(idValue);
}

/** The next display. Lists and entries that the patch does not touch are the ones of the previous display. */
export function applyAgentDisplayPatch(
  previous: AgentProjection,
  { values, collections }: AgentDisplayPatch,
): AgentProjection {
  const lists = Object.entries(collections).map(([name, delta]) => {
    if (!isCollection(name)) throw new TypeError('Unknown Agent display collection.');
    return [name, applyDelta(entriesByIdentity(name, previous[name]), name, delta)];
  });
  return { ...previous, ...values, ...Object.fromEntries(lists) };
}

function applyDelta(
  entries: Map<string, Fields>,
  name: AgentDisplayCollectionKey,
  { remove, upsert, update, order }: AgentCollectionDelta,
): readonly Fields[] {
  for (const id of remove) entries.delete(id);
  for (const entry of upsert) entries.set(entry[DISPLAY_COLLECTION_KEYS[name]] as string, entry);
  for (const change of update) {
    const entry = entries.get(change.id);
    if (!entry) throw new TypeError('Agent display update target is missing.');
    entries.set(change.id, applyUpdate(entry, change));
  }
  if (!order) return [...entries.values()];
  if (order.length !== entries.size || new Set(order).size !== order.length) {
    throw new TypeError('Invalid Agent display order.');
  }
  return order.map((id) => {
    const entry = entries.get(id);
    if (!entry) throw new TypeError('Agent display order target is missing.');
    return entry;
  });
}

function applyUpdate(entry: Fields, { changes, append, unset }: AgentEntryUpdate): Fields {
  const next: Record<string, unknown> = { ...entry, ...changes };
  for (const name of unset) delete next[name];
  for (const [name, { offset, text }] of Object.entries(append)) {
    const old = entry[name];
    if (typeof old !== 'string' || old.length !== offset) {
      throw new TypeError('Agent display text revision is stale.');
    }
    next[name] = old + text;
  }
  return next;
}

function entriesByIdentity(name: AgentDisplayCollectionKey, list: readonly object[]): Map<string, Fields> {
  const key = DISPLAY_COLLECTION_KEYS[name];
  return new Map((list as readonly Fields[]).map((entry) => [entry[key] as string, entry]));
}

function isCollection(name: string): name is AgentDisplayCollectionKey {
  return Object.hasOwn(DISPLAY_COLLECTION_KEYS, name);
}

/** As JSON: the order of fields counts, and one without a value is not there. */
function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (!isData(one) || !isData(other)) return false;
  return JSON.stringify(one) === JSON.stringify(other);
}

function isData(value: unknown): boolean {
  return Array.isArray(value) || isFields(value);
}
