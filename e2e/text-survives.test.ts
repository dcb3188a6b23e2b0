import { expect, test } from 'vitest';
import { TEST_MS } from '../scripts/patience.ts';
import { liveThrough } from './survival/life.ts';

/*
 * Every ordinary run tries the same things. A long one tries new ones, and prints the seed with which a failure can be
 * tried again:
 *
 *     SURVIVAL_MINUTES=10 npx vitest run e2e/text-survives.test.ts
 *     SURVIVAL_SEED=17 npx vitest run e2e/text-survives.test.ts
 */
const AT_ONCE = 3;

const { SURVIVAL_MINUTES, SURVIVAL_SEED } = process.env;
const lifeMs = SURVIVAL_MINUTES || SURVIVAL_SEED ? 60_000 : 17_000;
const minutes = Number(SURVIVAL_MINUTES ?? 0);
const firstSeed = Number(SURVIVAL_SEED ?? (minutes > 0 ? Date.now() % 1_000_000 : 1));

test('what a person has written survives', { timeout: minutes * 60_000 + TEST_MS }, async () => {
  const end = Date.now() + minutes * 60_000;
  const lost: string[] = [];
  let seed = firstSeed;

  async function live(): Promise<void> {
    do {
      const ownSeed = seed++;
      const { losses, story } = await liveThrough(ownSeed, lifeMs);
      if (losses.length > 0) console.log(`SURVIVAL_SEED=${ownSeed}\n${story}`);
      lost.push(...losses);
    } while (lost.length === 0 && Date.now() < end);
  }
  await Promise.all(Array.from({ length: minutes > 0 ? AT_ONCE : 1 }, live));
  expect(lost).toEqual([]);
});
