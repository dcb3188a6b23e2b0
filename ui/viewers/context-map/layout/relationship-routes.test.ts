/*
 * Compares the path strings of the routing functions, character by character, with fixed
 * expectations. Small wrappers turn a few numbers into one route each, and the table calls them
 * while it is being built, so an error thrown there stops the whole table and not a single case.
 * Because text is compared, a change in rounding or spacing fails here even if the line would look
 * the same.
 */
import { expect, test } from 'vitest';
import {
  routeLayeredHierarchyRelationships,
  routeLayeredReferenceRelationship,
  routeRadialHierarchyRelationships,
  routeRadialReferenceRelationship,
  routeStraightRelationships,
} from './relationship-routes.ts';

/**
 * Half of a side is 10. With centres 100 and 50 apart, the line leaves after a tenth of the way,
 * at 20 15.
 */
const rect = (left: number, top: number) => ({ left, top, width: 20, height: 20 });
const center = { x: 380, y: 380 };
const straight = (source: ReturnType<typeof rect>, target: ReturnType<typeof rect>) =>
  routeStraightRelationships([{ id: '', sourceId: '', targetId: '', source, target }])[0]!.path;
const polar = ([sourceAngle, from]: number[], [targetAngle, to]: number[]) =>
  routeRadialHierarchyRelationships([
    {
      id: '',
      center,
      source: { angle: sourceAngle!, radius: from! },
      target: { angle: targetAngle!, radius: to! },
    },
  ])[0]!.path;
/**
 * The line starts at 96 + 38 = 134 and ends at 248 - 18 = 230, so it crosses halfway, at 182.
 */
const layered = (x: number) =>
  routeLayeredHierarchyRelationships([
    { id: '', source: { x: 380, y: 96, inset: 38 }, target: { x, y: 248, inset: 18 } },
  ])[0]!.path;

test.each([
  ['between glyphs', straight(rect(0, 0), rect(100, 50)), 'M 20 15 L 100 55'],
  ['in one place', straight(rect(0, 0), rect(0, 0)), 'M 10 10 L 10 10'],
  ['from the root', polar([0, 0], [Math.PI / 2, 148]), 'M 380 418 L 380 510'],
  [
    'around',
    polar([0, 148], [0.5, 296]),
    'M 546 380 L 602 380 A 222 222 0 0 1 574.82 486.43 L 623.97 513.28',
  ],
  ['straight out', polar([0, 148], [0, 296]), 'M 546 380 L 658 380'],
  [
    'between rings',
    routeRadialReferenceRelationship({ x: 508.17, y: 306 }, { x: 251.83, y: 306 }, center),
    'M 488.43 309.19 Q 380 326.72 271.57 309.19',
  ],
  ['down and across', layered(232), 'M 380 134 L 380 182 L 232 182 L 232 230'],
  ['straight down', layered(380), 'M 380 134 L 380 230'],
  [
    'within a row',
    routeLayeredReferenceRelationship({ x: 232, y: 248 }, { x: 528, y: 248 }),
    'M 252 248 C 232 248 528 248 508 248',
  ],
  [
    'very short',
    routeLayeredReferenceRelationship({ x: 0, y: 0 }, { x: 30, y: 0 }),
    'M 15 0 C 0 0 30 0 15 0',
  ],
])('a line %s', (_, path, expected) => expect(path).toBe(expected));

test('a line to the other side of the left takes the shorter way', () => {
  // The plain difference is -6. A full turn added makes it about 0.28, which is positive and so
  // gives the sweep flag 1.
  expect(polar([3, 148], [-3, 296])).toMatch(/A 222 222 0 0 1 /);
});
