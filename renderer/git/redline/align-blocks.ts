import { findPlace } from '#ui/core/find-place.ts';
import type { WordBlock } from './word-blocks.ts';

/** A block that is no longer there, or new, or both: changed. */
export interface ChangedBlock {
  /** Its place among the blocks. */
  readonly beforeIndex: number | null;
  readonly afterIndex: number | null;
}

interface ComparedBlock extends WordBlock {
  readonly index: number;
  /** Its different words as numbers, in ascending order. */
  readonly words: readonly number[];
}

/** Up to so many pairs, the best match is found; beyond, blocks are compared in their order. */
const MAX_PAIRS = 300_000;

/** Less similar blocks are not versions of each other. */
const LEAST_SIMILARITY = 0.2;
const LEAST_SIMILARITY_IN_ORDER = 0.35;

/** Finds the changes, in the order of the document. */
export function alignWordBlocks(
  before: readonly WordBlock[],
  after: readonly WordBlock[],
): readonly ChangedBlock[] {
  const numbers = new Map<string, number>();
  const [old, current] = [before, after].map((blocks) =>
    blocks.map((block, index) => ({ ...block, index, words: numberWords(block.text, numbers) })),
  ) as [ComparedBlock[], ComparedBlock[]];
  const changes: ChangedBlock[] = [];
  let [oldStart, start] = [0, 0];
  for (const [oldEnd, end] of [...findAnchors(old, current), [old.length, current.length] as const]) {
    for (const change of alignRange(old.slice(oldStart, oldEnd), current.slice(start, end))) {
      changes.push(change);
    }
    [oldStart, start] = [oldEnd + 1, end + 1];
  }
  return changes;
}

function numberWords(text: string, numbers: Map<string, number>): readonly number[] {
  const words = new Set<number>();
  for (const [word] of text.toLocaleLowerCase().matchAll(/[\p{L}\p{N}_]+/gu)) {
    const number = numbers.get(word) ?? numbers.size;
    numbers.set(word, number);
    words.add(number);
  }
  return [...words].toSorted((one, other) => one - other);
}

/** Blocks that occur once on each side and have kept their order, as many as possible. */
function findAnchors(
  before: readonly WordBlock[],
  after: readonly WordBlock[],
): readonly (readonly [before: number, after: number])[] {
  const [oldPlaces, places] = [findUniqueBlocks(before), findUniqueBlocks(after)];
  interface Anchor {
    readonly indexes: readonly [number, number];
    readonly previous: Anchor | undefined;
  }
  /** For each length, the chain of anchors that leaves most room behind it. */
  const chains: Anchor[] = [];
  for (const [identity, oldIndex] of oldPlaces) {
    const index = places.get(identity);
    if (oldIndex === null || index === undefined || index === null) continue;
    const length = findPlace(chains, ({ indexes }) => indexes[1] >= index);
    chains[length] = { indexes: [oldIndex, index], previous: chains[length - 1] };
  }
  const anchors: (readonly [number, number])[] = [];
  for (let anchor = chains.at(-1); anchor; anchor = anchor.previous) anchors.push(anchor.indexes);
  return anchors.toReversed();
}

/** Null for a block that occurs again. */
function findUniqueBlocks(blocks: readonly WordBlock[]): Map<string, number | null> {
  const places = new Map<string, number | null>();
  for (const [index, { kind, text }] of blocks.entries()) {
    const identity = `${kind}\0${text}`;
    places.set(identity, places.has(identity) ? null : index);
  }
  return places;
}

const PAIR = 0;
const REMOVE = 1;
const ADD = 2;

function alignRange(
  before: readonly ComparedBlock[],
  after: readonly ComparedBlock[],
): readonly ChangedBlock[] {
  if (before.length * after.length > MAX_PAIRS) return alignInOrder(before, after);
  const width = after.length + 1;
  const choices = new Uint8Array((before.length + 1) * width).fill(ADD, 0, width);
  let costs = Float64Array.from({ length: width }, (_, column) => column);
  for (const [row, old] of before.entries()) {
    const above = costs;
    const start = (row + 1) * width;
    costs = new Float64Array(width);
    costs[0] = row + 1;
    choices[start] = REMOVE;
    for (const [column, current] of after.entries()) {
      const similarity = measureSimilarity(old, current);
      // An unlike pair costs more than to remove the one and add the other.
      const pair = above[column]! + (similarity >= LEAST_SIMILARITY ? (1 - similarity) * 1.25 : 2.1);
      const remove = above[column + 1]! + 1;
      const add = costs[column]! + 1;
      const least = Math.min(pair, remove, add);
      costs[column + 1] = least;
      choices[start + column + 1] = pair === least ? PAIR : remove === least ? REMOVE : ADD;
    }
  }

  const changes: ChangedBlock[] = [];
  let [row, column] = [before.length, after.length];
  while (row > 0 || column > 0) {
    const choice = choices[row * width + column];
    const old = choice === ADD ? null : before[(row -= 1)]!;
    const current = choice === REMOVE ? null : after[(column -= 1)]!;
    if (old?.text !== current?.text) changes.push(describeChange(old, current));
  }
  return changes.toReversed();
}

function alignInOrder(
  before: readonly ComparedBlock[],
  after: readonly ComparedBlock[],
): readonly ChangedBlock[] {
  const shorter = Math.min(before.length, after.length);
  return [
    ...before.slice(0, shorter).flatMap((old, index) => {
      const current = after[index]!;
      if (measureSimilarity(old, current) < LEAST_SIMILARITY_IN_ORDER) {
        return [describeChange(old, null), describeChange(null, current)];
      }
      return old.text === current.text ? [] : [describeChange(old, current)];
    }),
    ...before.slice(shorter).map((old) => describeChange(old, null)),
    ...after.slice(shorter).map((current) => describeChange(null, current)),
  ];
}

function describeChange(old: ComparedBlock | null, current: ComparedBlock | null): ChangedBlock {
  return { beforeIndex: old?.index ?? null, afterIndex: current?.index ?? null };
}

/** From 0 to 1, by the words that both have. */
function measureSimilarity(one: ComparedBlock, other: ComparedBlock): number {
  if (one.kind !== other.kind) return 0;
  if (one.text === other.text) return 1;
  const [words, others] = [one.words, other.words];
  let [common, at, there] = [0, 0, 0];
  while (at < words.length && there < others.length) {
    const difference = words[at]! - others[there]!;
    if (difference === 0) common += 1;
    if (difference <= 0) at += 1;
    if (difference >= 0) there += 1;
  }
  return common === 0 ? 0 : (2 * common) / (words.length + others.length);
}
