/*
 * Runs `mapWithLimit` with short timed tasks to check order, concurrency and failure.
 */
import { expect, test } from 'vitest';
import { mapWithLimit } from './map-with-limit.ts';

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test('keeps the order and the limit', async () => {
  let running = 0;
  let most = 0;
  const results = await mapWithLimit([5, 1, 3, 2, 4], 2, async (item) => {
    most = Math.max(most, (running += 1));
    await wait(item);
    running -= 1;
    return item * 2;
  });
  expect(results).toEqual([10, 2, 6, 4, 8]);
  expect(most).toBe(2);
});

test('has ended when it fails', async () => {
  const ended: number[] = [];
  const mapped = mapWithLimit([1, 2, 3, 4], 2, async (item) => {
    if (item === 1) throw new Error('first');
    await wait(5);
    ended.push(item);
  });
  await expect(mapped).rejects.toThrow('first');
  await wait(20);
  // Items 1 and 2 start together; 1 fails, 2 still finishes, and its worker then sees `failed` and
  // leaves 3 and 4 alone.
  expect(ended).toEqual([2]);
});
