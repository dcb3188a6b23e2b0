/*
 * Checks `inReadingOrder` on one mixed list of folders and files.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { inReadingOrder } from './reading-order.ts';

test('entries stand as people read them, and the last one says that more follow', () => {
  const nodes = ['part 10', 'part 9', 'note 10.md', 'note 2.md', 'plan copy.md', 'plan.md', 'Plan.csv'].map(
    (name): DataNode => ({ id: name, path: name, name, type: name.startsWith('part') ? 'folder' : 'text' }),
  );
  // The mark starts on `Plan.csv`, the last one listed, and has to end on `plan copy.md`, the last
  // one sorted.
  const sorted = inReadingOrder([...nodes.slice(0, -1), { ...nodes.at(-1)!, moreFollow: true }]);
  expect(sorted.map(({ name, moreFollow }) => (moreFollow ? `${name} …` : name))).toEqual([
    'part 9',
    'part 10',
    'note 2.md',
    'note 10.md',
    'Plan.csv',
    'plan.md',
    'plan copy.md …',
  ]);
});
