import { isFields } from '../../fields.ts';
import { contractError, rawText } from './validation.ts';

/*
 * How large a display is, and whether it is plain data. Entries never change, so each is measured once: a streamed word
 * costs its own message, not the whole conversation.
 */

export const agentDisplayLimits = Object.freeze({
  /** Of each collection. */
  maxEntries: 2_000,
  /** Values of every kind, all together. */
  maxNodes: 100_000,
  /** Of the record as JSON, in UTF-8. */
  maxBytes: 8 * 1024 * 1024,
  /** Of any one text, in UTF-16 units. */
  maxText: 128 * 1024,
});

const MAX_DEPTH = 18;
const UNSAFE_KEYS = ['__proto__', 'constructor', 'prototype'];

export interface DisplaySize {
  readonly nodes: number;
  /** Of its JSON text. */
  readonly bytes: number;
}

/** Any text that a display may hold. */
export const textValue = rawText(agentDisplayLimits.maxText);

const encoder = new TextEncoder();
const measuredEntries = new WeakMap<object, DisplaySize>();

/** Of an entry of a collection, which lies two steps inside the display. Throws for what is no plain data. */
export function measureDisplayEntry(entry: object): DisplaySize {
  const known = measuredEntries.get(entry);
  if (known) return known;
  const size = measureSafeJson(entry, 2);
  measuredEntries.set(entry, size);
  return size;
}

/** Checks that a value is data that can be sent, and measures it. `depth` is its place within the whole record. */
export function measureSafeJson(value: unknown, depth = 0): DisplaySize {
  const nodes = countNodes(value, depth, 0);
  return { nodes, bytes: encoder.encode(JSON.stringify(value)).length };
}

export function assertDisplaySize({ nodes, bytes }: DisplaySize): void {
  if (nodes > agentDisplayLimits.maxNodes) throw contractError('display', 'exceeds the structural budget');
  if (bytes > agentDisplayLimits.maxBytes) throw contractError('display', 'exceeds the byte budget');
}

function countNodes(value: unknown, depth: number, before: number): number {
  let count = before + 1;
  if (count > agentDisplayLimits.maxNodes || depth > MAX_DEPTH) {
    throw contractError('display', 'exceeds the structural budget');
  }
  if (typeof value === 'string') {
    textValue(value, 'display text');
  } else if (Array.isArray(value)) {
    for (const entry of value) count = countNodes(entry, depth + 1, count);
  } else if (isFields(value)) {
    for (const [key, field] of Object.entries(value)) {
      if (UNSAFE_KEYS.includes(key)) throw contractError('display', 'contains an unsafe key');
      if (field !== undefined) count = countNodes(field, depth + 1, count);
    }
  } else if (value !== null && typeof value !== 'boolean' && !Number.isFinite(value)) {
    throw contractError('display', 'must contain JSON data');
  }
  return count;
}
