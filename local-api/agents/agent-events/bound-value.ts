/*
 * One recursive walk copies lists and records, and its parts draw on state that lasts for the
 * whole call: the objects met so far, the text left and the nodes left. The limits therefore hold
 * for the value as a whole, not for each branch. What no longer fits is replaced by a marker or
 * left out, so a caller gets a result and no error for being too large.
 */
import { isFields } from '#shared/fields.ts';

/*
 * Keeps what an agent sends within bounds before it is stored or shown, whatever its size, depth or shape.
 */

const agentRendererValueLimits = Object.freeze({
  maxDepth: 12,
  maxCollectionEntries: 200,
  maxNodes: 4_096,
  /** Of all texts together, in UTF-16 units. */
  maxTotalText: 256 * 1024,
});

export const MAX_BOUNDED_TEXT = 32_768;
const TRUNCATED = '[truncated]';
export const UNSAFE_KEYS = ['__proto__', 'prototype', 'constructor'];

export function boundRendererValue(value: unknown, maxText = MAX_BOUNDED_TEXT, startDepth = 0): unknown {
  const { maxDepth, maxCollectionEntries, maxNodes, maxTotalText } = agentRendererValueLimits;
  const seen = new Set<object>();
  let textLeft = maxTotalText;
  let nodesLeft = maxNodes;
  const isSpent = () => nodesLeft <= 0 || textLeft <= 0;

  function bound(given: unknown, depth: number): unknown {
    // Depth 12 is still copied and depth 13 is not, counted from startDepth.
    if (depth > maxDepth || nodesLeft <= 0) return TRUNCATED;
    nodesLeft -= 1;
    if (typeof given === 'string') return boundText(given);
    if (!Array.isArray(given) && !isFields(given)) return given;
    // Objects are never taken out of the set, so one that merely stands in two places is also
    // called circular the second time.
    if (seen.has(given)) return '[circular]';
    seen.add(given);
    return Array.isArray(given) ? boundList(given, depth) : boundRecord(given, depth);
  }

  function boundText(text: string): string {
    const length = Math.min(text.length, maxText, textLeft);
    textLeft -= length;
    if (length === text.length) return text;
    return `${text.slice(0, length)}${length > 0 ? '\n' : ''}… output truncated`;
  }

  function boundList(list: readonly unknown[], depth: number): unknown[] {
    const bounded: unknown[] = [];
    for (const entry of list.slice(0, maxCollectionEntries)) {
      if (isSpent()) return [...bounded, TRUNCATED];
      bounded.push(bound(entry, depth + 1));
    }
    return bounded;
  }

  function boundRecord(record: object, depth: number): object {
    const bounded: [string, unknown][] = [];
    for (const [key, field] of Object.entries(record).slice(0, maxCollectionEntries)) {
      // Skipped keys still count towards the 200 entries, because the slice comes first.
      if (UNSAFE_KEYS.includes(key)) continue;
      if (isSpent()) {
        bounded.push(['…', TRUNCATED]);
        break;
      }
      bounded.push([key, bound(field, depth + 1)]);
    }
    return Object.fromEntries(bounded);
  }

  return bound(value, startDepth);
}

/** Of the value as JSON, in UTF-8; 0 for what JSON cannot hold. */
export function countTextBytes(value: unknown): number {
  try {
    // JSON.stringify gives undefined for undefined or a function, and throws on a cycle or a
    // BigInt; both end as 0.
    return Buffer.byteLength(JSON.stringify(value) ?? '');
  } catch {
    return 0;
  }
}
